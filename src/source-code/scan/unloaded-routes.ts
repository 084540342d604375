import type { FoundRoute } from '../frameworks/routes'
import { folderOf } from '../program/links/paths'

/** A folder may be loaded by its name: then its index stands for it. */
const placeOf = (path: string): string =>
  folderOf(/(?:^|\/)(?:index\.\w+|__init__\.py)$/.test(path) ? folderOf(path) : path)

const isOld = /(?:^|[/._-])(?:old|bak|unused)(?:[._-][\w-]+)*\.(?:[cm]?[jt]sx?|py)$/i

/**
 * Files with routes that are mounted nowhere, because nothing imports the file, though its neighbours are imported by
 * name. Where none is, the program may find them all by itself.
 *
 * @param isServer whether a file starts a server of its own
 */
export function unloadedFiles(
  routes: readonly FoundRoute[],
  importers: ReadonlyMap<string, readonly string[]>,
  isServer: (path: string) => boolean,
): ReadonlySet<string> {
  const inUse = new Set<string>()
  const adrift = new Set<string>()
  for (const { route, isAdrift } of routes) (isAdrift ? adrift : inUse).add(route.module.path)
  const named = new Set(routes.flatMap(({ route }) => (route.isUnnamed ? [] : [route.module.path])))
  const unnamed = routes.map(({ route }) => route.module.path).filter((path) => !named.has(path))
  const places = new Set([...inUse].filter((path) => importers.has(path)).map(placeOf))
  const isLeft = (path: string) => adrift.has(path) && !inUse.has(path)
  const isUnloaded = (path: string): boolean => {
    const above = new Set([path])
    for (const one of above) for (const importer of importers.get(one) ?? []) above.add(importer)
    const tops = [...above].filter((one) => !importers.has(one))
    return tops.length > 0 && tops.every((one) => isLeft(one) && places.has(placeOf(one)))
  }
  // A package of Go that nothing imports is there for other programs.
  const isForOthers = ({ route: { module } }: FoundRoute) =>
    module.language === 'go' && module.code.space !== 'main' && !importers.has(module.path)
  const others = routes.filter(isForOthers)
  // `old-server.js`, kept beside the one that took its place
  const kept = [...inUse].filter((path) => isOld.test(path) && !importers.has(path) && isServer(path))
  return new Set([
    ...(others.length < routes.length ? others.map(({ route }) => route.module.path) : []),
    ...[...adrift].filter((path) => isLeft(path) && isUnloaded(path)),
    ...(importers.size > 0 && kept.length < inUse.size ? kept : []),
    // Where modules name some, those that none names are left over, or only there for tests.
    ...(unnamed.length < routes.length / 2 ? unnamed.filter((path) => !importers.has(path)) : []),
  ])
}
