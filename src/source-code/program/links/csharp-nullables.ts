import type { Program } from '../program'
import { projectAround } from './csharp'
import { folderOf, foldersAbove, within } from './paths'

// `<Nullable>enable</Nullable>`: then a type without a question mark is never null.

const known = new WeakMap<Program, Map<string, boolean | undefined>>()

const saidIn = (text: string): boolean | undefined => {
  const [, said] = /<Nullable\b[^>]*>\s*(\w+)\s*</.exec(text) ?? []
  return said === undefined ? undefined : /^(?:enable|annotations)$/i.test(said)
}

/** What a project says of all its files; undefined where there is none. */
function saidOf(program: Program, path: string): boolean | undefined {
  const project = projectAround(program, path)
  const all = known.get(program) ?? new Map<string, boolean | undefined>()
  known.set(program, all)
  if (all.has(project)) return all.get(project)
  const own = [...program.settings].filter(([one]) => one.endsWith('.csproj') && folderOf(one) === project)
  const shared = [...foldersAbove(within(project, 'all'))].flatMap(
    (folder) => program.settings.get(within(folder, 'Directory.Build.props')) ?? [],
  )
  const said = [...own.map(([, text]) => text), ...shared].map(saidIn).find((one) => one !== undefined)
  const found = own.length === 0 ? undefined : (said ?? false)
  all.set(project, found)
  return found
}

/** Whether types without a question mark are never null in a file; undefined where no project says that. */
export function hasNullables(program: Program, path: string): boolean | undefined {
  const [, own] = /^\s*#nullable\s+(enable|disable)/m.exec(program.excerpt(path, 1, 40)) ?? []
  return own === undefined ? saidOf(program, path) : own === 'enable'
}
