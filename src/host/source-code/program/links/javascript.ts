/*
 * Turns what an import says into the path of a file of the program, or undefined. Relative and
 * rooted specifiers are joined to the importer's folder; the others go through the aliases first
 * and the project's own packages second. All of them end in one lookup that also tries other
 * endings and index files. Both tables are built from the program's settings at first use and then
 * kept, so settings that change later go unseen.
 */
import { parse as parseJsonc } from 'jsonc-parser'
import { isRecord, listOf, recordOf } from '../../../../base/record'
import type { Program } from '../program'
import { folderOf, foldersAbove, joined, within } from './paths'

const extensions = ['ts', 'tsx', 'js', 'jsx', 'mts', 'mjs', 'cts', 'cjs']

/** The file that an import of a script means; undefined when it is a package of others. */
export class ScriptPaths {
  #aliases: { folder: string; pattern: string; targets: string[] }[] | undefined
  #packages: Map<string, string> | undefined

  constructor(private readonly program: Program) {}

  find(specifier: string, importer: string): string | undefined {
    if (/^\.{0,2}\//.test(specifier) || /^\.{1,2}$/.test(specifier)) {
      return this.#file(joined(folderOf(importer), specifier))
    }
    return this.#aliased(specifier, importer) ?? this.#packaged(specifier)
  }

  #file(path: string | undefined): string | undefined {
    if (path === undefined) return undefined
    if (this.program.has(path)) return path
    // TypeScript names the script that it will make.
    const made = path.replace(/\.([cm]?)jsx?$/, '.$1ts')
    // When `a.js` is missing, the order is `a.ts`, `a.tsx`, then `a.js.ts` and its like, and last
    // `a.js/index.ts`.
    const tries = [
      made,
      `${made}x`,
      ...extensions.map((ending) => `${path}.${ending}`),
      ...extensions.map((ending) => within(path, `index.${ending}`)),
    ]
    return tries.find((one) => this.program.has(one))
  }

  /** Names for folders, as the settings of the compiler list them; `@/…` means the sources where nobody says it. */
  #aliased(specifier: string, importer: string): string | undefined {
    this.#aliases ??= [...this.program.settings].flatMap(([path, text]) => {
      if (!/(?:^|\/)[tj]sconfig[\w.-]*\.json$/.test(path)) return []
      const options = recordOf(recordOf(parseJsonc(text)).compilerOptions)
      const base = joined(folderOf(path), typeof options.baseUrl === 'string' ? options.baseUrl : '.') ?? ''
      const own = Object.entries(recordOf(options.paths)).map(([pattern, targets]) => ({
        folder: folderOf(path),
        pattern,
        targets: listOf(targets).flatMap((one) => (typeof one === 'string' ? (joined(base, one) ?? []) : [])),
      }))
      // The pattern `*` fits every specifier, so it stands behind the file's own patterns, which
      // are tried first.
      return typeof options.baseUrl === 'string'
        ? [...own, { folder: folderOf(path), pattern: '*', targets: [within(base, '*')] }]
        : own
    })
    for (const { folder, pattern, targets } of this.#aliases) {
      if (folder && !importer.startsWith(`${folder}/`)) continue
      const [start = '', end] = pattern.split('*')
      if (
        end === undefined ? specifier !== pattern : !specifier.startsWith(start) || !specifier.endsWith(end)
      ) {
        continue
      }
      const middle = specifier.slice(start.length, specifier.length - (end?.length ?? 0))
      for (const target of targets) {
        const found = this.#file(target.replace('*', middle))
        if (found) return found
      }
    }
    // Reached when no alias led to a file. The nearest folder wins, and in each one `src` comes
    // before the folder itself.
    const [, rest] = /^[@~]\/(.+)$/.exec(specifier) ?? []
    if (!rest) return undefined
    for (const folder of foldersAbove(importer)) {
      const found = this.#file(within(folder, `src/${rest}`)) ?? this.#file(within(folder, rest))
      if (found) return found
    }
    return undefined
  }

  /** Packages of the same repository. */
  #packaged(specifier: string): string | undefined {
    this.#packages ??= new Map(
      [...this.program.settings].flatMap(([path, text]) => {
        if (!/(?:^|\/)package\.json$/.test(path)) return []
        const about: unknown = parseJsonc(text)
        return isRecord(about) && typeof about.name === 'string'
          ? [[about.name, folderOf(path)] as const]
          : []
      }),
    )
    const [name = ''] = /^(?:@[^/]+\/)?[^/]+/.exec(specifier) ?? []
    const folder = this.#packages.get(name)
    if (folder === undefined) return undefined
    const rest = specifier.slice(name.length + 1)
    return rest
      ? (this.#file(within(folder, rest)) ?? this.#file(within(folder, `src/${rest}`)))
      : (this.#file(within(folder, 'src/index')) ?? this.#file(within(folder, 'src')) ?? this.#file(folder))
  }
}
