/** A value of a database as text. Some drivers answer JSON columns as what they hold. */
export const cellText = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value)
