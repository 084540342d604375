import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { parse as parseJsonc } from 'jsonc-parser'
import { listOf, recordOf } from '../../../base/record'
import { nameInMaven, neededInGradle, neededInMaven } from '../frameworks/java-modules'

type Read = (folder: string, file: string) => string | undefined

/** Folders that a whole build may stand in, seen from one of its modules. */
const above = ['..', '../..', '../../..']

/** The folders of all modules that the poms above a folder name, by the names of those. */
function mavenModules(read: Read): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  const visit = (folder: string) => {
    const pom = read(folder, 'pom.xml')
    const name = pom && nameInMaven(pom)
    if (!name || found.has(name)) return
    found.set(name, folder)
    // What stands elsewhere is no part of the build that somebody looks at.
    for (const [, module = ''] of pom.matchAll(/<module>\s*([^<\s]+)\s*<\/module>/g))
      if (!/(?:^|[\\/])\.\.(?:[\\/]|$)|^[\\/]/.test(module)) visit(join(folder, module))
  }
  const outer = above.findIndex((folder) => !read(folder, 'pom.xml')?.includes('<module>'))
  const top = above[(outer < 0 ? above.length : outer) - 1]
  if (top) visit(top)
  return found
}

/** The folders of the packages that one repository holds, by their names: `packages/*` of pnpm, npm and yarn. */
function scriptPackages(root: string, read: Read): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const top of above) {
    const said = /^packages:\s*\n((?:[ \t]*(?:-.*|#.*)?\n?)*)/m.exec(
      read(top, 'pnpm-workspace.yaml') ?? '',
    )?.[1]
    const listed = recordOf(parseJsonc(read(top, 'package.json') ?? '{}')).workspaces
    const patterns = said
      ? Array.from(said.matchAll(/^\s*-\s*['"]?([\w@./*-]+)/gm), ([, one = '']) => one)
      : listOf(recordOf(listed).packages ?? listed).map(String)
    for (const pattern of patterns) {
      const [, folder = pattern, isMany] = /^(.*?)(\/\*+)?$/.exec(pattern) ?? []
      const folders = isMany ? foldersIn(join(root, top, folder)).map((one) => join(folder, one)) : [folder]
      for (const one of folders) {
        const { name } = recordOf(parseJsonc(read(join(top, one), 'package.json') ?? '{}'))
        if (typeof name === 'string') found.set(name, join(top, one))
      }
    }
    if (patterns.length > 0) break
  }
  return found
}

function foldersIn(path: string): string[] {
  try {
    return readdirSync(path, { withFileTypes: true }).flatMap((one) => (one.isDirectory() ? one.name : []))
  } catch {
    return []
  }
}

const neededInScripts = (about: string): string[] =>
  Object.keys(recordOf(recordOf(parseJsonc(about)).dependencies))

/**
 * The folders beside a project with modules that it is built with: whoever looks at one module of a build also needs the
 * constants and classes that it has from others.
 */
export function modulesBeside(root: string): string[] {
  const read: Read = (folder, file) => {
    try {
      return readFileSync(join(root, folder, file), 'utf8')
    } catch {
      return undefined
    }
  }
  const maven = read('', 'pom.xml') ? mavenModules(read) : undefined
  const gradle = ['settings.gradle', 'settings.gradle.kts']
  const top = above.find((folder) => gradle.some((file) => read(folder, file) !== undefined))
  let packages: ReadonlyMap<string, string> | undefined
  const found = new Set([''])
  for (const folder of found) {
    for (const name of neededInMaven(read(folder, 'pom.xml') ?? '')) {
      const own = maven?.get(name)
      if (own !== undefined) found.add(fromHere(root, own))
    }
    const script = read(folder, 'build.gradle') ?? read(folder, 'build.gradle.kts')
    const about = read(folder, 'package.json')
    if (about) {
      packages ??= scriptPackages(root, read)
      for (const name of neededInScripts(about)) {
        const own = packages.get(name)
        if (own !== undefined) found.add(fromHere(root, own))
      }
    }
    if (script && top) for (const name of neededInGradle(script)) found.add(fromHere(root, join(top, name)))
  }
  // What stands below is a part of the project already, and what stands above holds it.
  return [...found].filter((one) => /^(?:\.\.\/)+[^.]/.test(one))
}

const fromHere = (root: string, folder: string) => relative(root, join(root, folder)).replaceAll('\\', '/')
