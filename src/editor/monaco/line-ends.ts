interface LineChange {
  range: { startLineNumber: number; startColumn: number; endLineNumber: number; endColumn: number }
  text: string
}

/**
 * Makes the editor's changes in a text that the editor can't hold as it is: it knows one kind of line end per text
 * and no byte-order mark. Every line that the changes don't touch stays byte for byte, and one that is broken ends as it
 * did before.
 */
export function changeWithin(source: string, changes: readonly LineChange[]): string {
  let text = source
  for (const { range, text: content } of changes) {
    const start = lineStart(text, range.startLineNumber) + range.startColumn - 1
    const end = lineStart(text, range.endLineNumber) + range.endColumn - 1
    text = text.slice(0, start) + content.replace(/\r\n?|\n/g, () => lineEndAt(text, end)) + text.slice(end)
  }
  return text
}

function lineEndAt(text: string, place: number): string {
  const ends = /\r\n?|\n/g
  ends.lastIndex = place
  const [own] = ends.exec(text) ?? []
  // The last line has none: it takes that of the line above.
  return own ?? (text[text.lastIndexOf('\n') - 1] === '\r' ? '\r\n' : '\n')
}

function lineStart(text: string, line: number): number {
  const ends = /\r\n|\r|\n/g
  for (let passed = 1; passed < line; passed++) ends.exec(text)
  return ends.lastIndex || (text.startsWith('\uFEFF') ? 1 : 0)
}
