/** A number as people type it, in decimal or exponent notation; else NaN. */
export const readNumber = (text: string): number =>
  /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text.trim()) ? Number(text) : Number.NaN

/** A port; nothing where the text names none. */
export function readPort(text: string): number | undefined {
  const port = readNumber(text)
  return Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined
}
