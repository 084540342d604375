import { isRecord, type JsonObject } from '../../base/record'
import { OpenApiErrorTexts, type ValidationIssue } from '../validate/issue'
import { resolveLocalPointer } from './local-reference'

/** Nobody chains more references than this: a longer chain is a circle. */
export const maxHops = 64

/** `beside`: what the references in between say themselves. */
export type Resolution = { target: unknown; beside?: JsonObject } | { issue: ValidationIssue }

const issue = (
  code: 'INVALID_REFERENCE' | 'EXTERNAL_REFERENCE_NOT_FOUND' | 'SELF_REFERENCE',
  subject: string,
): Resolution => ({ issue: { code, message: OpenApiErrorTexts[code].replace('%s', () => subject) } })

/** What a `$ref` leads to, references in between followed, or why it leads nowhere. Other files count as missing. */
export function resolveReference(reference: unknown, document: unknown): Resolution {
  let next = reference
  let beside: JsonObject | undefined
  for (let hop = 0; hop < maxHops; hop++) {
    if (typeof next !== 'string') return issue('INVALID_REFERENCE', JSON.stringify(next))
    const [file = ''] = next.split('#')
    if (file !== '') return issue('EXTERNAL_REFERENCE_NOT_FOUND', file)
    // An empty address is the document itself.
    const target = resolveLocalPointer(next || '#', document)
    if (target === undefined) return issue('INVALID_REFERENCE', next)
    if (!isRecord(target) || typeof target.$ref !== 'string') return { target, beside }
    const { $ref, ...members } = target
    beside = { ...members, ...beside }
    next = $ref
  }
  return issue('SELF_REFERENCE', String(reference))
}

/** What the value's `$ref` leads to; the value itself when it has none, or one that leads nowhere. */
export function targetOf(value: unknown, document: JsonObject): unknown {
  if (!isRecord(value) || !Object.hasOwn(value, '$ref')) return value
  const resolution = resolveReference(value.$ref, document)
  return 'issue' in resolution ? value : resolution.target
}

/** What a value reads as: its target, with the members that stand beside `$ref` before the target's own. */
export function dereference(value: unknown, document: JsonObject): unknown {
  if (!isRecord(value) || !Object.hasOwn(value, '$ref')) return value
  const { $ref, ...members } = value
  const resolution = resolveReference($ref, document)
  if ('issue' in resolution) return value
  const { target, beside } = resolution
  return isRecord(target) ? { ...target, ...beside, ...members } : target
}
