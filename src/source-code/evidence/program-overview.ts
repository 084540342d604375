import { join } from 'node:path'
import { groupBy } from '../../openapi/import/group-by'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import { languageOf } from '../languages/languages'
import { folderOf, foldersAbove, within } from '../program/links/paths'
import { Program } from '../program/program'
import { projectFiles } from '../project-files'
import { isApiDocument } from '../scan/own-documents'
import { isSettingsFile } from '../settings-files'
import { isTestFile } from '../test-files'
import { textOfFile } from '../text-of-file'
import { ProgramRules } from './program-rules'
import { firstLines } from './shown-lines'

export interface ProgramOverview {
  /** Its folders, with the files in each, or how many there are. */
  files: string
  /** Where it seems to say what holds for all of it. */
  code: string
}

const mostOfFiles = 9000
const mostCode = 16_000
const mostNear = 6

/** @param handlers all files that answer requests: of several programs in a folder, those around them count */
export async function programOverview(root: string, handlers: readonly string[]): Promise<ProgramOverview> {
  const languages = new Set(handlers.flatMap((path) => languageOf(path)?.id ?? []))
  const isOfProgram = (path: string) => {
    const language = languageOf(path)?.id
    // What runs on the same machine as Java.
    const isBeside = languages.has('java') && /\.(?:groovy|kts?|scala)$/.test(path)
    return (
      isSettingsFile(path) ||
      isApiDocument(path) ||
      isBeside ||
      (language !== undefined && languages.has(language))
    )
  }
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
    paths.filter((path) => languageOf(path) !== undefined && !isSettingsFile(path)),
    read,
  )
  for (const path of paths) if (isSettingsFile(path)) program.settings.set(path, read(path) ?? '')
  const rules = new ProgramRules(program)
  const some = handlers.filter((_, at) => at % Math.ceil(handlers.length / mostNear) === 0)
  const found = some.flatMap((path) => {
    const language = languageOf(path)?.id
    return language ? rules.near({ language, path }) : []
  })
  const code = [...new Set([...found, ...[...languages].flatMap((language) => rules.mounting(language))])]
  return { files: inShort(paths, handlers), code: firstLines(code.join('\n\n'), mostCode) }
}

/** One of these words in its name, and a file may say what holds for all of a program. */
const isTelling =
  /\b(?:app|application|auth\w*|boot\w*|conf\w*|data ?source|filters?|guards?|interceptors?|jackson|json|main|middlewares?|permissions?|program|routes?|security|seriali[sz]\w*|server|settings?|setup|startup|urls|web)\b/
const wordsIn = (name: string) => name.replace(/(?<=[a-z\d])(?=[A-Z])|[_.-]+/g, ' ').toLowerCase()

/** A tree of the folders, with as many names in each as there is room for: least of those aside from all handlers. */
function inShort(paths: readonly string[], handlers: readonly string[]): string {
  const topOf = (path: string) =>
    /^(?:(?:apps|packages|projects|samples)\/)?[^/]+(?=\/)/.exec(path)?.[0] ?? ''
  const near = new Set(handlers.map(topOf))
  const isAside = (path: string) => !near.has(topOf(path)) && path.includes('/')
  let text = ''
  const all = Number.POSITIVE_INFINITY
  for (const [most, isWhole, deepest] of [
    [200, true, all],
    [20, true, all],
    ...[20, 6, 2, 0].map((most) => [most, false, all] as const),
    ...[9, 7, 5, 3].map((deepest) => [2, false, deepest] as const),
  ] as const) {
    const folderIn = (path: string) => folderOf(path).split('/').slice(0, deepest).join('/')
    const folders = groupBy(paths, (path) => (isWhole || !isAside(path) ? folderIn(path) : topOf(path)))
    const around = groupBy(
      new Set([...folders.keys()].flatMap((folder) => [...foldersAbove(within(folder, ''))])),
      folderOf,
    )
    const branching = [...around].flatMap(([folder, inside]) => (inside.length > 1 ? folder : []))
    const above: string[] = []
    text = [...new Set([...folders.keys(), ...branching])]
      // A folder comes before those that only begin with its name.
      .sort((one, other) => (one.replaceAll('/', '\0') < other.replaceAll('/', '\0') ? -1 : 1))
      .map((folder) => {
        while (above.length > 0 && !folder.startsWith(within(above.at(-1)!, ''))) above.pop()
        const own = folder.slice(above.length > 0 ? within(above.at(-1)!, '').length : 0)
        const indent = '  '.repeat(above.length)
        above.push(folder)
        const inside = folders.get(folder) ?? []
        const names = !isWhole && inside.some(isAside) ? `(${inside.length} files)` : namesIn(inside, most)
        return `${indent}${own || '.'}/ ${names}`.trimEnd()
      })
      .join('\n')
    if (text.length <= mostOfFiles) return text
  }
  return text.slice(0, mostOfFiles)
}

function namesIn(paths: readonly string[], room: number): string {
  const most = /(?:^|\/)migrations\/[^/]+$/.test(paths[0] ?? '') ? 0 : room
  const names = paths.map((path) => path.slice(path.lastIndexOf('/') + 1))
  const shown =
    names.length > most ? names.filter((name) => isTelling.test(wordsIn(name))).slice(0, most + 4) : names
  const more = names.length - shown.length
  return [...shown, ...(more > 0 ? [`(${more} ${shown.length > 0 ? 'more' : 'files'})`] : [])].join(' ')
}
