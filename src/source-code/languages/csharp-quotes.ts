const start = /(?:\$@|@\$)"/g

/**
 * The grammar takes the first of two quotes in `$@"a ""b"" {c}"` for the end of the text, and loses the whole file after
 * that: there they become single ones. Everything stays in its place.
 */
export function withoutDoubledQuotes(text: string): string {
  if (!start.test(text)) return text
  const parts: string[] = []
  let done = 0
  start.lastIndex = 0
  for (let found = start.exec(text); found; found = start.exec(text)) {
    let depth = 0
    let at = found.index + 3
    for (; at < text.length; at++) {
      const [one, isTwice] = [text[at], text[at] === text[at + 1]]
      if (depth > 0) {
        if (one === '"') at = text.indexOf('"', at + 1)
        if (at < 0) return parts.join('') + text.slice(done)
        depth += one === '{' ? 1 : one === '}' ? -1 : 0
      } else if (one === '"' && isTwice) {
        parts.push(text.slice(done, at), "''")
        done = ++at + 1
      } else if (one === '{' && isTwice) at++
      else if (one === '{') depth++
      else if (one === '"') break
    }
    start.lastIndex = at + 1
  }
  return parts.join('') + text.slice(done)
}
