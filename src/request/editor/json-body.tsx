/*
 * Edits a body as JSON text, with its schema and server taken from the debug schema context, and
 * reports each change together with application/json, so the owner never receives the text without
 * its content type.
 */
import { LazyCodeEditor } from '../../editor'
import { useDebugSchemas } from '../editor-schemas/debug-schema-context'
import { useServerVariables } from '../use-server-variables'

export interface JsonBodyProps {
  value: string
  readOnly: boolean
  onChange: (text: string, contentType: string) => void
}

/** The body of a protocol that speaks JSON only. */
export function JsonBody({ value, readOnly, onChange }: JsonBodyProps) {
  const { request, serverId } = useDebugSchemas()
  const variables = useServerVariables(serverId)
  return (
    <LazyCodeEditor
      mode="json"
      schema={request}
      variables={variables}
      value={value}
      readOnly={readOnly}
      onChange={(text) => onChange(text, 'application/json')}
    />
  )
}
