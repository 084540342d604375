import { isRecord, type JsonObject } from '../base/record'

/**
 * A parsed document of any version, as far as our code reads it.
 * People type these texts by hand: a member may hold anything until the document has passed validation,
 * so code that reads documents in progress checks what it finds (`isRecord`, `Array.isArray`).
 */
export interface OpenApiDocument extends JsonObject {
  openapi?: string
  /** Version 2.0 only. */
  swagger?: string
  info?: Info
  servers?: Server[]
  paths?: Record<string, PathItem>
  webhooks?: Record<string, PathItem>
  components?: Components
  tags?: Tag[]
  security?: SecurityRequirement[]
}

export interface Info extends JsonObject {
  title?: string
  version?: string
  summary?: string
  description?: string
}

export interface Server extends JsonObject {
  url?: string
  name?: string
  description?: string
  variables?: Record<string, ServerVariable>
}

export interface ServerVariable extends JsonObject {
  default?: string
  enum?: string[]
  description?: string
}

export interface Tag extends JsonObject {
  name?: string
  summary?: string
  description?: string
  /** The tag that this one is nested under (3.2). */
  parent?: string
}

/** Read and write its operations with the functions of `path-item.ts`, never by key. */
export interface PathItem extends JsonObject {
  $ref?: string
  summary?: string
  description?: string
  servers?: Server[]
  parameters?: Parameter[]
  /** Operations of methods without a key of their own (3.2). */
  additionalOperations?: Record<string, Operation>
}

export interface Operation extends JsonObject {
  operationId?: string
  summary?: string
  description?: string
  tags?: string[]
  deprecated?: boolean
  parameters?: Parameter[]
  requestBody?: RequestBody
  responses?: Record<string, Response>
  callbacks?: Record<string, Record<string, PathItem>>
  security?: SecurityRequirement[]
  servers?: Server[]
}

/** Every object below may be a reference instead: then it holds `$ref`. */
export interface Parameter extends JsonObject {
  $ref?: string
  name?: string
  in?: string
  description?: string
  required?: boolean
  deprecated?: boolean
  schema?: Schema
  content?: Record<string, MediaType>
  example?: unknown
  examples?: Record<string, Example>
  style?: string
  explode?: boolean
}

export interface RequestBody extends JsonObject {
  $ref?: string
  description?: string
  required?: boolean
  content?: Record<string, MediaType>
}

export interface Response extends JsonObject {
  $ref?: string
  summary?: string
  description?: string
  headers?: Record<string, JsonObject>
  content?: Record<string, MediaType>
  links?: Record<string, JsonObject>
}

export interface MediaType extends JsonObject {
  $ref?: string
  schema?: Schema
  itemSchema?: Schema
  example?: unknown
  examples?: Record<string, Example>
  encoding?: Record<string, JsonObject>
}

export interface Example extends JsonObject {
  $ref?: string
  summary?: string
  value?: unknown
}

/** A JSON Schema; since 3.1 also `true` and `false`. */
export type Schema = JsonObject | boolean

/** Scheme name to scopes. */
export type SecurityRequirement = Record<string, string[]>

export interface Components extends JsonObject {
  schemas?: Record<string, Schema>
  responses?: Record<string, Response>
  parameters?: Record<string, Parameter>
  examples?: Record<string, Example>
  requestBodies?: Record<string, RequestBody>
  headers?: Record<string, JsonObject>
  securitySchemes?: Record<string, JsonObject>
  links?: Record<string, JsonObject>
  callbacks?: Record<string, JsonObject>
  pathItems?: Record<string, PathItem>
  mediaTypes?: Record<string, MediaType>
}

/** The member `key`, unless it is merely inherited: a path may be called "constructor". */
export const ownMember = (value: unknown, key: string): unknown =>
  isRecord(value) && Object.hasOwn(value, key) ? value[key] : undefined

/** Sets a member whatever its name: plain assignment to "__proto__" changes the object's kind instead. */
export function setMember(target: JsonObject, key: string, value: unknown): void {
  if (key === '__proto__') {
    Object.defineProperty(target, key, { value, configurable: true, enumerable: true, writable: true })
  } else {
    target[key] = value
  }
}
