/** One-based; columns count UTF-16 units, as the code editor does. */
export interface Position {
  line: number
  column: number
}

export interface TextRange extends Position {
  endLine: number
  endColumn: number
}

/** Offsets and lengths in UTF-16 units of the text that the edit was made for. */
export interface TextEdit {
  offset: number
  length: number
  content: string
}
