/** Models write numbers as texts, too. */
export function positiveNumberOf(value: unknown): number | undefined {
  const number = typeof value === 'number' || typeof value === 'string' ? Number(value) : 0
  return number > 0 && Number.isFinite(number) ? number : undefined
}
