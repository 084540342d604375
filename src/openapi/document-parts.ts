import { isRecord, type JsonObject } from '../base/record'
import { setMember } from './document'

/** Values with the keys that lead to them; an object comes empty, then its members. */
type Placed = [keys: string[], value: unknown]

/** Operations and schemas stand three levels deep. */
const openedLevels = 3
const partLength = 250_000

/** A document as JSON texts that its reader takes one by one: all at once they would stop a page. */
export function* cutDocument(document: JsonObject): Generator<string> {
  let part: string[] = []
  let length = 0
  for (const placed of membersOf(document, [])) {
    const text = JSON.stringify(placed)
    part.push(text)
    length += text.length
    if (length < partLength) continue
    yield `[${part}]`
    part = []
    length = 0
  }
  yield `[${part}]`
}

function* membersOf(value: unknown, keys: string[]): Generator<Placed> {
  if (!isRecord(value) || keys.length === openedLevels) return yield [keys, value]
  yield [keys, {}]
  for (const [key, member] of Object.entries(value)) yield* membersOf(member, [...keys, key])
}

/** Puts the next part into a document, which begins with the first. */
export function addPart(document: JsonObject | undefined, part: string): JsonObject {
  let root = document as JsonObject
  for (const [keys, value] of JSON.parse(part) as Placed[]) {
    const last = keys.pop()
    if (last === undefined) root = value as JsonObject
    else
      setMember(
        keys.reduce((parent, key) => parent[key] as JsonObject, root),
        last,
        value,
      )
  }
  return root
}
