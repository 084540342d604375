import type { Position } from './text-range'
import { indentationOf, yamlLines } from './yaml/line-rules'

const withoutBlanks = (line: string) => line.replaceAll(/\s+/g, '')

/** Where the line of the cursor stands in the same text laid out afresh; undefined when it was taken apart. */
export function followLine(before: string, after: string, { line, column }: Position): Position | undefined {
  const above = yamlLines(before).slice(0, line)
  const own = above.at(-1) ?? ''
  const content = withoutBlanks(own)
  let equals = above.filter((each) => withoutBlanks(each) === content).length
  const lines = yamlLines(after)
  const found = lines.findIndex((each) => withoutBlanks(each) === content && --equals === 0)
  if (found === -1) return undefined
  const shift = indentationOf(lines[found]!) - indentationOf(own)
  return { line: found + 1, column: Math.max(1, column + shift) }
}
