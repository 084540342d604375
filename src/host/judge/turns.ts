import type { PlacedOperation } from '../../openapi/reading/operations'

export const readers = ['get', 'head', 'options', 'query']
const changers = ['put', 'patch']

/**
 * Operations in the order in which things live: made before they are read, changed and used then, and deleted at last.
 * Those of one turn need nothing of each other.
 */
export function inTurns<Placed extends PlacedOperation>(operations: readonly Placed[]): Placed[][] {
  const turns = new Map<number, Placed[]>()
  for (const placed of operations) {
    const turn = turnOf(placed, operations)
    turns.set(turn, [...(turns.get(turn) ?? []), placed])
  }
  return [...turns].sort(([one], [other]) => one - other).map(([, turn]) => turn)
}

/** What holds other things is there before them, and gone after them. */
function turnOf({ method, path }: PlacedOperation, all: readonly PlacedOperation[]): number {
  const depth = path.split('/').length
  const isCollection = all.some((other) => other.path.startsWith(`${path.replace(/\/$/, '')}/{`))
  if (method === 'post' && (isCollection || !path.includes('{'))) return depth
  if (readers.includes(method)) return 1000 + depth
  if (changers.includes(method)) return 2000 + changers.indexOf(method)
  return method === 'delete' ? 5000 - depth : 3000
}
