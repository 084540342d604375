import type { Program } from '../program'
import { builtOf, type Part, type Parts, partAround } from './parts'
import { folderOf, resolved } from './paths'

// A program of .NET is mostly built of several projects, each with a file that names those that it needs.

export const neededInProject = (text: string): string[] =>
  [...text.matchAll(/<ProjectReference\s+Include="([^"]+)"/g)].map(([, file]) => file!.replaceAll('\\', '/'))

const known = new WeakMap<Program, Parts>()

/** What each folder with a project needs: `<ProjectReference Include="..\Shop.Core\Shop.Core.csproj" />`. */
export function projectsIn(program: Program): Parts {
  const before = known.get(program)
  if (before) return before
  const projects = new Map<string, Part>()
  for (const [path, text] of program.settings) {
    if (!path.endsWith('.csproj')) continue
    const folder = folderOf(path)
    const needed = neededInProject(text).map((file) => resolved(folder, file))
    projects.set(folder, {
      needs: new Set([...(projects.get(folder)?.needs ?? []), ...needed.map(folderOf)]),
    })
  }
  known.set(program, projects)
  return projects
}

/** The folder of the project that a file belongs to. */
export const projectAround = (program: Program, path: string): string => partAround(projectsIn(program), path)

/** The project that a file belongs to, and all that this is built of. */
export const projectsWith = (program: Program, path: string): ReadonlySet<string> =>
  builtOf(projectsIn(program), projectAround(program, path))

/** Whether code can name what stands in another file; a project that names no other may have that said elsewhere. */
export function isInReach(program: Program, from: string, path: string): boolean {
  const [own, other] = [projectAround(program, from), projectAround(program, path)]
  const reach = builtOf(projectsIn(program), own)
  return reach.size === 1 || other === '' || reach.has(other)
}

/** What stands in the same project comes first, then what that is built of. */
export function nearestFirst<File extends { path: string }>(
  program: Program,
  from: string,
  all: readonly File[],
): readonly File[] {
  if (all.length < 2) return all
  const own = projectAround(program, from)
  const far = ({ path }: File) =>
    projectAround(program, path) === own ? 0 : isInReach(program, from, path) ? 1 : 2
  return all.toSorted((one, other) => far(one) - far(other))
}
