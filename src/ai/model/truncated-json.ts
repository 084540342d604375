import { tryJson } from '../../base/try-json'
import { maxDepth } from '../../openapi/tree-limits'

interface Container {
  end: '}' | ']'
  /** Where its last complete member ends. */
  goodUntil: number
  members: number
}

/** Reads one value, and says which containers were still open where the text broke off. */
function scanValue(text: string, start: number): { isWhole: boolean; at: number; open: Container[] } {
  const open: Container[] = []
  let at = start

  function take(pattern: RegExp): boolean {
    pattern.lastIndex = at
    if (!pattern.test(text)) return false
    at = pattern.lastIndex
    return true
  }
  function takeString(): boolean {
    if (text[at] !== '"') return false
    while (++at < text.length && text[at] !== '"') if (text[at] === '\\') at++
    return ++at <= text.length
  }
  function takeMembers(end: Container['end']): boolean {
    if (open.length > maxDepth) return false
    const own = { end, goodUntil: ++at, members: 0 }
    open.push(own)
    while (!take(end === '}' ? /\s*\}/y : /\s*\]/y)) {
      if (own.members > 0 && !take(/\s*,/y)) return false
      take(/\s*/y)
      if (end === '}' && !(takeString() && take(/\s*:\s*/y))) return false
      if (!takeValue()) return false
      own.goodUntil = at
      own.members++
    }
    open.pop()
    return true
  }
  function takeValue(): boolean {
    if (text[at] === '{') return takeMembers('}')
    if (text[at] === '[') return takeMembers(']')
    return takeString() || take(/true|false|null|-?\d+(?:\.\d+)?(?:[eE][+-]?\d+)?/y)
  }

  return { isWhole: takeValue(), at, open }
}

/**
 * The first JSON value of a text, without what follows it. One that breaks off keeps the members that are complete;
 * undefined where there is nothing to close.
 */
export function closeTruncatedJson(text: unknown): string | undefined {
  if (typeof text !== 'string' || !text.trim()) return undefined
  const { isWhole, at, open } = scanValue(text, text.search(/\S/))
  if (isWhole) return text.slice(0, at) + /^\s*/.exec(text.slice(at))![0]

  while (open.length > 1 && open.at(-1)!.members === 0) open.pop()
  const last = open.at(-1)
  if (!last) return undefined
  const ends = open.map(({ end }) => end).reverse()
  return text.slice(0, last.goodUntil) + ends.join('')
}

/** Whether a text is a JSON value that was cut off, or closed too early. A sentence behind it is no piece of it. */
export function isTruncatedJson(text: unknown): boolean {
  if (typeof text !== 'string' || tryJson(text) !== undefined) return false
  const closed = closeTruncatedJson(text)
  if (closed === undefined || tryJson(closed) === undefined) return false
  return text.startsWith(closed) ? /^[,:\]}"]/.test(text.slice(closed.length)) : true
}
