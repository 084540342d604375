/** Any value as a reader sees it: texts as they are, everything else as JSON. */
export function displayValue(value: unknown): string {
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    // A circle of YAML aliases.
    return String(value)
  }
}
