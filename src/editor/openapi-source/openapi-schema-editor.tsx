import { memo, useMemo } from 'react'
import { partOf } from '../../base/text-change'
import { maxAnalysedLength } from '../engine/editor-mode'
import { SchemaEditor, type SchemaEditorProps } from '../schema-editor/schema-editor'
import { metaSchemaOf } from './meta-schemas'

/** The source of a whole OpenAPI document, with the help of the schema of its version. */
export const OpenApiSchemaEditor = memo(function OpenApiSchemaEditor(
  props: Omit<SchemaEditorProps, 'schema' | 'language'>,
) {
  // A long text is read once: after an edit, each look into it would copy it as a whole.
  const version = props.value.length > maxAnalysedLength ? 'long' : props.value
  const { schema, language } = useMemo(() => {
    const beginning = partOf(props.value, 0, maxAnalysedLength)
    const isJson = /^\s*\{/.test(beginning)
    return { schema: metaSchemaOf(beginning), language: isJson ? ('json' as const) : ('yaml' as const) }
  }, [version])
  return <SchemaEditor {...props} language={language} schema={schema} />
})
