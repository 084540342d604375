import type { Program } from '../program'
import { folderOf, foldersAbove, resolved } from './paths'

// A program of .NET is mostly built of several projects, each with a file that names those that it needs.

export const neededInProject = (text: string): string[] =>
  [...text.matchAll(/<ProjectReference\s+Include="([^"]+)"/g)].map(([, file]) => file!.replaceAll('\\', '/'))

const known = new WeakMap<Program, ReadonlyMap<string, ReadonlySet<string>>>()

/** What each folder with a project needs: `<ProjectReference Include="..\Shop.Core\Shop.Core.csproj" />`. */
export function projectsIn(program: Program): ReadonlyMap<string, ReadonlySet<string>> {
  const before = known.get(program)
  if (before) return before
  const projects = new Map<string, ReadonlySet<string>>()
  for (const [path, text] of program.settings) {
    if (!path.endsWith('.csproj')) continue
    const folder = folderOf(path)
    const needed = neededInProject(text).map((file) => resolved(folder, file))
    projects.set(folder, new Set([...(projects.get(folder) ?? []), ...needed.map(folderOf)]))
  }
  known.set(program, projects)
  return projects
}

/** The folder of the project that a file belongs to. */
export function projectAround(program: Program, path: string): string {
  const projects = projectsIn(program)
  for (const folder of foldersAbove(path)) if (projects.has(folder)) return folder
  return ''
}

const reaches = new WeakMap<Program, Map<string, ReadonlySet<string>>>()

/** All projects that one is built of. */
function reachOf(program: Program, own: string): ReadonlySet<string> {
  const found = reaches.get(program) ?? new Map<string, ReadonlySet<string>>()
  reaches.set(program, found)
  const known = found.get(own)
  if (known) return known
  const all = new Set([own])
  for (const one of all) for (const needed of projectsIn(program).get(one) ?? []) all.add(needed)
  found.set(own, all)
  return all
}

/** The project that a file belongs to, and all that this is built of. */
export const projectsWith = (program: Program, path: string): ReadonlySet<string> =>
  reachOf(program, projectAround(program, path))

/** Whether code can name what stands in another file; a project that names no other may have that said elsewhere. */
export function isInReach(program: Program, from: string, path: string): boolean {
  const [own, other] = [projectAround(program, from), projectAround(program, path)]
  const reach = reachOf(program, own)
  return reach.size === 1 || other === '' || reach.has(other)
}
