import { analyzeYamlLine, indentationOf, opensBlock } from './line-rules'
import { farthest, isInBlockText, type LineSource } from './smart-enter'

/**
 * Where a dash belongs that somebody has typed below the members of an item: beside the dash of that item, for among
 * members there can be none. Undefined where a list may stand, and where there is no item.
 */
export function newItemIndent(model: LineSource, line: number): number | undefined {
  const indent = indentationOf(model.getLineContent(line))
  if (isInBlockText(model, line, indent)) return undefined
  let limit = indent
  let holdsMore = false
  let isAmongMembers = false
  for (let above = line - 1; above > 0 && above >= line - farthest && limit > 0; above--) {
    const raw = model.getLineContent(above)
    const { text, isSequence, hasColon, value, contentIndent } = analyzeYamlLine(raw)
    if (text === '') continue
    const aboveIndent = indentationOf(raw)
    if (!isAmongMembers) {
      if (contentIndent > limit && aboveIndent !== limit) {
        holdsMore = true
        continue
      }
      const isMember = hasColon && contentIndent === limit && (holdsMore || !opensBlock(value))
      if (!isMember) return undefined
      isAmongMembers = true
    }
    if (aboveIndent >= limit) continue
    if (isSequence) return contentIndent <= limit ? aboveIndent : undefined
    limit = aboveIndent
  }
  return undefined
}
