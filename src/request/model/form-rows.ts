import { newId } from '../../base/id'
import type { JsonObject } from '../../base/record'

/** A field of a form body. The body's text is the JSON text of a list of these. */
export interface FormFieldRow {
  id: string
  key: string
  value: string
  enabled: boolean
  /** Sends `files` instead of `value`. */
  file?: boolean
  fileName?: string
  /** The path is empty in a browser. */
  files?: { name: string; path: string }[]
}

export const isFormType = (mediaType: string): boolean =>
  mediaType === 'multipart/form-data' || mediaType === 'application/x-www-form-urlencoded'

export const formRowsOf = (fields: JsonObject): FormFieldRow[] =>
  Object.entries(fields).map(([key, value]) => ({
    id: newId(),
    key,
    value: typeof value === 'string' ? value : JSON.stringify(value),
    enabled: true,
  }))
