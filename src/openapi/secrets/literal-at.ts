export interface Found {
  at: number
  text: string
}

/** Programs mark texts as raw, formatted or binary. */
const opening = /[a-z@$]{0,2}(\\{0,3}(?:"""|'''|["'`]))/iy

/** Up to the same quote, or to the end of a line that was cut off. */
export function literalAt(text: string, start: number): Found | undefined {
  opening.lastIndex = start
  const [whole, quote] = opening.exec(text) ?? []
  if (!whole || !quote) return undefined
  const at = start + whole.length
  const ends = /(?<!\\)\\*(?:"""|'''|["'`])|\n|$/g
  ends.lastIndex = at
  let end = ends.exec(text)!
  while (end[0] !== quote && end[0] !== '\n' && end[0]) end = ends.exec(text)!
  const value = text.slice(at, end.index)
  return isBetweenTexts(value) ? undefined : { at, text: value }
}

/** The name was the end of a text, and this is the code that follows it: `'No token: ', { cause }`. */
const isBetweenTexts = (value: string): boolean =>
  /^(?:[\s,:[\]{}]*$|\s*[,;)}\]](?:[\s,;)}\]]|$)|\s+[^\s\w]|["'`]?\s*\+\s*[\w$]*[(. ])/.test(value)

export function bareAt(text: string, start: number, form: RegExp): Found | undefined {
  form.lastIndex = start
  const value = form.exec(text)?.[0] ?? ''
  const at = start + value.search(/\S/)
  return at < start ? undefined : { at, text: value.trim() }
}
