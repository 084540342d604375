import { isRecord, type JsonObject } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { withoutPrompts } from '../../openapi/import/curl/as-typed'

export type ImportFormat = 'curl' | 'openapi' | 'postman' | 'unknown'

export interface DetectedImport {
  format: ImportFormat
  /** An OpenAPI document that was JSON. */
  document?: JsonObject
  /** Of a Postman collection; may be empty. */
  collectionName?: string
}

/** The largest file or download, in bytes, whose text the page reads. */
export const MAX_IMPORT_BYTES = 5 * 1024 * 1024

/** In the first column, where only a document has it. */
export const openApiKey = /^(["']?)(?:openapi|swagger)\1:/m

const collectionSchema = /schema\.(?:get)?postman\.com\/json\/collection\/v2/i

/** Tells from the text what it is; the file's name says nothing. */
export function detectImportFormat(_fileName: string, text: string): DetectedImport {
  const trimmed = text.trim()
  // Descriptions of APIs like to show curl commands.
  if (openApiKey.test(trimmed)) return { format: 'openapi' }
  if (/^\s*(?:sudo\s+)?curl(?!\w)/m.test(withoutPrompts(trimmed))) return { format: 'curl' }
  const value = /^[[{]/.test(trimmed) ? tryJson(trimmed) : undefined
  if (isRecord(value)) {
    if (typeof value.openapi === 'string' || typeof value.swagger === 'string') {
      return { format: 'openapi', document: value }
    }
    const { info } = value
    if (isRecord(info) && isCollection(info, value)) {
      return { format: 'postman', collectionName: typeof info.name === 'string' ? info.name.trim() : '' }
    }
  }
  return {
    format: value === undefined && /^\s*(?:openapi|swagger)\s*:/m.test(trimmed) ? 'openapi' : 'unknown',
  }
}

export const importFormatOf = (fileName: string, text: string): ImportFormat =>
  detectImportFormat(fileName, text).format

const isCollection = (info: JsonObject, { item }: JsonObject): boolean =>
  (typeof info.schema === 'string' && collectionSchema.test(info.schema)) ||
  typeof info._postman_id === 'string' ||
  (typeof info.name === 'string' && Array.isArray(item))

/** Where an OpenAPI file lies, when it can be edited in place; null in a browser tab and for everything else. */
export function openablePathOf(
  file: File,
  text: string,
  format = importFormatOf(file.name, text),
): string | null {
  if (!/\.(?:ya?ml|json)$/i.test(file.name) || format !== 'openapi') return null
  try {
    return window.workspaceApi?.getPathForFile(file) || null
  } catch {
    return null
  }
}
