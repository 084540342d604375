import { isRecord } from '../base/record'

/** Whether a field of a form holds a file, in the words of 3.0 or of later versions. */
export const isFileSchema = (schema: unknown): boolean =>
  isRecord(schema) && (schema.format === 'binary' || schema.contentMediaType !== undefined)
