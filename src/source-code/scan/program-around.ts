import { buildModules } from '../frameworks/java/modules'
import { projectsIn } from '../program/links/csharp'
import { builtOf, type Part, partAround } from '../program/links/parts'
import { folderOf, within } from '../program/links/paths'
import type { Program } from '../program/program'
import { isTestFile } from '../test-files'

const isPackage =
  /(?:^|\/)(?:package\.json|go\.mod|Cargo\.toml|pom\.xml|pyproject\.toml|composer\.json|[\w.-]+\.csproj)$/

/** The folders with packages, and which program each of them is a part of. */
type Programs = ReadonlyMap<string, string>

const known = new WeakMap<Program, Programs>()

/** What is needed by nothing else is a program; a part of several counts as one of the largest. */
function programsIn(program: Program): Programs {
  const parts = new Map<string, Part>(projectsIn(program))
  for (const [folder, module] of buildModules(program))
    if (program.settings.has(within(folder, 'pom.xml'))) parts.set(folder, module)
  for (const folder of parts.keys()) if (isTestFile(`${folder}/`)) parts.delete(folder)
  const needed = new Set([...parts.values()].flatMap(({ needs }) => [...needs]))
  const wholes = [...parts.keys()]
    .filter((folder) => !needed.has(folder))
    .map((folder) => ({ folder, all: builtOf(parts, folder) }))
    .sort((one, other) => other.all.size - one.all.size)
  const programs = new Map<string, string>()
  for (const { folder, all } of wholes)
    for (const part of all) if (!programs.has(part)) programs.set(part, folder)
  for (const path of program.settings.keys()) {
    const folder = folderOf(path)
    if (isPackage.test(path) && !programs.has(folder)) programs.set(folder, folder)
  }
  return programs
}

/** The folder of the program that a file belongs to, as its package says, and those that are built of that. */
export function programAround(program: Program, file: string): string {
  const programs = known.get(program) ?? programsIn(program)
  known.set(program, programs)
  return programs.get(partAround(programs, file)) ?? ''
}
