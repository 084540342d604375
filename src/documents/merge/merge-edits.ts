import { changesBetween, lineNumbering } from '../../base/differences'
import type { TextEdit } from '../../editor/engine/text-range'
import { linesOf } from '../../openapi/merge/merge-lines'
import { mergeTexts } from '../../openapi/merge/merge-texts'

export interface MergeJob {
  /** What both texts were made of. */
  base: string
  own: string
  disk: string
}

/** Edits of the own text: they are short, and what stands between them is not touched. */
export interface MergeEdits {
  /** What the disk has new; where both have changed the same, the own text stays. */
  edits: TextEdit[]
  /** The same, but there the disk's text comes in. Only where that happened. */
  withDisk?: TextEdit[]
}

export function mergeEdits({ base, own, disk }: MergeJob): MergeEdits {
  const { text, other } = mergeTexts(base, own, disk)
  return {
    edits: editsBetween(own, text),
    ...(other !== undefined && { withDisk: editsBetween(own, other) }),
  }
}

function editsBetween(before: string, after: string): TextEdit[] {
  const [old, now] = [linesOf(before), linesOf(after)]
  const numbered = lineNumbering()
  const edits: TextEdit[] = []
  let [line, offset] = [0, 0]
  for (const change of changesBetween(numbered(old), numbered(now))) {
    for (; line < change.old[0]; line++) offset += old[line]!.length
    const length = old.slice(...change.old).join('').length
    edits.push({ offset, length, content: now.slice(...change.now).join('') })
  }
  return edits
}
