/** One HTTP request, as every target writes it: taken from a document by `normalize`, or built by the caller. */
export interface SnippetRequest {
  method: string
  /** What the path is appended to; it may be relative where the document's server is. */
  baseUrl: string
  /** A template with {name} placeholders, or an absolute URL that replaces the base URL. */
  path: string
  /** A query as somebody has typed it; those of the parameters follow. */
  typedQuery?: string | undefined
  /** Those of the headers too; targets read headers from `headers` only. */
  parameters: SnippetParameter[]
  headers: SnippetParameter[]
  body?: SnippetBody | undefined
  security: SnippetSecurity[]
  /** 30 seconds where absent. 0 is no limit: the answer may never end, so programs print what arrives. */
  timeoutMs?: number | undefined
}

export interface SnippetParameter {
  name: string
  /** "path", "query", "querystring", "header" or "cookie"; others are ignored. */
  in: string
  /** Null or absent: the parameter is left out. */
  value?: unknown
  style?: string | undefined
  explode?: boolean | undefined
  allowReserved?: boolean | undefined
}

export interface SnippetBody {
  mediaType: string
  /** An object holds the fields of a form, a file value stands for the whole body. */
  value?: unknown
  /** How the fields of a form are written, by their names; lists as several fields, objects as JSON where absent. */
  encoding?: Record<string, FieldEncoding> | undefined
}

export interface FieldEncoding extends Pick<SnippetParameter, 'style' | 'explode'> {
  mediaType?: string | undefined
  /** Of the field's part in a multipart form. */
  headers?: Record<string, string> | undefined
}

export interface SnippetSecurity {
  /** Of the scheme, among the document's security schemes. */
  name: string
  type: string
  scheme?: string | undefined
  in?: string | undefined
  /** The header, query or cookie name of an API key. */
  paramName?: string | undefined
  value: string
}

/** Stands for the bytes of a file in a body. */
export interface FileValue {
  __file: true
  name?: string
  contentType?: string
  data?: string
  path?: string
}
