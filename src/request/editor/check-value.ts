import type { Schema } from '../../openapi/document'
import { timedWorker } from '../../platform/timed-worker'
import type { SchemaFailure } from '../model/parameter-issues'

export interface SchemaCheckJob {
  schema: Schema
  value: unknown
}

const run = timedWorker<SchemaCheckJob, SchemaFailure[]>(
  () =>
    new Worker(new URL('./schema-check.worker.ts', import.meta.url), {
      type: 'module',
      name: 'schema-check',
    }),
  2000,
)

/** While one value is typed, the others need no check. */
const known = new WeakMap<object, Map<string, Promise<SchemaFailure[]>>>()
const mostKnown = 200

/** What a schema has against a value. A pattern of the document may never end: the page goes on. */
export function checkValue(schema: Schema, value: unknown): Promise<SchemaFailure[]> {
  if (typeof schema === 'boolean') return run({ schema, value })
  const text = JSON.stringify(value)
  const checked = known.get(schema) ?? new Map<string, Promise<SchemaFailure[]>>()
  if (checked.size >= mostKnown) checked.clear()
  known.set(schema, checked)
  const failures = checked.get(text) ?? run({ schema, value })
  checked.set(text, failures)
  return failures
}
