import { isRecord } from '../base/record'

/** Whether a field of a form holds a file, in the words of any version. */
export const isFileSchema = (schema: unknown): boolean =>
  isRecord(schema) &&
  (schema.type === 'file' || schema.format === 'binary' || schema.contentMediaType !== undefined)
