import type { Program } from '../program'
import { folderOf, within } from './paths'

/** The folder of a package that an import names; undefined when it is no part of the project. */
export function goFolder(program: Program, from: string): string | undefined {
  for (const [path, text] of program.settings) {
    const name = /(?:^|\/)go\.mod$/.test(path) ? /^module\s+"?([^\s"]+)/m.exec(text)?.[1] : undefined
    if (name && (from === name || from.startsWith(`${name}/`))) {
      return within(folderOf(path), from.slice(name.length + 1)).replace(/\/$/, '')
    }
  }
  return undefined
}

/** Of those that say the same for each system, one is enough. */
const aside = /_(?:test|windows|darwin|freebsd|openbsd|netbsd|solaris|plan9|js|wasm)\.go$/

/**
 * A package is all files of a folder; its tests belong to nobody else. Those that are only built when somebody asks for
 * them come last: what they define has mostly been defined by another one.
 */
export function goFiles(program: Program, folder: string): string[] {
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
