import { errorText } from '../../base/error-text'
import { memberNames } from '../../base/members'
import { isRecord, type JsonObject } from '../../base/record'
import type { SchemaPath } from './paths'

export interface SchemaEditorError {
  scope: 'commit' | 'flatten' | 'resolveRef' | 'reorder' | 'render'
  message: string
  cause?: unknown
  path?: SchemaPath
}

export type ReportError = (error: SchemaEditorError) => void

/** Tells the owner of an editor. What goes wrong in telling it is its own affair. */
export function report(onError: ReportError | undefined, error: SchemaEditorError): void {
  try {
    onError?.(error)
  } catch {
    // An editor must outlive its owner's faults.
  }
}

/** The action's result; a failure is reported and gives the fallback. */
export function runGuarded<Result>(
  scope: SchemaEditorError['scope'],
  action: () => Result,
  fallback: Result,
  onError?: ReportError,
  path?: SchemaPath,
): Result {
  try {
    return action()
  } catch (cause) {
    report(onError, { scope, message: errorText(cause), cause, path })
    return fallback
  }
}

export interface CheckedSchema {
  schema: JsonObject
  /** The owner changed the object that it had handed over before. */
  mutated: boolean
  signature?: string
}

export function checkSchemaProp(
  received: unknown,
  last: Pick<CheckedSchema, 'signature'> & { schema?: JsonObject },
  onError?: ReportError,
): CheckedSchema {
  if (!isRecord(received)) {
    report(onError, { scope: 'commit', message: 'schema prop must be a plain object' })
    return { schema: last.schema ?? {}, mutated: false, signature: last.signature }
  }
  const signature = schemaSignature(received)
  return {
    schema: received,
    mutated: received === last.schema && signature !== last.signature,
    signature,
  }
}

/** Enough to see that an object is no longer what it was, without walking through it. */
export function schemaSignature(schema: JsonObject): string {
  const names = memberNames(schema)
  const properties = isRecord(schema.properties) ? memberNames(schema.properties) : []
  const required = Array.isArray(schema.required) ? schema.required.length : 0
  return [names.length, names.join(','), properties.join(','), required].join('|')
}
