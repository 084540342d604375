import type { Program } from '../program'
import { folderOf, joined, within } from './paths'

/** The folder of a package that an import names; undefined when it is no part of the project. */
export function goFolder(program: Program, from: string): string | undefined {
  const names = known.get(program) ?? modulesIn(program)
  known.set(program, names)
  for (const [folder, name] of names) {
    if (from === name || from.startsWith(`${name}/`))
      return within(folder, from.slice(name.length + 1)).replace(/\/$/, '')
  }
  return undefined
}

/** The folders of the modules in a project, each with a name that imports call it by. */
const known = new WeakMap<Program, readonly Named[]>()
type Named = readonly [folder: string, name: string]

/** `replace example.com/shop => ./`: the folder has another name, too. */
const replaced = /^(?:replace)?[ \t]*([^\s/]\S*)(?:\s+v\S+)?\s*=>\s*(\.{1,2}(?:\/\S*)?)\s*$/gm

function modulesIn(program: Program): readonly Named[] {
  const names: Named[] = []
  const others: Named[] = []
  for (const [path, text] of program.settings) {
    const name = /(?:^|\/)go\.mod$/.test(path) ? /^module\s+"?([^\s"]+)/m.exec(text)?.[1] : undefined
    if (!name) continue
    names.push([folderOf(path), name])
    for (const [, other = '', place = ''] of text.matchAll(replaced)) {
      const folder = joined(folderOf(path), place)
      if (folder !== undefined) others.push([folder.replace(/\/$/, ''), other])
    }
  }
  const folders = names.map(([folder]) => folder)
  const loose = program.paths.filter(
    (path) => path.endsWith('.go') && !folders.some((one) => one === '' || path.startsWith(`${one}/`)),
  )
  const whole = nameByImports(program, loose.slice(0, mostAsked))
  return [...names, ...(whole ? [['', whole] as const] : []), ...others]
}

/** More files than this are not read to find a module's name. */
const mostAsked = 300

/** The name of a project without a `go.mod`: what most imports of its own folders begin with. */
function nameByImports(program: Program, paths: readonly string[]): string | undefined {
  const found = new Map<string, number>()
  for (const path of paths) {
    const head = program.excerpt(path, 1, 80)
    for (const [, from = ''] of head.matchAll(/^(?:import)?\s*(?:[\w.]+\s+)?"([^"\s]+\/[^"\s]+)"/gm)) {
      const parts = from.split('/')
      const at = parts.findIndex((_, index) => index > 0 && program.isFolder(parts.slice(index).join('/')))
      const name = parts.slice(0, at).join('/')
      if (at > 0) found.set(name, (found.get(name) ?? 0) + 1)
    }
  }
  return [...found].sort(([, one], [, other]) => other - one)[0]?.[0]
}

/** Files for one system or for tests: other files of the package define the same. */
const aside = /_(?:test|windows|darwin|freebsd|openbsd|netbsd|solaris|plan9|js|wasm)\.go$/

/**
 * A package is all files of a folder, without its tests. Files with a build tag come last: what they define is mostly
 * defined in another file, too.
 */
export function goFiles(program: Program, folder: string): readonly string[] {
  // This is asked for each import of each file.
  const known = packages.get(program) ?? new Map<string, readonly string[]>()
  packages.set(program, known)
  const files = known.get(folder) ?? filesOf(program, folder)
  known.set(folder, files)
  return files
}

const packages = new WeakMap<Program, Map<string, readonly string[]>>()

function filesOf(program: Program, folder: string): readonly string[] {
  const paths = program.filesIn(folder).filter((path) => path.endsWith('.go') && !aside.test(path))
  const asked = new Set(paths.filter((path) => !isBuilt(program.excerpt(path, 1, 60))))
  return [...paths.filter((path) => !asked.has(path)), ...asked]
}

const usual = /^(?:linux|unix|amd64|cgo|gc|go1\.\d+)$/

/** `//go:build !oss && (linux || darwin)`, before Go 1.17 `// +build !oss,linux !oss,darwin` */
function isBuilt(source: string): boolean {
  const head = source.slice(0, source.search(/^package\s/m))
  const [, said, older] = /^\/\/(?:go:build (.*)| ?\+build (.*))$/m.exec(head) ?? []
  const ways = said?.split('||') ?? older?.trim().split(/\s+/) ?? []
  const holds = (tag: string) => usual.test(tag.replace('!', '')) !== tag.startsWith('!')
  return ways.length === 0 || ways.some((way) => (way.match(/!?[\w.]+/g) ?? []).every(holds))
}
