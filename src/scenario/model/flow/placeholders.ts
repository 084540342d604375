import { isRecord } from '../../../base/record'

/** {{name}}, with blanks around the name or without. */
const placeholder = /\{\{\s*([A-Za-z_][\w.-]*)\s*\}\}/g

const namesIn = (text: string): string[] => Array.from(text.matchAll(placeholder), ([, name]) => name!)

/** The names that the texts inside a value ask for, each once, in order. Those of members are no texts. */
export function collectPlaceholders(value: unknown): string[] {
  const names = new Set<string>()
  const visit = (inner: unknown): void => {
    if (typeof inner === 'string') for (const name of namesIn(inner)) names.add(name)
    else if (Array.isArray(inner)) inner.forEach(visit)
    else if (isRecord(inner)) Object.values(inner).forEach(visit)
  }
  visit(value)
  return [...names]
}

/** The name in a text that holds nothing but one placeholder. */
export function onlyPlaceholder(text: string): string | undefined {
  const [name, ...others] = namesIn(text)
  return others.length === 0 && text.trim().replace(placeholder, '') === '' ? name : undefined
}

/** The text with the value of each name in its place; a name without one stays as it is. */
export const replacePlaceholders = (text: string, valueFor: (name: string) => string | undefined): string =>
  text.replace(placeholder, (written, name: string) => valueFor(name) ?? written)

/** A copy of a value whose texts have the variables' values in them. */
export function withValues(value: unknown, valueFor: (name: string) => string | undefined): unknown {
  if (typeof value === 'string') return replacePlaceholders(value, valueFor)
  if (Array.isArray(value)) return value.map((item) => withValues(item, valueFor))
  if (!isRecord(value)) return value
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, withValues(member, valueFor)]))
}
