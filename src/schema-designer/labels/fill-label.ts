import { fillBraces } from '../../base/names-in-braces'

/** Fills in the names in double braces that have a value. */
export const fillLabel = (label: string, values: Record<string, string | number>): string =>
  fillBraces(label, (name) => (Object.hasOwn(values, name) ? String(values[name]) : undefined))
