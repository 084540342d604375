import type { JsonObject } from '../../base/record'

// What curl commands and collections have in common. Texts may hold {{name}} references to variables.

export interface SourceField {
  name: string
  value: string
  description?: string
  /** Kept by its owner but not sent. */
  disabled?: boolean
}

export interface SourceFormField extends SourceField {
  /** Sends a file: its value is only a path on somebody's disk. */
  isFile?: boolean
  /** Of its part, where it is said. */
  mediaType?: string
  fileName?: string
}

export type SourceBody =
  | { kind: 'text'; mediaType?: string; text: string }
  | { kind: 'form'; mediaType: string; fields: SourceFormField[] }
  /** `path`: on the disk of whoever has written the request. */
  | { kind: 'file'; mediaType?: string; path?: string }
  /** `text`: as it is sent, with variables where a value belongs. */
  | { kind: 'graphql'; query: string; variables?: unknown; operationName?: string; text: string }

export interface SourceResponse {
  name: string
  status?: number
  headers: SourceField[]
  text: string
}

/** How requests prove who they are, without what proves it. */
export interface SourceAuth {
  /** A name for the scheme in the document. */
  name: string
  scheme: JsonObject
  scopes?: string[]
  /** What is sent as proof, as the source has it. */
  signIn?: SourceSignIn
}

export interface SourceSignIn {
  /** As collections call it: "apikey", "awsv4". */
  type: string
  fields: JsonObject
}

export interface SourceScripts {
  before: string
  after: string
}

export interface SourceVariable {
  name: string
  value: string
  secret: boolean
}

/** How a request is sent, where its owner has said so. */
export interface SourceSettings {
  followRedirects?: boolean
  maxRedirects?: number
  strictSSL?: boolean
  disableCookies?: boolean
}

export interface SourceRequest {
  /** As people know it. */
  name?: string
  description?: string
  /** The tag of the folder that it lies in. */
  folder?: string
  /** Its place among what lies beside it, where people have put it there. */
  order?: number
  method: string
  url: string
  pathValues?: SourceField[]
  /** `url` has none. */
  query: SourceField[]
  /** The same as it is sent; undefined for an address without "?". */
  querystring?: string
  headers: SourceField[]
  body?: SourceBody
  /** Null for a request that does without on purpose; absent when the source doesn't say. */
  auth?: SourceAuth | null
  scripts?: SourceScripts
  settings?: SourceSettings
  responses: SourceResponse[]
}

export interface SourceApi {
  title: string
  description?: string
  version?: string
  tags: JsonObject[]
  requests: SourceRequest[]
  /** Of every request that doesn't say otherwise. */
  auth?: SourceAuth | null
  /** All that the source defines for its requests. */
  variables: SourceVariable[]
}
