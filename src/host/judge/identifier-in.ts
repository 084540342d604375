import { isRecord } from '../../base/record'
import { ownMember } from '../../openapi/document'

/** What an answer calls the thing that it tells of, or the first of several: `bookId` may be the `id` of a book. */
export function identifierIn(answer: unknown, name: string): unknown {
  const thing = Array.isArray(answer) ? answer[0] : answer
  const own = ownMember(thing, name) ?? (/id$/i.test(name) ? ownMember(thing, 'id') : undefined)
  if (own !== undefined || !isRecord(thing)) return own
  // Some wrap it up: {"data": {"id": 7}}.
  const [inner, ...others] = Object.values(thing).filter(
    (member) => typeof member === 'object' && member !== null,
  )
  return others.length === 0 && inner !== undefined ? identifierIn(inner, name) : undefined
}
