import type { Position } from '../text-range'
import { analyzeYamlLine, indentationOf, isBlockScalarHeader, opensBlock } from './line-rules'

/** What smart Enter reads of the editor's model: single lines, so that a keystroke costs the same in every document. */
export interface LineSource {
  getLineContent(line: number): string
}

/** Columns to indent the new line by; undefined leaves Enter to the editor. `step` is what one level takes. */
export function smartEnterIndent(
  model: LineSource,
  { line, column }: Position,
  step = 2,
): number | undefined {
  const raw = model.getLineContent(line)
  const indent = indentationOf(raw)
  const { text, isSequence, hasColon, value, content, contentIndent } = analyzeYamlLine(raw)
  if (text === '' || raw.slice(column - 1).trim() !== '') return undefined
  if (isInBlockText(model, line, indent)) return indent
  // The editor knows how to indent between brackets.
  if (/[{[]$/.test(text)) return undefined
  if (hasColon) return contentIndent + (opensBlock(value) ? step : 0)
  return indent + (isSequence && opensBlock(content) ? 2 : 0)
}

/**
 * Where the line ends for whoever writes at this column: what has been closed for them, `[a|]` or `'a|'`, is not theirs
 * to break.
 */
export function endForWriter(raw: string, column: number): number {
  const isClosedBehind = /^["']?[\]}]*\s*$/.test(raw.slice(column - 1))
  const isInValue = /[^\s,:[{]$/.test(raw.slice(0, column - 1))
  if (!isClosedBehind || !isInValue) return column
  const { value, content, hasColon } = analyzeYamlLine(raw)
  return /^["'[{]/.test((hasColon ? value : content) ?? '') ? raw.length + 1 : column
}

/** How far above its end a block text may begin for smart Enter to know it. */
export const farthest = 2000

export function isInBlockText(model: LineSource, line: number, indent: number): boolean {
  let limit = indent
  for (let above = line - 1; above > 0 && above >= line - farthest && limit > 0; above--) {
    const raw = model.getLineContent(above)
    const aboveIndent = indentationOf(raw)
    if (aboveIndent === raw.length || aboveIndent >= limit) continue
    const { hasColon, value, content, contentIndent } = analyzeYamlLine(raw)
    const owner = hasColon ? contentIndent : aboveIndent
    if (owner < limit && isBlockScalarHeader((hasColon ? value : content) ?? '')) return true
    limit = aboveIndent
  }
  return false
}
