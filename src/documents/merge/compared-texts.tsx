import type { ComponentProps } from 'react'
import { DiffCodeEditor } from '../../editor/lazy-views'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { DiffPlaceholder } from '../../ui-kit/placeholders'
import './compared-texts.css'

const options: ComponentProps<typeof DiffCodeEditor>['options'] = {
  readOnly: true,
  originalEditable: false,
  minimap: { enabled: false },
  renderSideBySide: true,
  automaticLayout: true,
  fontSize: 13,
}

/** Nobody can choose between two texts that look the same. */
const revealFirstDiff: ComponentProps<typeof DiffCodeEditor>['onMount'] = (instance) => {
  instance.revealFirstDiff()
}

/** Two states of a document's text, side by side in a dialog. */
export function ComparedTexts(texts: { original: string; modified: string }) {
  return (
    <div className="kr-compared-texts">
      <ChunkErrorBoundary scope="file-sync-diff" loading={<DiffPlaceholder />}>
        <DiffCodeEditor
          {...texts}
          height="100%"
          language="yaml"
          options={options}
          onMount={revealFirstDiff}
        />
      </ChunkErrorBoundary>
    </div>
  )
}
