import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { groupBy } from '../../openapi/import/group-by'
import { isSecretFile } from '../../openapi/secrets/secret-file'
import { languageOf } from '../languages/languages'
import { folderOf } from '../program/links/paths'
import { Program } from '../program/program'
import { projectFiles } from '../project-files'
import { isSettingsFile } from '../settings-files'
import { isTestFile } from '../test-files'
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
      return readFileSync(join(root, path), 'utf8')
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

/** As many names in each folder, and as many levels of folders, as there is room for. */
function inShort(paths: readonly string[]): string {
  const all = Number.POSITIVE_INFINITY
  const shapes = [[all, all], [20, all], [6, all], [0, all], ...[6, 5, 4, 3, 2].map((depth) => [0, depth])]
  let text = ''
  for (const [names = 0, depth] of shapes) {
    const folders = groupBy(paths, (path) => folderOf(path).split('/').slice(0, depth).join('/'))
    text = Array.from(folders, ([folder, inside]) => {
      const shown = inside.slice(0, names).map((path) => path.slice(path.lastIndexOf('/') + 1))
      const more = inside.length - shown.length
      return `${folder || '.'}/: ${[...shown, ...(more > 0 ? [`${more}${names > 0 ? ' more' : ''} files`] : [])].join(' ')}`
    }).join('\n')
    if (text.length <= mostOfFiles) return text
  }
  return text.slice(0, mostOfFiles)
}
