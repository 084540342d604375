import { inspect } from 'node:util'
import { isMap, isRegExp, isSet, isTypedArray } from 'node:util/types'
import { parse, stringify } from 'flatted'
import { parse as parsePrinted } from 'teleport-javascript'

/** More than any answer holds; whoever listens has to keep it whole. */
const longestMessage = 2 ** 26
/** Of what is printed at once. The rest is told in the words of Node's console, which keep it short. */
const mostPrinted = 100_000

/**
 * What a script says may stand for far more than it is long: lists that hold another one twice, and so on. So it is
 * taken apart here, where that costs the script its own time and memory and nobody else's. What can't be taken apart
 * never leaves.
 */
export function unfolded(text: string): string {
  const said = parse(text) as unknown[]
  const [event, cursor, level] = said
  if (event === 'execution.console') {
    const printed = (parsePrinted(String(said[3])) as unknown[]).map(plainValue)
    return limited(stringify([event, cursor, level, JSON.stringify(printed)]))
  }
  try {
    limited(JSON.stringify(said))
    return text
  } catch (error) {
    // Whoever waits for it should hear why there is none.
    if (!String(event).startsWith('execution.result.')) throw error
    return stringify([event, { message: `What the script leaves behind can’t be kept: ${error}` }])
  }
}

function limited(text: string): string {
  if (text.length > longestMessage) throw new RangeError('A script may not say so much at once.')
  return text
}

/** What a script has printed, as far as JSON can hold it; the rest in the words of Node's own console. */
function plainValue(value: unknown): unknown {
  const around: unknown[] = []
  let count = 0
  function inWords(this: unknown, _key: string, item: unknown) {
    if (++count > mostPrinted) throw new RangeError('Too much to show.')
    if (isBeyondJson(item)) return inspect(item)
    if (typeof item !== 'object' || item === null) return item
    if (isError(item)) return `${item.name}: ${item.message}`
    around.splice(around.indexOf(this) + 1)
    if (around.includes(item)) return '[Circular]'
    around.push(item)
    return item
  }
  try {
    const json = JSON.stringify(value, inWords)
    return json === undefined ? String(value) : JSON.parse(json)
  } catch {
    // Nested too deep, or too large.
    return inspect(value)
  }
}

const isBeyondJson = (value: unknown) =>
  (typeof value === 'number' && !Number.isFinite(value)) ||
  typeof value === 'bigint' ||
  isMap(value) ||
  isSet(value) ||
  isRegExp(value) ||
  isTypedArray(value)

/** What is left of an error after its way out of the script's process. */
const isError = (value: object): value is Error =>
  'type' in value && value.type === 'Error' && 'name' in value && 'message' in value
