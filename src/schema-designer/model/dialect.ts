import type { JsonObject } from '../../base/record'
import { detectVersion } from '../../openapi/version'
import type { Patch } from './paths'

/** Before 3.1, OpenAPI had schemas of its own in place of JSON Schema. */
export type Dialect = 'json-schema' | 'openapi-3.0' | 'swagger'

/** How the schemas of a document are written. */
export function dialectOf(document: unknown): Dialect {
  const version = detectVersion(document)
  return version === '2.0' ? 'swagger' : version === '3.0' ? 'openapi-3.0' : 'json-schema'
}

export const mayBeNull = ({ type, nullable }: JsonObject): boolean =>
  nullable === true || (Array.isArray(type) && type.includes('null'))

/** The patch that lets a value also be null, or no longer; a list of allowed values has to say so as well. */
export function nullPatch(schema: JsonObject, allowed: boolean, dialect: Dialect): Patch {
  const { type, enum: values } = schema
  const others = Array.isArray(values) ? values.filter((value) => value !== null) : undefined
  const patch: Patch = others ? { enum: allowed ? [...others, null] : others } : {}
  if (dialect !== 'json-schema') return { ...patch, nullable: allowed || undefined }
  const types = [type].flat().filter((name) => name !== 'null')
  return {
    ...patch,
    nullable: undefined,
    type: allowed ? [...types, 'null'] : types.length === 1 ? types[0] : types,
  }
}
