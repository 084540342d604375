/**
 * Copies the messages of a console entry into plain data, limited in text, number of values and
 * depth. One walk covers all messages of an entry, and its helpers draw on two shared budgets,
 * characters and values; when either is spent, a mark takes the place of the rest. Results are
 * remembered per entry, so that a growing list doesn't pay for its old entries again.
 */
const mostCharacters = 16_384
const mostValues = 256
const deepestLevel = 6
const cut = '… [truncated]'

interface Bounded<Entry> {
  bounded: Entry
  /** What it kept, in units of its own. */
  size: number
}

/** A list is bounded again with each entry that joins it: only the new ones are walked. */
const known = new WeakMap<object, Bounded<never>>()

/** A copy whose messages are plain data of a bounded size, whatever a script has printed. */
export function boundEntry<Entry extends { messages: unknown[] }>(entry: Entry): Bounded<Entry> {
  const earlier = known.get(entry) as Bounded<Entry> | undefined
  if (earlier) return earlier
  const { value, size } = boundMessages(entry.messages)
  const bounded = { ...entry, messages: value }
  const result = { bounded, size } as Bounded<never>
  known.set(entry, result)
  // The copy leads to the same result as the original, so bounding it again returns the very same
  // object and cuts nothing twice.
  known.set(bounded, result)
  return result
}

function boundMessages(messages: unknown[]): { value: unknown[]; size: number } {
  let characters = mostCharacters
  let values = mostValues
  const seen = new Set<unknown>()
  const isSpent = () => characters <= 0 || values <= 0

  function text(whole: string): string {
    const kept = whole.slice(0, Math.max(0, characters))
    characters -= kept.length
    // A slice would hold on to the whole text.
    return kept.length === whole.length ? whole : JSON.parse(JSON.stringify(kept)) + cut
  }

  function walk(value: unknown, level: number): unknown {
    values -= 1
    if (values < 0 || characters <= 0 || level > deepestLevel) return cut
    if (typeof value === 'string') return text(value)
    if (typeof value === 'bigint' || typeof value === 'function') return text(String(value))
    if (typeof value !== 'object' || value === null) {
      // Numbers, booleans, null and the like cost a flat 8 characters.
      characters -= 8
      return value
    }
    if (seen.has(value)) return '[Circular]'
    seen.add(value)
    if (value instanceof Error) return text(value.stack || value.message)
    return Array.isArray(value) ? list(value, level) : members(value, level)
  }

  function list(items: unknown[], level: number): unknown[] {
    const kept: unknown[] = []
    for (const item of items) {
      if (isSpent()) return [...kept, cut]
      kept.push(walk(item, level + 1))
    }
    return kept
  }

  function members(value: object, level: number): object {
    const kept: [string, unknown][] = []
    for (const key of Object.keys(value)) {
      if (isSpent()) {
        kept.push([cut, true])
        break
      }
      // The descriptor is looked at instead of the value, so that a getter is named but not run.
      const property = Object.getOwnPropertyDescriptor(value, key)
      kept.push([text(key), property && 'value' in property ? walk(property.value, level + 1) : '[Getter]'])
    }
    return Object.fromEntries(kept)
  }

  const value = walk(messages, 0) as unknown[]
  // For the messages `['x']`: 1 character, 2 values (the list and the string) and the flat 256
  // give 1 + 64 + 256 = 321.
  const size = mostCharacters - Math.max(0, characters) + 32 * (mostValues - Math.max(0, values)) + 256
  return { value, size }
}
