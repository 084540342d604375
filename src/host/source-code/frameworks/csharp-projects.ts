import { folderOf, foldersAbove, joined } from '../program/links/paths'
import type { Program } from '../program/program'

// A program of .NET is mostly built of several projects, each with a file that names those that it needs.

const known = new WeakMap<Program, ReadonlyMap<string, ReadonlySet<string>>>()

/** What each folder with a project needs: `<ProjectReference Include="..\Shop.Core\Shop.Core.csproj" />`. */
export function projectsIn(program: Program): ReadonlyMap<string, ReadonlySet<string>> {
  const before = known.get(program)
  if (before) return before
  const projects = new Map<string, ReadonlySet<string>>()
  for (const [path, text] of program.settings) {
    if (!path.endsWith('.csproj')) continue
    const folder = folderOf(path)
    const needed = [...text.matchAll(/<ProjectReference\s+Include="([^"]+)"/g)].flatMap(
      ([, file]) => joined(folder, file!.replaceAll('\\', '/')) ?? [],
    )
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
