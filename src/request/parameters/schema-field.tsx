import { useState } from 'react'
import { isRecord } from '../../base/record'
import { LazyCodeEditor } from '../../editor'
import type { Schema } from '../../openapi/document'

export interface SchemaFieldProps {
  schema: Schema
  /** The document that references point into. */
  fullSchema?: unknown
  disabled: boolean
  onChange: (schema: Schema) => void
}

/** The schema as JSON text. The schema designer will stand here: it takes the same props. */
export function SchemaField({ schema, disabled, onChange }: SchemaFieldProps) {
  const [text, setText] = useState(() => JSON.stringify(schema, null, 2))
  function edit(typed: string) {
    setText(typed)
    try {
      const value: unknown = JSON.parse(typed)
      if (isRecord(value) || typeof value === 'boolean') onChange(value)
    } catch {
      // Half typed.
    }
  }
  return <LazyCodeEditor mode="json" height={200} framed value={text} onChange={edit} readOnly={disabled} />
}
