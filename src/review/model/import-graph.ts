import { atOnce, mapInSteps, type Steps } from '../../base/steps'
import { groupBy } from '../../openapi/import/group-by'
import type { ImportGraph, SymbolMap } from './records'

/** What a specifier may mean, and the first path that it does. */
type PathIndex = Map<string, string>

function indexOf(knownPaths: Iterable<string>): PathIndex {
  const index: PathIndex = new Map()
  const add = (name: string, path: string) => {
    if (!index.has(name)) index.set(name, path)
  }
  for (const path of knownPaths) {
    add(path, path)
    add(path.replace(/\.[^./]*$/, ''), path)
    add(path.replace(/(?:^|\/)index\.[^./]*$/, ''), path)
  }
  return index
}

/** The file that an import means; undefined for a package, and for a file that is not known. */
export const resolveImportPath = (
  specifier: string,
  fromPath: string,
  knownPaths: Iterable<string>,
): string | undefined => resolveIn(indexOf(knownPaths), new Set(knownPaths), specifier, fromPath)

function resolveIn(
  index: PathIndex,
  known: { has(path: string): boolean },
  specifier: string,
  fromPath: string,
): string | undefined {
  if (!/^[./]/.test(specifier)) return undefined
  const parts: string[] = []
  for (const part of [...fromPath.split('/').slice(0, -1), ...specifier.split('/')]) {
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  const wanted = parts.join('/')
  if (known.has(wanted)) return wanted
  // TypeScript names the script that it will make.
  if (/\.[cm]?jsx?$/.test(wanted)) {
    const bare = wanted.replace(/\.[cm]?jsx?$/, '')
    const source = ['.ts', '.tsx', '.mts', '.cts']
      .map((ending) => bare + ending)
      .find((path) => known.has(path))
    if (source) return source
  }
  return index.get(wanted)
}

/** Resolves imports against the files of a map, which is looked through once. */
export type ImportResolver = (specifier: string, fromPath: string) => string | undefined

const resolvers = new WeakMap<SymbolMap, ImportResolver>()

export function importResolver(symbolMap: SymbolMap): ImportResolver {
  const known = resolvers.get(symbolMap)
  if (known) return known
  const paths = Object.keys(symbolMap.files)
  const index = indexOf(paths)
  const all = new Set(paths)
  const resolver: ImportResolver = (specifier, fromPath) => resolveIn(index, all, specifier, fromPath)
  resolvers.set(symbolMap, resolver)
  return resolver
}

const packages = new WeakMap<SymbolMap, Map<string, string[]>>()

/**
 * The files that an import of this one leads to. In Go it is all of a folder, and the names that are used tell which of
 * them are meant.
 */
export function filesImportedWith(symbolMap: SymbolMap, path: string): readonly string[] {
  if (!path.endsWith('.go')) return [path]
  let folders = packages.get(symbolMap)
  if (!folders) {
    const files = Object.keys(symbolMap.files).filter((one) => /(?<!_test)\.go$/.test(one))
    folders = groupBy(files, folderOf)
    packages.set(symbolMap, folders)
  }
  return folders.get(folderOf(path)) ?? [path]
}

const folderOf = (path: string) => path.slice(0, path.lastIndexOf('/') + 1)

/** Whether files of its language see each other by imports alone. Where they don't, "none found" says nothing. */
export const isFoundByImports = (path: string): boolean => /\.(?:[cm]?[jt]sx?|py)$/.test(path)

export const buildImportGraph = (symbolMap: SymbolMap): ImportGraph => atOnce(importGraph(symbolMap))

export function* importGraph(symbolMap: SymbolMap): Steps<ImportGraph> {
  const resolve = importResolver(symbolMap)
  const paths = Object.keys(symbolMap.files)
  const dependents = new Map(paths.map((path) => [path, [] as string[]]))
  const dependencies = yield* mapInSteps(paths, (path): [string, string[]] => {
    const own = new Set<string>()
    const { imports, bindings, references } = symbolMap.files[path]!
    for (const specifier of imports) {
      const found = resolve(specifier, path)
      if (found === undefined || found === path) continue
      const together = filesImportedWith(symbolMap, found)
      const locals = bindings.filter((one) => one.specifier === specifier).map(({ local }) => `${local}.`)
      const used = new Set(
        together.length > 1
          ? references.flatMap(({ name }) =>
              locals.flatMap((local) => (name.startsWith(local) ? [name.slice(local.length)] : [])),
            )
          : [],
      )
      const meant = together.filter((one) => symbolMap.files[one]!.symbols.some(({ name }) => used.has(name)))
      for (const one of meant.length > 0 ? meant : [found]) own.add(one)
    }
    for (const found of own) dependents.get(found)!.push(path)
    return [path, [...own]]
  })
  return { dependencies: Object.fromEntries(dependencies), dependents: Object.fromEntries(dependents) }
}

/** The paths, and what they import or are imported by. */
export function neighbourPaths(graph: ImportGraph, paths: readonly string[]): string[] {
  const found = new Set(paths)
  for (const path of paths) {
    for (const near of [...(graph.dependencies[path] ?? []), ...(graph.dependents[path] ?? [])])
      found.add(near)
  }
  return [...found]
}

/** All that a change can reach: the changed files and whoever imports them, however far away. */
export function dependentsClosure(
  allPaths: readonly string[],
  changedPaths: readonly string[],
  graph: ImportGraph,
): string[] {
  if (changedPaths.length === 0) return [...allPaths]
  const reached = new Set(changedPaths)
  // A set that grows while it is walked is walked to its end.
  for (const path of reached) for (const next of graph.dependents[path] ?? []) reached.add(next)
  return allPaths.filter((path) => reached.has(path))
}
