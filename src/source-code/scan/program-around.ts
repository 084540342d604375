import { buildModules } from '../frameworks/java/modules'
import { projectsIn } from '../program/links/csharp'
import { builtOf, type Part, partAround } from '../program/links/parts'
import { folderOf } from '../program/links/paths'
import type { Program } from '../program/program'
import { isTestFile } from '../test-files'

const isPackage =
  /(?:^|\/)(?:package\.json|go\.mod|Cargo\.toml|pom\.xml|pyproject\.toml|requirements\.txt|Pipfile|composer\.json|[\w.-]+\.csproj)$/

/** Such a project of .NET is built with the programs that it starts; they stay programs of their own. */
const startsOthers = /\bSdk="Aspire\.AppHost\.Sdk\b|<IsAspireHost>true/

/** The folders with packages, and which program each of them is a part of. */
type Programs = ReadonlyMap<string, string>

const known = new WeakMap<Program, Programs>()

/** How a package says what it is called, and which others it needs. */
const kinds: [file: RegExp, name: RegExp, needs: RegExp][] = [
  [/(?:^|\/)package\.json$/, /"name"\s*:\s*"([^"]+)"/, /"([^"\n]+)"\s*:/g],
  [/(?:^|\/)Cargo\.toml$/, /^name\s*=\s*"([\w-]+)"/m, /^([\w-]+)(?:\.workspace)?\s*=/gm],
]

/** The packages of scripts and of Rust, which may be built of each other. */
function packagesIn({ settings }: Program): [folder: string, Part][] {
  return kinds.flatMap(([file, naming, needing]) => {
    const packages = [...settings].filter(([path]) => file.test(path))
    const folders = new Map(packages.map(([path, text]) => [naming.exec(text)?.[1], folderOf(path)]))
    return packages.map(([path, text]): [string, Part] => {
      const needs = Array.from(text.matchAll(needing), ([, name]) => folders.get(name) ?? [])
      return [folderOf(path), { needs: new Set(needs.flat().filter((one) => one !== folderOf(path))) }]
    })
  })
}

/** What is needed by nothing else is a program; a part of several counts as one of the largest. */
function programsIn(program: Program): Programs {
  const parts = new Map([...packagesIn(program), ...buildModules(program), ...projectsIn(program)])
  for (const folder of parts.keys()) if (isTestFile(`${folder}/`)) parts.delete(folder)
  for (const [path, text] of program.settings) if (startsOthers.test(text)) parts.delete(folderOf(path))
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
