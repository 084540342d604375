import { maxAnalysedLength } from './editor-mode'
import type { Position, TextRange } from './text-range'
import { indentationOf, yamlLines } from './yaml/line-rules'

/** How deep names stand that somebody who writes elsewhere may need: components, tags, paths and their methods. */
const depthOfNames = 2

/**
 * What matters of a long text to somebody who writes at the cursor: all that stands around it, and names from the rest.
 * Reads by the indentation of lines alone, so that an answer in megabytes takes no longer than on a page. Nothing when
 * too much is left, as of a text that stands on one line.
 */
function excerptAround(text: string, cursor: Position): { text: string; skipped: number } | undefined {
  const lines = yamlLines(text)
  const at = cursor.line - 1
  const isName = namesIn(lines)
  let start = at
  while (start > 0 && isName[start] !== true) start--
  let end = at + 1
  while (end < lines.length && isName[end] !== true) end++
  const isKept = (index: number) => isName[index] !== undefined || (index >= start && index < end)
  const excerpt = lines.filter((_, index) => isKept(index)).join('\n')
  if (excerpt.length > maxAnalysedLength) return undefined
  let skipped = 0
  for (let index = 0; index < at; index++) if (!isKept(index)) skipped++
  return { text: excerpt, skipped }
}

/** For each line whether it holds a name; false for the tags of an operation, which are names as well, but further in. */
function namesIn(lines: string[]): (boolean | undefined)[] {
  const isNamed: (boolean | undefined)[] = new Array(lines.length)
  /** The indentations of the lines around the present one, from the outermost. */
  const outer: number[] = []
  const bracket = /^\s*\{\s*$/.test(lines.find((line) => line.trim()) ?? '') ? 1 : 0
  let tags: number | undefined
  for (const [index, line] of lines.entries()) {
    const blanks = indentationOf(line)
    if (blanks === line.length) continue
    // The items of a list may stand right below its key.
    const indent = blanks + (/^-\s/.test(line.slice(blanks, blanks + 2)) ? 0.5 : 0)
    while (outer.length > 0 && outer.at(-1)! >= indent) outer.pop()
    const depth = outer.length - bracket
    outer.push(indent)
    const isInTags = tags !== undefined && (indent > tags || /^[\]}]/.test(line.slice(blanks, blanks + 1)))
    if (!isInTags) tags = undefined
    if (depth <= depthOfNames) isNamed[index] = true
    else if (isInTags) isNamed[index] = false
    else if (depth === depthOfNames + 1 && /^"?tags"?\s*:/.test(line.slice(blanks, blanks + 10))) {
      tags = indent
      isNamed[index] = false
    }
  }
  return isNamed
}

interface Request {
  text: string
  cursor: Position
}

/** Asks about the place at the cursor, of a long text only what matters there. `move` brings the answer back to it. */
export function askAround<Asked extends Request, Answer>(
  request: Asked,
  ask: (request: Asked) => Answer | null,
  move: (answer: Answer, lines: number) => Answer,
): Answer | null {
  const { text, cursor } = request
  if (text.length <= maxAnalysedLength) return ask(request)
  const excerpt = excerptAround(text, cursor)
  if (!excerpt) return null
  const { skipped } = excerpt
  const answer = ask({ ...request, text: excerpt.text, cursor: { ...cursor, line: cursor.line - skipped } })
  return answer && move(answer, skipped)
}

export const movedRange = (range: TextRange, lines: number): TextRange => ({
  ...range,
  line: range.line + lines,
  endLine: range.endLine + lines,
})
