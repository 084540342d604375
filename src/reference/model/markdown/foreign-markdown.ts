import { Lexer, type Token } from 'marked'

// What the authors of a document wrote, made fit to stand within a larger text.

/** Code, which may hold what looks like a tag, or else a link, or the beginning of another tag. An address in angle brackets is none. */
const codeOrTag =
  /^ {0,3}(`{3,}|~{3,}).*(?:\n(?! {0,3}\1).*)*(?:\n.*)?|^(?: {4}|\t).*|(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\2(?!`)|<a\s[^<>]*?\bhref=(["'])([^"'\s<>]+)\3[^<>]*>([^<]*)<\/a>|<(?=[a-z/!?])(?![a-z][a-z\d+.-]*:|[^\s<>@]+@)/gim

/** Markdown of the document's author, whose HTML tags show as the text that they are; but a link stays one. */
export const asProse = (markdown: string) =>
  withClosedCode(
    markdown.replace(codeOrTag, (found, _fence, _marks, _quote, address?: string, text?: string) => {
      if (address) return `[${text}](<${address.replaceAll('&amp;', '&')}>)`
      return found === '<' ? '&lt;' : found
    }),
  )

/** The text's blocks; their sources make up the text. Lines alone don't tell where code begins: it may stand in a list. */
function blocksOf(markdown: string): Token[] {
  try {
    return new Lexer().blockTokens(markdown.replace(/\r\n?/g, '\n'))
  } catch {
    // Thousands of quotes within each other.
    return [{ type: 'paragraph', raw: markdown, text: markdown, tokens: [] }]
  }
}

/** A description that forgets to end its code or comment would take in everything that follows. */
export function withClosedCode(markdown: string): string {
  if (!/`{3}|~{3}|</.test(markdown)) return markdown
  const last = blocksOf(`${markdown}\n\nend`).at(-1)!.raw
  const [, open] = /^ {0,3}(`{3,}|~{3,}|<!--|<(?:pre|script|style|textarea)\b)/i.exec(last) ?? []
  if (!open) return markdown
  return `${markdown}\n${open === '<!--' ? '-->' : open.replace(/<(.+)/, '</$1>')}`
}

/** Without such a line there is nothing to move, and most texts have none. */
const mayBeHeading = /^ {0,3}(?:#|=+[ \t]*$|-+[ \t]*$)/m

/** Moves the headings down by that many levels. */
export function shiftMarkdownHeadings(text: string, levels: number): string {
  if (!Number.isInteger(levels) || levels <= 0 || !mayBeHeading.test(text)) return text
  const shifted = blocksOf(text).map((block) => {
    if (block.type !== 'heading') return block.raw
    const marks = '#'.repeat(Math.min(6, block.depth + levels))
    const isUnderlined = /^(?! {0,3}#)/.test(block.raw)
    return isUnderlined
      ? `${marks} ${block.text.replace(/\n/g, ' ')}${/\n*$/.exec(block.raw)}`
      : block.raw.replace(/^#+(?=[^\S\n])/, marks)
  })
  return shifted.join('')
}

/** A text whose headings stand below one of that level. */
export function withHeadingsBelow(level: number, markdown: string): string {
  const highest = blocksOf(markdown).reduce(
    (found, block) => (block.type === 'heading' ? Math.min(found, block.depth) : found),
    Number.POSITIVE_INFINITY,
  )
  return shiftMarkdownHeadings(markdown, level + 1 - highest)
}
