import { type Token, valueClass } from './line-tokens'

const part =
  /\s+|\/\/.*|(?<key>"[^"\\]*(?:\\.[^"\\]*)*"(?=\s*:))|"[^"\\]*(?:\\.[^"\\]*)*(?:"|\\?$)|[{}[\],:]|[^\s{}[\],:"]+/g

/** A line of JSON needs no line above it, so an edit never colours the rest of a long document anew. */
export const jsonTokens = (line: string): Token[] =>
  Array.from(line.matchAll(part), ({ 0: text, index: startIndex, groups }) => ({
    startIndex,
    scopes: groups?.key ? 'key' : tokenClass(text),
  }))

function tokenClass(text: string): string {
  if (text.startsWith('"')) return 'string'
  if (text.startsWith('//')) return 'comment'
  if (/^[{}[\],:]/.test(text)) return 'delimiter'
  return text.trim() && valueClass(text)
}
