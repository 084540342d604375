/** Keys with a letter on many other keyboards. */
const signs: Partial<Record<string, string>> = {
  Comma: ',',
  Period: '.',
  Semicolon: ';',
  Quote: "'",
  BracketLeft: '[',
  BracketRight: ']',
  Backquote: '`',
}

/** The key in lower case, as a Latin keyboard names it: on a Russian one, Ctrl+S comes with "ы". */
export function latinKey({ key = '', code }: { key: string; code: string }): string {
  const isOther = /^[\p{L}\p{M}]$/u.test(key) && !/\p{Script=Latin}/u.test(key)
  const latin = isOther ? (signs[code] ?? /^(?:Key|Digit)(.)$/.exec(code)?.[1]) : undefined
  return (latin ?? key).toLowerCase()
}
