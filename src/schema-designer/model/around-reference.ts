import { fromMembers, membersOf } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { Dialect } from './dialect'

/** What tells of a field and leaves what it refers to as it is. */
const remark =
  /^(?:title|description|default|example|readOnly|writeOnly|deprecated|nullable|externalDocs|x-.*)$/

/** A schema that only tells more of the one that it refers to, as it reads since 3.1: with all beside the reference. */
export function asReference(schema: JsonObject, dialect: Dialect): JsonObject {
  const [target, ...more] = Array.isArray(schema.allOf) ? schema.allOf : []
  const isAround =
    dialect !== 'json-schema' &&
    more.length === 0 &&
    isRecord(target) &&
    typeof target.$ref === 'string' &&
    Object.keys(target).length === 1 &&
    Object.keys(schema).every((name) => name === 'allOf' || remark.test(name))
  return isAround ? renamed(schema, 'allOf', '$ref', target.$ref) : schema
}

/** Before 3.1 nothing counts that stands beside a reference: there it stands around one. */
export function aroundReference(schema: JsonObject, dialect: Dialect): JsonObject {
  if (dialect === 'json-schema' || typeof schema.$ref !== 'string') return schema
  if (!Object.keys(schema).some((name) => remark.test(name))) return schema
  const kept = [...membersOf(schema)].filter(([name]) => name === '$ref' || remark.test(name))
  return renamed(fromMembers(kept), '$ref', 'allOf', [{ $ref: schema.$ref }])
}

const renamed = (schema: JsonObject, old: string, name: string, value: unknown): JsonObject =>
  fromMembers([...membersOf(schema)].map(([key, member]) => (key === old ? [name, value] : [key, member])))
