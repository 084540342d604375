/*
 * Turns the text of an import in a script into the path of a project file, or into a package name
 * where a caller asks for that instead. Relative imports are joined to the importer's folder;
 * others go through aliases from settings files, then Nuxt's aliases, then a source folder guess,
 * and last the packages of the repository. Each of these only proposes paths, and one shared
 * lookup tests them against the program's files with different endings, so a wrong proposal falls
 * through to the next. The order of proposals therefore decides which file wins.
 */
import { parse as parseJsonc } from 'jsonc-parser'
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Program } from '../program'
import { nuxtAliases } from './nuxt'
import { folderOf, foldersAbove, joined, within } from './paths'

/** Declaration files come last: `shared/types/book.d.ts` counts where there is no code. */
const extensions = ['ts', 'tsx', 'js', 'jsx', 'mts', 'mjs', 'cts', 'cjs', 'd.ts']

/** The file that an import of a script means; undefined for packages outside of the project. */
interface Alias {
  /**
   * Only importers below this folder may use the alias; an empty folder lets every file use it.
   */
  folder: string
  pattern: string
  /**
   * Paths from the root of the project, tried in order; a `*` in one takes what the `*` of the
   * pattern matched.
   */
  targets: string[]
}

interface CompilerPaths {
  /** The folder that imports and `paths` are relative to, where one is named. */
  base: string | undefined
  paths: JsonObject
  /** Where the file with `paths` stands. */
  home: string
}

/**
 * Bounds the recursion where settings files extend each other in a circle.
 */
const deepestExtends = 5

const hasKeys = (one: JsonObject) => Object.keys(one).length > 0

/** Imports may name built files: `dist/server/main.js` was `src/server/main.ts`. */
const sourcesOf = (path: string): string[] => {
  const plain = path.replace(/^\.\//, '').replace(/(?:\.d)?\.[cm]?[jt]sx?$/, '')
  // For `dist/server/main.js` the plain form is `dist/server/main` and this is `server/main`, so
  // the paths to try are `dist/server/main.js`, `dist/server/main`, `src/server/main` and
  // `server/main`. The path as written stays first, so that a file that really stands there wins
  // over a guess.
  const rest = plain.replace(/^(?:dist|build|lib|out)\/(?:(?:esm|cjs|es|mjs)\/)?/, '')
  return [path.replace(/^\.\//, ''), plain, `src/${rest}`, rest]
}

/** `require('./dist/rules')`, where `dist` is not built yet. */
const unbuilt = (path: string): string[] =>
  ['src/', '']
    .map((other) => path.replace(/(?<=^|\/)(?:dist|build|lib|out)\/(?:(?:esm|cjs)\/)?/, other))
    .filter((one) => one !== path)

/** `output = "../src/generated/prisma"`: the end of it, as imports know the rest by other names. */
const clientFolder = /^\s*output\s*=\s*"(?:[^"\n]*\/)?([^"/\n]+\/[^"/\n]+)\/?"/gm

/** `{ types: './src/index.ts', import: './dist/index.js' }` */
const textsIn = (value: unknown): string[] =>
  typeof value === 'string'
    ? [value]
    : Array.isArray(value)
      ? value.flatMap(textsIn)
      : Object.values(recordOf(value)).flatMap(textsIn)

/**
 * Each table is built from the program's settings at its first use and then kept for the life of
 * the instance, so settings that change later are not seen.
 */
export class ScriptPaths {
  #aliases: Alias[] | undefined
  #folders: ReturnType<typeof nuxtAliases> | undefined
  #clients: string[] | undefined
  #packages: Map<string, { folder: string; about: JsonObject }> | undefined

  constructor(private readonly program: Program) {}

  find(specifier: string, importer: string): string | undefined {
    if (/^\.{0,2}\//.test(specifier) || /^\.{1,2}$/.test(specifier)) {
      const path = joined(folderOf(importer), specifier)
      // A built folder is swapped for `src/` or dropped only after the path as written has found
      // nothing. A path that could not be joined ends here as undefined and never reaches the
      // aliases.
      return this.#file(path) ?? (path === undefined ? undefined : this.#first(unbuilt(path)))
    }
    return this.#aliased(specifier, importer) ?? this.#packaged(specifier)
  }

  /** The package that an import of no file means; a client that Prisma writes into the project is that of its package. */
  packageNamed(specifier: string): string {
    this.#clients ??= [...this.program.settings].flatMap(([path, text]) =>
      path.endsWith('.prisma') ? [...text.matchAll(clientFolder)].map(([, folder]) => `/${folder}/`) : [],
    )
    // Slashes on both sides make only whole folder names match: `@/generated/prisma/client`
    // contains `/generated/prisma/`, while `@/generated/prisma-old` does not.
    const isMade = this.#clients.some((folder) => `/${specifier}/`.includes(folder))
    return isMade ? '@prisma/client' : packageNamed(specifier)
  }

  #file(path: string | undefined): string | undefined {
    if (path === undefined) return undefined
    if (this.program.has(path)) return path
    // TypeScript imports name the script that will be built.
    const made = path.replace(/\.([cm]?)jsx?$/, '.$1ts')
    // An import of `a.js` tries `a.ts`, then `a.tsx`, before `a.js.ts` and the like. Files with an
    // ending come before `index` files, so `a.ts` wins over `a/index.ts`.
    const tries = [
      made,
      `${made}x`,
      ...extensions.map((ending) => `${path}.${ending}`),
      ...extensions.map((ending) => within(path, `index.${ending}`)),
    ]
    return tries.find((one) => this.program.has(one))
  }

  /** Aliases of folders from the compiler's settings; `@/…` means the source folder where no setting defines it. */
  #aliased(specifier: string, importer: string): string | undefined {
    this.#aliases ??= [...this.program.settings].flatMap(([path, text]): Alias[] => {
      if (/(?:^|\/)(?:package\.json|deno\.jsonc?|import_map\.json)$/.test(path))
        return aliasesOf(path, recordOf(parseJsonc(text)))
      if (!/(?:^|\/)[tj]sconfig[\w.-]*\.json$/.test(path)) return []
      const { base, paths, home } = this.#compilerPaths(path)
      const own = Object.entries(paths).map(([pattern, targets]) => ({
        folder: folderOf(path),
        pattern,
        targets: listOf(targets).flatMap((one) =>
          typeof one === 'string' ? (joined(base ?? home, one) ?? []) : [],
        ),
      }))
      // With a base folder, any import may be a path below it: base `src` makes `lib/a` mean
      // `src/lib/a`. This catch-all stands after the file's own patterns because the first alias
      // that finds a file wins.
      return base === undefined
        ? own
        : [...own, { folder: folderOf(path), pattern: '*', targets: [within(base, '*')] }]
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
      const found = this.#first(targets.map((target) => target.replace('*', middle)))
      // An alias that matches but leads to no file does not end the search.
      if (found) return found
    }
    this.#folders ??= nuxtAliases(this.program)
    for (const { name, folder } of this.#folders) {
      if (specifier !== name && !specifier.startsWith(`${name}/`)) continue
      const found = this.#file(`${folder}${specifier.slice(name.length)}`)
      if (found) return found
    }
    const [, rest] = /^[@~]\/(.+)$/.exec(specifier) ?? []
    if (!rest) return undefined
    for (const folder of foldersAbove(importer)) {
      const found = this.#file(within(folder, `src/${rest}`)) ?? this.#file(within(folder, rest))
      if (found) return found
    }
    return undefined
  }

  /** What a file says of paths, or takes over: `{ "extends": "../tsconfig.base.json" }`. */
  #compilerPaths(path: string, depth = 0): CompilerPaths {
    const about = recordOf(parseJsonc(this.program.settings.get(path) ?? ''))
    const { baseUrl, paths } = recordOf(about.compilerOptions)
    const home = folderOf(path)
    const above = (depth < deepestExtends ? textsIn(about.extends) : []).flatMap((one) => {
      const found = one.startsWith('.') && joined(home, one.replace(/(?:\.json)?$/, '.json'))
      return found && found !== path ? [this.#compilerPaths(found, depth + 1)] : []
    })
    const base =
      typeof baseUrl === 'string'
        ? joined(home, baseUrl)
        : above.findLast((one) => one.base !== undefined)?.base
    // A file's own `paths` replace the inherited ones entirely; nothing is merged. Among several
    // extended files the last that has any counts, and it brings its own `home`, so its targets
    // are still resolved from where they were written.
    const told = paths ? { paths: recordOf(paths), home } : above.findLast((one) => hasKeys(one.paths))
    // `base` comes last because an inherited record carries its own, which must not override the
    // one worked out above.
    return { paths: {}, home, ...told, base }
  }

  #first(paths: readonly string[]): string | undefined {
    for (const path of paths) {
      const found = this.#file(path)
      if (found) return found
    }
    return undefined
  }

  /** Packages of the same repository. */
  #packaged(specifier: string): string | undefined {
    this.#packages ??= new Map(
      [...this.program.settings].flatMap(([path, text]) => {
        if (!/(?:^|\/)package\.json$/.test(path)) return []
        const about = recordOf(parseJsonc(text))
        return typeof about.name === 'string'
          ? [[about.name, { folder: folderOf(path), about }] as const]
          : []
      }),
    )
    const [name = ''] = /^(?:@[^/]+\/)?[^/]+/.exec(specifier) ?? []
    const known = this.#packages.get(name)
    if (!known) return undefined
    const { folder, about } = known
    const rest = specifier.slice(name.length + 1)
    const usual = rest ? sourcesOf(rest) : ['src/index', 'src', '']
    const said = [
      ...exported(about.exports, rest),
      ...(rest ? [] : textsIn([about.source, about.module, about.main])),
    ]
    // Usual source places are tried before what the package declares, as declared files are often
    // built ones. The empty path stands for the folder itself, which finds an `index` file there.
    return this.#first(
      [...usual, ...said.flatMap(sourcesOf)].map((path) => (path ? within(folder, path) : folder)),
    )
  }
}

/** What a package gives under a path of its own: `{ './*': './src/*.ts' }`. */
function exported(exports: unknown, rest: string): string[] {
  if (typeof exports === 'string') return rest ? [] : [exports]
  return Object.entries(recordOf(exports)).flatMap(([key, value]) => {
    const [start = '', end] = key.replace(/^\.\/?/, '').split('*')
    if (end === undefined) return start === rest ? textsIn(value) : []
    if (!rest.startsWith(start) || !rest.endsWith(end)) return []
    return textsIn(value).map((one) => one.replace('*', rest.slice(start.length, rest.length - end.length)))
  })
}

/** `{ "imports": { "#lib/*": "./lib/*.js" } }`, and names for folders that a loader knows. */
function aliasesOf(path: string, about: JsonObject): Alias[] {
  const folder = folderOf(path)
  // `{ "@/": "./src/" }` means all below.
  const whole = (one: string) => (one.endsWith('/') ? `${one}*` : one)
  const own = Object.entries(recordOf(about.imports)).map(([pattern, value]) => ({
    folder,
    pattern: whole(pattern),
    targets: textsIn(value)
      .flatMap((one) => sourcesOf(whole(one)))
      .map((one) => within(folder, one)),
  }))
  // Such a name stands for the folder itself and for all below it, hence two patterns for each.
  const folders = Object.entries(recordOf(about._moduleAliases)).flatMap(([name, value]) => {
    const target = joined(folder, String(value))
    if (target === undefined) return []
    return [
      { folder, pattern: name, targets: [target] },
      { folder, pattern: `${name}/*`, targets: [within(target, '*')] },
    ]
  })
  return [...own, ...folders]
}

/** `npm:hono@4`, `jsr:@hono/hono` and `https://deno.land/x/hono@v4/mod.ts` are `hono`. */
function packageNamed(specifier: string): string {
  const [, rest] =
    /^(?:npm:|jsr:|https:\/\/(?:deno\.land\/x|esm\.sh|cdn\.skypack\.dev)\/)(.+)$/.exec(specifier) ?? []
  const plain = (rest ?? specifier).replace(/(?<=.)@[^/]*(?=\/|$)/, '').replace(/\/mod\.ts$/, '')
  return plain.replace(/^@hono\/hono(?=\/|$)/, 'hono').replace(/^node:process$/, 'process')
}
