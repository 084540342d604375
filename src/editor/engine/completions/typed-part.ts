import { quotedRunEnd } from '../yaml/line-rules'
import { documentWord } from './word'

/** The half-typed value around the cursor, whose place a suggestion takes. */
export interface TypedPart {
  prefix: string
  suffix: string
  /** Stands open before the prefix. */
  quote?: '"' | "'"
}

/** The value that begins at `start` of a line; undefined when the cursor is behind its quotes. */
export function typedPart(line: string, start: number, cursor: number): TypedPart | undefined {
  const quote = cursor > start ? line[start] : undefined
  if (quote !== '"' && quote !== "'") {
    return { prefix: line.slice(start, cursor), suffix: line.slice(cursor, wordEnd(line, cursor)) }
  }
  const end = quotedRunEnd(line, start)
  const isClosed = end > start + 1 && line[end - 1] === quote
  if (isClosed && cursor >= end) return undefined
  return { prefix: line.slice(start + 1, cursor), suffix: isClosed ? line.slice(cursor, end) : '', quote }
}

export function wordEnd(line: string, start: number): number {
  let end = start
  while (end < line.length && documentWord.test(line[end]!)) end++
  return end
}
