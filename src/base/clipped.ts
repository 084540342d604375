// Texts too long for a card, a prompt or a line. Each cut counts what stands for the rest in its own way.

/** Without half of a character that takes two places: some services refuse a text that ends so. */
export const startOf = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '') : text

/** A text of at most `limit` characters; one that was cut ends in "…". */
export const clipped = (text: string, limit: number): string =>
  text.length > limit ? `${startOf(text, limit - 1)}…` : text

/** Up to `length` characters, and behind them what tells that there were more. */
export const cutOff = (text: string, length: number, mark = '…'): string =>
  text.length > length ? startOf(text, length) + mark : text

/** A value from outside: its text without blanks around it, clipped; nothing when none is left. */
export const clippedValue = (value: unknown, limit: number): string | undefined =>
  (typeof value === 'string' && clipped(value.trim(), limit)) || undefined

/** The same as one line, whatever line breaks and tabs it had. */
export const clippedLine = (value: unknown, limit: number): string | undefined =>
  typeof value === 'string' ? clippedValue(value.replace(/\s+/g, ' '), limit) : undefined
