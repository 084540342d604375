/** A value as a field shows it: what was typed, or a made value as JSON. */
export function valueText(value: unknown): string {
  if (typeof value === 'string') return value
  return value === undefined || value === null ? '' : (JSON.stringify(value) ?? '')
}
