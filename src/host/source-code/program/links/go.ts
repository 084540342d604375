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

/** A package is all files of a folder; its tests belong to nobody else. */
export const goFiles = (program: Program, folder: string): string[] =>
  program.filesIn(folder).filter((path) => path.endsWith('.go') && !aside.test(path))
