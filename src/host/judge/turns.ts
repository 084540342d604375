import type { PlacedOperation } from '../../openapi/reading/operations'

export const readers = ['get', 'head', 'options', 'query']
const changers = ['put', 'patch']

/**
 * Operations in the order in which things live: made before they are read, changed and used then, and deleted at last.
 * Those of one turn need nothing of each other.
 */
export function inTurns<Placed extends PlacedOperation>(operations: readonly Placed[]): Placed[][] {
  const turns = new Map<number, Placed[]>()
  const paths = operations.map(({ path }) => path)
  for (const placed of operations) {
    const turn = turnOf(placed, paths)
    turns.set(turn, [...(turns.get(turn) ?? []), placed])
  }
  return [...turns].sort(([one], [other]) => one - other).map(([, turn]) => turn)
}

export const withoutSlash = (path: string): string => path.replace(/\/$/, '')

/** Whether the things at a path have names below it. */
export const isCollection = (path: string, paths: readonly string[]): boolean =>
  paths.some((other) => other.startsWith(`${withoutSlash(path)}/{`))

/** What holds other things is there before them, and gone after them. */
function turnOf({ method, path }: PlacedOperation, paths: readonly string[]): number {
  const depth = path.split('/').length
  if (method === 'post' && (!path.includes('{') || isCollection(path, paths))) return depth
  if (readers.includes(method)) return 1000 + depth
  if (changers.includes(method)) return 2000 + changers.indexOf(method)
  return method === 'delete' ? 5000 - depth : 3000
}

/**
 * The same operations, those of one collection side by side: whoever can't call them all at once still deletes what has
 * been made for that.
 */
export function inFamilies<Placed extends PlacedOperation>(operations: readonly Placed[]): Placed[][] {
  const families = new Map<string, Placed[]>()
  for (const placed of operations) {
    const home = withoutSlash(placed.path.split('{', 1)[0]!)
    families.set(home, [...(families.get(home) ?? []), placed])
  }
  return [...families.values()].map((family) => inTurns(family).flat())
}
