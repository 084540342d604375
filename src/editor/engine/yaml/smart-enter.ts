import type { Position } from '../text-range'

/** What smart Enter reads of the editor's model: single lines, so that a keystroke costs the same in every document. */
export interface LineSource {
  getLineContent(line: number): string
}

/** Columns to indent the new line by; undefined leaves Enter to the editor. */
export function smartEnterIndent(_model: LineSource, _cursor: Position): number | undefined {
  throw new Error('Under construction')
}
