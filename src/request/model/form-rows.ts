import { mediaTypeOf } from '../../base/media-type'
import { isRecord } from '../../base/record'

/** A field of a form body. The body's text is the JSON text of a list of these. */
export interface FormFieldRow {
  id: string
  key: string
  value: string
  enabled: boolean
  /** The media type of its part, where it was copied with one. */
  mediaType?: string
  /** The file name that its part goes out with, where it was copied with one. */
  partName?: string
  /** Sends `files` instead of `value`. */
  file?: boolean
  fileName?: string
  /** The path is empty in a browser. */
  files?: { name: string; path: string }[]
  /** What was typed before somebody made it a file. */
  text?: string
}

/** As a file or as a text; what was chosen or typed for the other waits. */
export const asFileRow = ({ file, files, value, text = '' }: FormFieldRow, isFile: boolean) =>
  isFile === (file === true)
    ? {}
    : { file: isFile, value: isFile ? (files?.[0]?.path ?? '') : text, text: isFile ? value : undefined }

export const isFormType = (mediaType: string): boolean =>
  mediaType === 'multipart/form-data' || mediaType === 'application/x-www-form-urlencoded'

/** Whether a header says of a form's type what it is and more, its charset. A boundary belongs to another text. */
export const isFullFormType = (header: string, mediaType: string): boolean =>
  mediaType === 'application/x-www-form-urlencoded' && mediaTypeOf(header) === mediaType

/** Reads the text of a form body; fails when it holds anything else. */
export function parseFormRows(text: string): FormFieldRow[] {
  if (!text.trim()) return []
  const rows: unknown = JSON.parse(text)
  if (!Array.isArray(rows)) throw new Error('Expected form field rows.')
  const ids = new Set<string>()
  for (const row of rows) {
    if (!isFormRow(row) || ids.has(row.id)) throw new Error('Invalid form field row.')
    if (row.files !== undefined && !(Array.isArray(row.files) && row.files.every(isFile))) {
      throw new Error('Invalid form files.')
    }
    ids.add(row.id)
  }
  return rows
}

const isFormRow = (row: unknown): row is FormFieldRow =>
  isRecord(row) &&
  typeof row.id === 'string' &&
  row.id !== '' &&
  typeof row.key === 'string' &&
  typeof row.value === 'string' &&
  typeof row.enabled === 'boolean'

const isFile = (file: unknown): boolean =>
  isRecord(file) && typeof file.name === 'string' && typeof file.path === 'string'
