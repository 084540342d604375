/** What a value looks like in a text: its JSON for a list or an object, nothing for nothing. */
export function writtenValue(value: unknown): string {
  if (value === undefined || value === null) return ''
  if (typeof value !== 'object') return String(value)
  try {
    return JSON.stringify(value)
  } catch {
    // It contains itself.
    return String(value)
  }
}
