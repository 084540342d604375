import { memo, type ReactNode } from 'react'
import { ChunkErrorBoundary } from '../ui-kit/chunk-error-boundary'
import { EditorPlaceholder } from '../ui-kit/placeholders'
import type { CodeEditorProps } from './code-editor-props'
import { CodeEditor } from './lazy-views'

interface LazyCodeEditorProps extends CodeEditorProps {
  /** Shown while the editor's code loads. */
  loading?: ReactNode
}

/** The code editor for all screens: its code loads with the first one shown. */
export const LazyCodeEditor = memo(function LazyCodeEditor({ loading, ...props }: LazyCodeEditorProps) {
  const placeholder = (
    <div style={{ height: props.height ?? '100%', minHeight: 0 }}>
      <EditorPlaceholder />
    </div>
  )
  return (
    <ChunkErrorBoundary scope="code-editor" loading={loading ?? placeholder}>
      <CodeEditor {...props} />
    </ChunkErrorBoundary>
  )
})
