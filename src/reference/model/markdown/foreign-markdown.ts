// What the authors of a document wrote, made fit to stand within a larger text.

/** Code, which may hold what looks like a tag, or else the beginning of a tag. An address in angle brackets is none. */
const codeOrTag =
  /^ {0,3}(`{3,}|~{3,}).*(?:\n(?! {0,3}\1).*)*(?:\n.*)?|^(?: {4}|\t).*|(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\2(?!`)|<(?=[a-z/!?])(?![a-z][a-z\d+.-]*:|[^\s<>@]+@)/gim

/** Markdown of the document's author, whose HTML tags show as the text that they are. */
export const asProse = (markdown: string) =>
  withClosedCode(markdown.replace(codeOrTag, (found) => (found === '<' ? '&lt;' : found)))

/** The fence that is open after the line; one of the other kind does not close it. */
function fenceAfter(open: string | undefined, line: string): string | undefined {
  const mark = /^\s{0,3}(`{3,}|~{3,})/.exec(line)?.[1]
  if (!mark) return open
  if (!open) return mark
  return mark[0] === open[0] ? undefined : open
}

/** A description that forgets to end its code would take in everything that follows. */
export function withClosedCode(markdown: string): string {
  const open = markdown.split('\n').reduce(fenceAfter, undefined)
  return open ? `${markdown}\n${open}` : markdown
}

/** Moves the headings down by that many levels; what looks like one in a fenced block is code. */
export function shiftMarkdownHeadings(text: string, levels: number): string {
  if (!Number.isInteger(levels) || levels <= 0) return text
  let fence: string | undefined
  const shifted = text.split('\n').map((line) => {
    const before = fence
    fence = fenceAfter(fence, line)
    if (before || fence) return line
    return line.replace(/^#{1,6}(?=\s)/, (marks) => '#'.repeat(Math.min(6, marks.length + levels)))
  })
  return shifted.join('\n')
}
