import { isRecord } from '../base/record'
import { ownMember } from './document'

/**
 * The keys that lead to what an answer calls the thing that it tells of, or the first of several: `bookId` may be the
 * `id` of a book.
 */
export function identifierIn(answer: unknown, name: string): string[] | undefined {
  const start = Array.isArray(answer) ? ['0'] : []
  const thing: unknown = Array.isArray(answer) ? answer[0] : answer
  // With null a server says that it has no such name yet.
  const key = [name, /id$/i.test(name) ? 'id' : name].find((each) => ownMember(thing, each) != null)
  if (key !== undefined) return [...start, key]
  // Some wrap it up: {"data": {"id": 7}}.
  const parts = isRecord(thing)
    ? Object.entries(thing).filter(([, part]) => typeof part === 'object' && part !== null)
    : []
  const [[holder, part] = []] = parts
  const inner = parts.length === 1 ? identifierIn(part, name) : undefined
  return inner && [...start, holder!, ...inner]
}
