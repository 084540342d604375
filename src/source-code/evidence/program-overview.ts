import { join } from 'node:path'
import { groupBy } from '../../openapi/import/group-by'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import { languageOf } from '../languages/languages'
import { folderOf, foldersAbove, within } from '../program/links/paths'
import { Program } from '../program/program'
import { projectFiles } from '../project-files'
import { isSettingsFile } from '../settings-files'
import { isTestFile } from '../test-files'
import { textOfFile } from '../text-of-file'
import { ProgramRules } from './program-rules'

export interface ProgramOverview {
  /** Its folders, with the files in each, or how many there are. */
  files: string
  /** Where it seems to say what holds for all of it. */
  code: string
}

const mostOfFiles = 9000
const mostCode = 16_000

/** @param handlers files that answer requests: of several programs in a folder, the one around them counts */
export async function programOverview(root: string, handlers: readonly string[]): Promise<ProgramOverview> {
  const languages = new Set(handlers.map((path) => languageOf(path)?.id))
  const isOfProgram = (path: string) => isSettingsFile(path) || languages.has(languageOf(path)?.id)
  const { paths } = await projectFiles(
    root,
    (path) => isOfProgram(path) && !isTestFile(path) && !isSecretFile(path),
  )
  const read = (path: string) => {
    try {
      return textOfFile(join(root, path))
    } catch {
      return undefined // gone since the folder was listed
    }
  }
  const program = new Program(
    paths.filter((path) => !isSettingsFile(path)),
    read,
  )
  for (const path of paths) if (isSettingsFile(path)) program.settings.set(path, read(path) ?? '')
  const rules = new ProgramRules(program)
  const found = handlers.flatMap((path) => {
    const language = languageOf(path)?.id
    return language ? rules.near({ language, path }) : []
  })
  return { files: inShort(paths), code: [...new Set(found)].join('\n\n').slice(0, mostCode) }
}

/** One of these words in its name, and a file may say what holds for all of a program. */
const isTelling =
  /\b(?:app|application|auth\w*|boot\w*|conf\w*|data ?source|filters?|guards?|interceptors?|jackson|json|main|middlewares?|permissions?|program|routes?|security|seriali[sz]\w*|server|settings?|setup|startup|urls|web)\b/
const wordsIn = (name: string) => name.replace(/(?<=[a-z\d])(?=[A-Z])|[_.-]+/g, ' ').toLowerCase()

/** A tree of the folders, with as many names in each as there is room for. */
function inShort(paths: readonly string[]): string {
  const folders = groupBy(paths, folderOf)
  const around = groupBy(new Set(paths.flatMap((path) => [...foldersAbove(path)])), folderOf)
  const branching = [...around].flatMap(([folder, inside]) => (inside.length > 1 ? folder : []))
  const all = [...new Set([...folders.keys(), ...branching])].sort()
  let text = ''
  for (const most of [200, 20, 6, 2, 0]) {
    const above: string[] = []
    text = all
      .map((folder) => {
        while (above.length > 0 && !folder.startsWith(within(above.at(-1)!, ''))) above.pop()
        const own = folder.slice(above.length > 0 ? within(above.at(-1)!, '').length : 0)
        const indent = '  '.repeat(above.length)
        above.push(folder)
        const room = /(?:^|\/)migrations$/.test(folder) ? 0 : most
        return `${indent}${own || '.'}/ ${namesIn(folders.get(folder) ?? [], room)}`.trimEnd()
      })
      .join('\n')
    if (text.length <= mostOfFiles) return text
  }
  return text.slice(0, mostOfFiles)
}

function namesIn(paths: readonly string[], most: number): string {
  const names = paths.map((path) => path.slice(path.lastIndexOf('/') + 1))
  const shown =
    names.length > most ? names.filter((name) => isTelling.test(wordsIn(name))).slice(0, most + 4) : names
  const more = names.length - shown.length
  return [...shown, ...(more > 0 ? [`(${more} ${shown.length > 0 ? 'more' : 'files'})`] : [])].join(' ')
}
