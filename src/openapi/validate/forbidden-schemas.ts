/*
 * Finds schema mistakes that show when members are compared: arrays without items, and default,
 * const or enum values that the declared type excludes. A recursive walk carries the reference
 * context down, so that these rules apply where a schema stands and literal data is passed over.
 * It follows no $ref. Results are remembered by part object, and their paths are relative to that
 * part.
 */
import { isRecord, type JsonObject, listOf } from '../../base/record'
import { type ReferenceContext, referenceContext } from '../references/context'
import type { ValidationIssue } from './issue'

interface SchemaIssue extends ValidationIssue {
  /** Allowed since OpenAPI 3.1. */
  isOlder?: true
}

/**
 * Keyed by identity: a part changed in place would keep its old issues, so an edit has to produce
 * a new object.
 */
const known = new WeakMap<object, readonly SchemaIssue[]>()

/** What OpenAPI forbids in the schemas of a part, though each member is sound by itself; paths begin in the part. */
export function forbiddenInSchemas(part: object, context: ReferenceContext): readonly SchemaIssue[] {
  // The version is no input here. Issues that depend on it carry isOlder, and the caller decides,
  // which keeps the remembered list valid for any version.
  const issues = known.get(part) ?? [...issuesIn(part, context, [])]
  known.set(part, issues)
  return issues
}

function* issuesIn(value: unknown, context: ReferenceContext, path: string[]): Generator<SchemaIssue> {
  if (context === 'literal' || typeof value !== 'object' || value === null) return
  if (context === 'schema' && isRecord(value) && value.type === 'array' && value.items === undefined)
    yield { path: [...path, 'type'], message: 'An array needs "items" before OpenAPI 3.1', isOlder: true }
  if (context === 'schema' && isRecord(value)) yield* valuesOfOtherType(value, path)
  for (const [key, member] of Object.entries(value)) {
    if (typeof member === 'object' && member !== null)
      yield* issuesIn(member, referenceContext(context, key, member), [...path, key])
  }
}

/** Nothing that the schema allows could be one of them. */
function* valuesOfOtherType(schema: JsonObject, path: string[]): Generator<SchemaIssue> {
  const types = [schema.type].flat().filter((each) => typeof each === 'string')
  // Without a declared type there is nothing to contradict.
  if (types.length === 0) return
  const isOther = (value: unknown) => {
    if (value === undefined || (value === null && schema.nullable === true)) return false
    const own = typeOf(value)
    // An integer also satisfies number, but not the reverse: 1 fits type number, while 1.5 under
    // type integer is reported.
    return !types.includes(own) && !(own === 'integer' && types.includes('number'))
  }
  const declared = types.join(' or ')
  const { default: usual, const: only } = schema
  if (isOther(usual)) {
    const message = `The default is ${withArticle(typeOf(usual))}, but the type is ${declared}`
    yield { path: [...path, 'default'], message }
  }
  const allowed = listOf(schema.enum).map((value, at) => [value, 'enum', `${at}`] as const)
  // Each entry is a value followed by its keys. For enum: [1, free] under type integer, "free"
  // yields the path enum, 1. A missing const is undefined, which isOther lets pass.
  for (const [value, ...keys] of [[only, 'const'] as const, ...allowed]) {
    if (!isOther(value)) continue
    const message = `This value is ${withArticle(typeOf(value))}, but the type is ${declared}`
    yield { path: [...path, ...keys], message }
  }
}

function typeOf(value: unknown): string {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  // Number.isInteger goes by value, so 2.0 counts as an integer too.
  return Number.isInteger(value) ? 'integer' : typeof value
}

/**
 * The letters a, i and o cover array, integer and object; null stands without an article.
 */
const withArticle = (type: string): string =>
  type === 'null' ? type : `${/^[aio]/.test(type) ? 'an' : 'a'} ${type}`
