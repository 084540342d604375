import { memo, useMemo } from 'react'
import { maxAnalysedLength } from '../engine/editor-mode'
import { SchemaEditor, type SchemaEditorProps } from '../schema-editor/schema-editor'
import { metaSchemaOf } from './meta-schemas'

/** The source of a whole OpenAPI document, with the help of the schema of its version. */
export const OpenApiSchemaEditor = memo(function OpenApiSchemaEditor(
  props: Omit<SchemaEditorProps, 'schema' | 'diagnosticsMode' | 'language'>,
) {
  const beginning = props.value.slice(0, maxAnalysedLength)
  const schema = useMemo(() => metaSchemaOf(beginning), [beginning])
  const language = /^\s*\{/.test(beginning) ? 'json' : 'yaml'
  return <SchemaEditor {...props} language={language} schema={schema} diagnosticsMode="syntax" />
})

export default OpenApiSchemaEditor
