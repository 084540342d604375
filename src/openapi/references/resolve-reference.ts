import { isRecord, type JsonObject, listOf } from '../../base/record'
import { OpenApiErrorTexts, type ValidationIssue } from '../validate/issue'
import { detectVersion } from '../version'
import { resolveLocalPointer } from './local-reference'

/** Nobody chains more references than this: a longer chain is a circle. */
export const maxHops = 64

export type Resolution =
  /** `beside`: what the references in between say themselves, where that counts. */
  | { target: unknown; beside: JsonObject }
  /** `reference`: the one that leads nowhere. */
  | { issue: ValidationIssue; reference: string }

const issue = (
  code: 'INVALID_REFERENCE' | 'EXTERNAL_REFERENCE_NOT_FOUND' | 'SELF_REFERENCE',
  reference: string,
  subject = reference,
): Resolution => ({
  issue: { code, message: OpenApiErrorTexts[code].replace('%s', () => subject) },
  reference,
})

export const isReference = (value: unknown): value is JsonObject & { $ref: string } =>
  isRecord(value) && typeof value.$ref === 'string' && value.$ref !== ''

/** What stands beside a `$ref` and counts: nothing before version 3.1. */
export function besideReference({ $ref, ...members }: JsonObject, document: unknown): JsonObject {
  if (Object.keys(members).length === 0) return members
  const version = detectVersion(document)
  return version === '2.0' || version === '3.0' ? {} : members
}

/** What a `$ref` leads to, references in between followed, or why it leads nowhere. Other files count as missing. */
export function resolveReference(reference: unknown, document: unknown): Resolution {
  let next = reference
  let beside: JsonObject = {}
  for (let hop = 0; hop < maxHops; hop++) {
    if (typeof next !== 'string') return issue('INVALID_REFERENCE', JSON.stringify(next))
    // An empty address is the document itself.
    const target = resolveLocalPointer(next || '#', document)
    if (target === undefined) {
      const [file = ''] = next.split('#')
      return file === ''
        ? issue('INVALID_REFERENCE', next)
        : issue('EXTERNAL_REFERENCE_NOT_FOUND', next, file)
    }
    if (!isRecord(target) || typeof target.$ref !== 'string') return { target, beside }
    beside = together(besideReference(target, document), beside)
    next = target.$ref
  }
  return issue('SELF_REFERENCE', String(reference))
}

/** Who follows schemas in circles knows them by their objects, so each reads as the same object every time. */
const joined = new WeakMap<object, WeakMap<object, JsonObject>>()

/**
 * What a value reads as: itself, or what its `$ref` leads to, with the members beside that before the target's own.
 * Undefined where the reference leads nowhere.
 */
export function follow(value: unknown, document: unknown): unknown {
  if (!isRecord(value) || !Object.hasOwn(value, '$ref')) return value
  const known = isRecord(document) && joined.get(document)?.get(value)
  if (known) return known
  const resolution = resolveReference(value.$ref, document)
  if ('issue' in resolution) return undefined
  const { target } = resolution
  const beside = together(resolution.beside, besideReference(value, document))
  if (!isRecord(target) || Object.keys(beside).length === 0) return target
  const whole = together(target, beside)
  if (isRecord(document)) {
    const all = joined.get(document) ?? new WeakMap<object, JsonObject>()
    joined.set(document, all.set(value, whole))
  }
  return whole
}

/** The same, but for a reference that leads nowhere: that stays as it is. */
export function dereference(value: unknown, document: unknown): unknown {
  const target = follow(value, document)
  return target === undefined ? value : target
}

/** Reads a value of a document as `dereference` does. */
export type ReadReference = (value: unknown) => unknown

export const readerOf =
  (document: unknown): ReadReference =>
  (value) =>
    dereference(value, document)

const failures: Record<string, string> = {
  EXTERNAL_REFERENCE_NOT_FOUND: 'Only in-document references are supported',
  SELF_REFERENCE: 'Circular reference detected while resolving',
}

/** The same, but fails at a reference that leads nowhere. */
export const strictReaderOf =
  (document: unknown): ReadReference =>
  (value) => {
    const target = follow(value, document)
    if (target !== undefined || !isReference(value)) return target
    const resolution = resolveReference(value.$ref, document)
    if (!('issue' in resolution)) return target
    throw new Error(`${failures[resolution.issue.code!] ?? 'Broken reference'}: ${resolution.reference}`)
  }

/** A path may say more than the one it refers to in every version. */
export function dereferencePath(item: unknown, document: unknown): unknown {
  const target = dereference(item, document)
  if (!isRecord(item) || !isRecord(target) || target === item) return target
  const { $ref, ...own } = item
  return { ...target, ...own }
}

/** One object for two that hold at once; the second wins where they say different things of the same. */
function together(one: JsonObject, other: JsonObject): JsonObject {
  const both: JsonObject = { ...one, ...other }
  if (isRecord(one.properties) && isRecord(other.properties))
    both.properties = { ...one.properties, ...other.properties }
  if (Array.isArray(one.required) && Array.isArray(other.required))
    both.required = [...new Set([...one.required, ...listOf(other.required)])]
  return both
}
