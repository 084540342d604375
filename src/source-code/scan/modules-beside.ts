import { readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { nameInMaven, neededInGradle, neededInMaven } from '../frameworks/java/modules'
import { neededInProject } from '../program/links/csharp'
import { folderOf, resolved } from '../program/links/paths'
import { isTestFile } from '../test-files'

/** Folders that a whole build may stand in, seen from one of its modules. */
const above = ['..', '../..', '../../..']

class Build {
  constructor(private readonly root: string) {}

  read(folder: string, file: string): string | undefined {
    try {
      return readFileSync(join(this.root, folder, file), 'utf8')
    } catch {
      return undefined
    }
  }

  /** The folders of all modules that the poms above a folder name, by the names of those. */
  #maven: ReadonlyMap<string, string> | undefined
  get maven(): ReadonlyMap<string, string> {
    if (this.#maven) return this.#maven
    const found = new Map<string, string>()
    const visit = (folder: string) => {
      const pom = this.read(folder, 'pom.xml')
      const name = pom && nameInMaven(pom)
      if (!name || found.has(name)) return
      found.set(name, this.#fromHere(folder))
      // Modules outside of this folder are no part of its build.
      for (const [, module = ''] of pom.matchAll(/<module>\s*([^<\s]+)\s*<\/module>/g))
        if (!/(?:^|[\\/])\.\.(?:[\\/]|$)|^[\\/]/.test(module)) visit(join(folder, module))
    }
    const outer = above.findIndex((folder) => !this.read(folder, 'pom.xml')?.includes('<module>'))
    const top = above[(outer < 0 ? above.length : outer) - 1]
    if (top) visit(top)
    this.#maven = found
    return found
  }

  /** The folders of the modules that one is built with. */
  *needs(folder: string): Generator<string> {
    for (const name of neededInMaven(this.read(folder, 'pom.xml') ?? '')) {
      const own = this.maven.get(name)
      if (own !== undefined) yield own
    }
    const script = this.read(folder, 'build.gradle') ?? this.read(folder, 'build.gradle.kts')
    const top = script && above.find((one) => this.#hasGradle(one))
    if (top) for (const name of neededInGradle(script)) yield this.#fromHere(join(top, name))
    for (const file of this.filesIn(folder).filter((name) => name.endsWith('.csproj')))
      for (const path of neededInProject(this.read(folder, file) ?? ''))
        yield folderOf(resolved(folder, path))
    yield* this.#crates(folder)
    const about = this.read(folder, 'package.json')
    if (about) for (const [name, own] of this.scripts) if (about.includes(`"${name}":`)) yield own
  }

  /** `core = { path = "../core" }`, or `core.workspace = true` where the workspace says it */
  *#crates(folder: string): Generator<string> {
    const own = this.read(folder, 'Cargo.toml')
    if (!own) return
    for (const [, path] of own.matchAll(/\bpath\s*=\s*"(\.\.\/[^"]+)"/g)) yield resolved(folder, path!)
    const top = above.find((one) => this.read(one, 'Cargo.toml')?.includes('[workspace'))
    const [, shared = ''] = (top && this.read(top, 'Cargo.toml')?.split('[workspace.dependencies]')) || []
    for (const [, name, path] of shared.matchAll(/^([\w-]+)\s*=\s*\{[^}\n]*\bpath\s*=\s*"([^"]+)"/gm))
      if (new RegExp(`^${name}(?:\\.workspace|\\s*=\\s*\\{[^}]*\\bworkspace)\\s*=\\s*true`, 'm').test(own))
        yield this.#fromHere(join(top!, path!))
  }

  /** The folders of all packages of the workspace that a folder belongs to, by their names. */
  #scripts: ReadonlyMap<string, string> | undefined
  get scripts(): ReadonlyMap<string, string> {
    if (this.#scripts) return this.#scripts
    const found = new Map<string, string>()
    const listed = (folder: string) =>
      this.read(folder, 'pnpm-workspace.yaml')?.match(/^packages:(?:\s*\n\s*-[^\n]*)+/m)?.[0] ??
      this.read(folder, 'package.json')?.match(/"workspaces"[^\]]*\]/)?.[0]
    const top = above.find((folder) => listed(folder) !== undefined)
    for (const [, place = '', all] of (top &&
      listed(top)?.matchAll(/["' ]([\w@][\w@./-]*?)(\/\*{1,2})?["'\n]/g)) ||
      [])
      for (const folder of all
        ? this.filesIn(join(top!, place)).map((one) => join(top!, place, one))
        : [join(top!, place)]) {
        const name = /"name"\s*:\s*"([^"]+)"/.exec(this.read(folder, 'package.json') ?? '')?.[1]
        if (name) found.set(name, this.#fromHere(folder))
      }
    this.#scripts = found
    return found
  }

  filesIn(folder: string): string[] {
    try {
      return readdirSync(join(this.root, folder))
    } catch {
      return []
    }
  }

  /** The folders of those that have this one as a part: they may say where it stands. */
  wholes(): string[] {
    const pom = this.read('', 'pom.xml')
    const name = pom && nameInMaven(pom)
    if (!name) return []
    return [...this.maven.values()].filter((folder) =>
      neededInMaven(this.read(folder, 'pom.xml') ?? '').includes(name),
    )
  }

  #hasGradle(folder: string): boolean {
    return ['settings.gradle', 'settings.gradle.kts'].some((file) => this.read(folder, file) !== undefined)
  }

  #fromHere(folder: string): string {
    return relative(this.root, join(this.root, folder)).replaceAll('\\', '/')
  }
}

const isBuildFile = /(?:^|\/)(?:package\.json|Cargo\.toml|pom\.xml|build\.gradle(?:\.kts)?|[\w.-]+\.csproj)$/

const holdsWhole = /^(?:\.git|settings\.gradle(?:\.kts)?|pnpm-workspace\.yaml|[\w.-]+\.slnx?)$/
const listsParts = { 'pom.xml': '<module>', 'package.json': '"workspaces"', 'Cargo.toml': '[workspace' }

/**
 * How many folders up the repository or build begins that a folder is a part of. That is said outside of it: a project
 * must not have its neighbours on the disk read by naming them.
 */
function levelsOfWhole(root: string): number {
  const build = new Build(root)
  const holds = (folder: string) =>
    build.filesIn(folder).some((name) => holdsWhole.test(name)) ||
    Object.entries(listsParts).some(([file, part]) => build.read(folder, file)?.includes(part))
  // Who keeps the settings of their home folder in git hasn't made one project of all that lies there.
  const isOfHome = (folder: string) => `${homedir()}${sep}`.startsWith(`${resolve(root, folder)}${sep}`)
  return build.filesIn('').includes('.git')
    ? 0
    : above.findLastIndex((folder) => !isOfHome(folder) && holds(folder)) + 1
}

/**
 * The folders beside a project with modules that it is built with: to scan one module of a build takes the constants
 * and classes that it has from others. Of those that are built with it, only settings matter.
 */
export function modulesBeside(root: string, paths: readonly string[]): { parts: string[]; wholes: string[] } {
  const levels = levelsOfWhole(root)
  if (levels === 0) return { parts: [], wholes: [] }
  const build = new Build(root)
  const own = paths.filter((path) => isBuildFile.test(path) && !isTestFile(path)).map(folderOf)
  const found = new Set(own)
  for (const folder of found) for (const one of build.needs(folder)) found.add(one)
  // What stands below is a part of the project already, and what stands above holds it.
  const isBeside = (folder: string) => {
    const [up = ''] = /^(?:\.\.\/)+(?=[^.])/.exec(folder) ?? []
    return up !== '' && up.length / 3 <= levels
  }
  const parts = [...found].filter(isBeside)
  return { parts, wholes: build.wholes().filter((one) => isBeside(one) && !found.has(one)) }
}
