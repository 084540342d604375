import { buildModules } from '../frameworks/java-modules'
import { projectsIn } from '../program/links/csharp'
import { folderOf, foldersAbove, within } from '../program/links/paths'
import type { Program } from '../program/program'
import { isTestFile } from '../test-files'

const isPackage =
  /(?:^|\/)(?:package\.json|go\.mod|Cargo\.toml|pom\.xml|pyproject\.toml|composer\.json|[\w.-]+\.csproj)$/

/** The folders with packages, and which program each of them is a part of. */
type Programs = ReadonlyMap<string, string>

const known = new WeakMap<Program, Programs>()

function partsOf(folder: string, needs: ReadonlyMap<string, ReadonlySet<string>>): ReadonlySet<string> {
  const parts = new Set([folder])
  for (const part of parts) for (const one of needs.get(part) ?? []) parts.add(one)
  return parts
}

/** What is needed by nothing else is a program; a part of several counts as one of the largest. */
function programsIn(program: Program): Programs {
  const needs = new Map<string, ReadonlySet<string>>(projectsIn(program))
  for (const [folder, module] of buildModules(program))
    if (program.settings.has(within(folder, 'pom.xml'))) needs.set(folder, module.needs)
  for (const folder of needs.keys()) if (isTestFile(`${folder}/`)) needs.delete(folder)
  const needed = new Set([...needs.values()].flatMap((all) => [...all]))
  const wholes = [...needs.keys()]
    .filter((folder) => !needed.has(folder))
    .map((folder) => ({ folder, parts: partsOf(folder, needs) }))
    .sort((one, other) => other.parts.size - one.parts.size)
  const programs = new Map<string, string>()
  for (const { folder, parts } of wholes)
    for (const part of parts) if (!programs.has(part)) programs.set(part, folder)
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
  for (const folder of foldersAbove(file)) {
    const found = programs.get(folder)
    if (found !== undefined) return found
  }
  return ''
}
