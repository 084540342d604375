/** A number as people type it, in decimal or exponent notation; else NaN. Japanese keyboards have digits of their own width. */
export function readNumber(text: string): number {
  const typed = text.normalize('NFKC').trim()
  return /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(typed) ? Number(typed) : Number.NaN
}

/** A port; nothing where the text names none. */
export function readPort(text: string): number | undefined {
  const port = readNumber(text)
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined
}
