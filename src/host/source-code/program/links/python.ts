import type { Program } from '../program'
import { folderOf, foldersAbove, joined, within } from './paths'

/** The file of a Python module, named with its dots as an import does. */
export function pythonModule(program: Program, name: string, importer: string): string | undefined {
  const fileOf = (path: string | undefined) =>
    path === undefined
      ? undefined
      : [`${path}.py`, within(path, '__init__.py')].find((one) => program.has(one))
  const [, dots = '', rest = ''] = /^(\.*)(.*)$/.exec(name) ?? []
  const path = rest.replaceAll('.', '/')
  if (dots) {
    const up = '../'.repeat(dots.length - 1)
    const folder = joined(folderOf(importer), up || '.')
    if (folder === undefined) return undefined
    return rest ? fileOf(within(folder, path)) : fileOf(folder)
  }
  // Programs start in a folder that we don't know: the nearest that has such a module is the likeliest.
  for (const folder of foldersAbove(importer)) {
    const found = fileOf(within(folder, path)) ?? fileOf(within(folder, `src/${path}`))
    if (found && found !== importer) return found
  }
  return undefined
}
