// Texts too long for a card, a prompt or a line. Each cut counts what stands for the rest its own way.

/** Without half of a character that takes two units: some services refuse a text that ends so. */
export const startOf = (text: string, length: number): string =>
  text.length > length ? text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '') : text

/** At most `most` characters, "…" among them. */
export const clip = (text: string, most: number): string =>
  text.length > most ? `${startOf(text, most - 1)}…` : text

/** Up to `most` characters, and then what tells that there were more. */
export const cutOff = (text: string, most: number, mark = '…'): string =>
  text.length > most ? startOf(text, most) + mark : text

/** A value from outside: its text without blanks around it, clipped; nothing when none is left. */
export const clipValue = (value: unknown, most: number): string | undefined =>
  (typeof value === 'string' && clip(value.trim(), most)) || undefined

/** The same as one line, whatever line breaks and tabs it had. */
export const clipLine = (value: unknown, most: number): string | undefined =>
  typeof value === 'string' ? clipValue(value.replace(/\s+/g, ' '), most) : undefined
