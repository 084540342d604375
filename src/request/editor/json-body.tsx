import { LazyCodeEditor } from '../../editor'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'

export interface JsonBodyProps {
  value: string
  readOnly: boolean
  onChange: (text: string, contentType: string) => void
}

/** The body of a protocol that speaks JSON only. */
export function JsonBody({ value, readOnly, onChange }: JsonBodyProps) {
  const { request } = useDebugSchemas()
  return (
    <LazyCodeEditor
      mode="json"
      schema={request}
      value={value}
      readOnly={readOnly}
      onChange={(text) => onChange(text, 'application/json')}
    />
  )
}
