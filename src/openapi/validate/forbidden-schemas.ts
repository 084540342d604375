import { isRecord, type JsonObject } from '../../base/record'
import { type ReferenceContext, referenceContext } from '../references/context'
import type { ValidationIssue } from './issue'

interface SchemaIssue extends ValidationIssue {
  /** Allowed since OpenAPI 3.1. */
  isOlder?: true
}

const known = new WeakMap<object, readonly SchemaIssue[]>()

/** What OpenAPI forbids in the schemas of a part, though each member is sound by itself; paths begin in the part. */
export function forbiddenInSchemas(part: object, context: ReferenceContext): readonly SchemaIssue[] {
  const issues = known.get(part) ?? [...issuesIn(part, context, [])]
  known.set(part, issues)
  return issues
}

function* issuesIn(value: unknown, context: ReferenceContext, path: string[]): Generator<SchemaIssue> {
  if (context === 'literal' || typeof value !== 'object' || value === null) return
  if (context === 'schema' && isRecord(value) && value.type === 'array' && value.items === undefined)
    yield { path: [...path, 'type'], message: 'An array needs "items" before OpenAPI 3.1', isOlder: true }
  if (context === 'schema' && isRecord(value) && value.default !== undefined && !fits(value)) {
    yield {
      path: [...path, 'default'],
      message: `The default is ${withArticle(typeOf(value.default))}, but the type is ${[value.type].flat().join(' or ')}`,
    }
  }
  for (const [key, member] of Object.entries(value)) {
    if (typeof member === 'object' && member !== null)
      yield* issuesIn(member, referenceContext(context, key, member), [...path, key])
  }
}

function fits({ type, nullable, default: value }: JsonObject): boolean {
  const types = [type].flat().filter((each) => typeof each === 'string')
  if (types.length === 0 || (value === null && nullable === true)) return true
  const own = typeOf(value)
  return types.includes(own) || (own === 'integer' && types.includes('number'))
}

function typeOf(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  return Number.isInteger(value) ? 'integer' : typeof value
}

const withArticle = (type: string): string =>
  type === 'null' ? type : `${/^[aio]/.test(type) ? 'an' : 'a'} ${type}`
