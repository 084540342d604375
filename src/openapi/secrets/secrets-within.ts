import { isRecord, textOf } from '../../base/record'
import { isSecretValue } from '../../base/secret-name'
import { isOpen } from './open-value'
import { secretsIn, withTheirParts } from './without-secrets'

/**
 * All that a run, a request or an answer gives away as secret, by the names of its members and within its texts.
 *
 * @param seen texts that have been looked at; answers repeat themselves
 */
export function secretsWithin(value: unknown, seen = new Set<string>()): string[] {
  const found = new Set<string>()
  const secretsOf = (text: string, name: string): string[] => {
    if (isSecretValue(name, text) && !isOpen(text)) return withTheirParts(text)
    if (seen.has(text)) return []
    seen.add(text)
    return secretsIn(text)
  }
  const visit = (inner: unknown, name: string): void => {
    if (Array.isArray(inner)) for (const item of inner) visit(item, name)
    else if (isRecord(inner)) {
      const called = textOf(inner.name) || textOf(inner.key)
      for (const [key, member] of Object.entries(inner)) visit(member, key === 'value' ? called || key : key)
    } else if (typeof inner === 'string' && inner.length > 3) {
      for (const secret of secretsOf(inner, name)) found.add(secret)
    }
  }
  visit(value, '')
  return [...found]
}
