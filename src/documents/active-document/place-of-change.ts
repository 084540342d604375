import { commonStart } from '../../base/common-ends'
import { changeBetween, partOf } from '../../base/text-change'
import { keysAbove, operationAt } from '../../editor/engine/operation-at'

/** What leads to a place lies above it, seldom further. */
const farthest = 200_000

/** Where two states of a document differ, as people call it: "GET /pets", or the keys that lead there. */
export function placeOfChange(before: string, after: string): string {
  const { start: first, end, inserted } = changeBetween(before, after)
  // Of two states of one beginning, it may also span what was changed before and is the same in both.
  const start = first + commonStart(partOf(before, first, end), inserted)
  // What has gone has its name where it was.
  const text = end - first > inserted.length ? before : after
  const at = start + Math.max(0, partOf(text, start, start + farthest).search(/\S/))
  const above = partOf(text, Math.max(0, at - farthest), at).split('\n')
  const [rest] = partOf(text, at, at + 1000).split('\n')
  const lines = above.with(-1, above.at(-1)! + rest)
  const source = { getLineContent: (line: number) => lines[line - 1]!.replace('\r', '') }

  const operation = operationAt(source, lines.length)
  if (operation) return `${operation.method.toUpperCase()} ${operation.path}`
  const keys = [...keysAbove(source, lines.length)].filter((key) => key !== undefined)
  const path = keys.find((key) => key.startsWith('/'))
  return path ?? keys.toReversed().join(' › ')
}
