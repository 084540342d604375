/**
 * A text as a terminal or a log may show it: what a stranger wrote must not move its cursor, change its colours or turn
 * the line around. Lines and tabs stay.
 */
export const printable = (text: string): string =>
  text
    // A sequence is one sign to a terminal, and goes as a whole.
    .replace(/\x1b(?:\[[\d;?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[@-Z\\-_])/g, '')
    .replace(/[^\P{Cc}\n\t]|[\u202a-\u202e\u2066-\u2069]/gu, '')
