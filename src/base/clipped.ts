/** A text of at most `limit` characters; one that was cut ends in "…". */
export function clipped(text: string, limit: number): string {
  if (text.length <= limit) return text
  const kept = text.slice(0, limit - 1)
  // Half of a character that takes two places is none, and some services refuse a text that holds one.
  return `${kept.replace(/[\uD800-\uDBFF]$/, '')}…`
}
