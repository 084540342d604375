import { isRecord } from '../../../base/record'
import { sanitizeStoredAuth } from './stored-auth'

/** All texts of a sign-in that may not be written down, and what only names variables: `{{staff}}` makes one secret. */
export function secretsOfAuth(auth: unknown): string[] {
  const open = new Set(textsIn(sanitizeStoredAuth(auth)))
  return textsIn(auth).filter((text) => text.includes('{{') || !open.has(text))
}

const textsIn = (value: unknown): string[] =>
  typeof value === 'string'
    ? [value]
    : Array.isArray(value)
      ? value.flatMap(textsIn)
      : isRecord(value)
        ? Object.values(value).flatMap(textsIn)
        : []
