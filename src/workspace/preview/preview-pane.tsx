import type { Ref } from 'react'
import { OpenApiSchemaEditor } from '../../editor'
import { type ReferenceOperation, Specleaf, type SpecleafHandle } from '../../reference'
import { Button } from '../../ui-kit/button'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { EditorPlaceholder } from '../../ui-kit/placeholders'

export type PreviewViewMode = 'visual' | 'yaml'

export interface PreviewPaneProps {
  viewMode: PreviewViewMode
  onViewModeChange: (mode: PreviewViewMode) => void
  onClosePreview?: () => void
  /** The document has an operation to show. */
  hasSelectedPath: boolean
  /** What the reference viewer shows. */
  previewSpec: unknown
  yamlValue: string
  onYamlChange: (text: string) => void
  errorMessage?: string | null
  onDismissError?: () => void
  /** The viewer shows another operation. */
  onOperationChange?: (operation: ReferenceOperation) => void
  onSwitchToYaml: () => void
  previewRef?: Ref<SpecleafHandle>
}

/** Holds the place of the preview beside the conversation. */
export function PreviewPane(props: PreviewPaneProps) {
  const { viewMode, onViewModeChange } = props
  return (
    <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <Button onClick={() => onViewModeChange(viewMode === 'yaml' ? 'visual' : 'yaml')}>{viewMode}</Button>
      <ChunkErrorBoundary scope="preview" loading={<EditorPlaceholder />}>
        {viewMode === 'yaml' ? (
          <OpenApiSchemaEditor value={props.yamlValue} onChange={props.onYamlChange} />
        ) : (
          <Specleaf
            ref={props.previewRef}
            input={props.previewSpec}
            showTree={false}
            onActiveOperationChange={props.onOperationChange}
          />
        )}
      </ChunkErrorBoundary>
    </div>
  )
}
