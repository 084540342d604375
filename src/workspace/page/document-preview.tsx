import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import type { EndpointLocation } from '../../openapi/move-operation'
import { normalizeForPreview } from '../../reference/model/normalize-for-preview'
import { useActiveSpec } from '../active-document/active-spec'
import { useDocumentStore } from '../documents/use-document-store'
import { PreviewPane } from '../preview/preview-pane'
import { useSpecPreview } from './use-spec-preview'
import { useViewModeStore } from './view-mode-store'

interface DocumentPreviewProps {
  documentId: string
  /** The operation to scroll to; a new object asks anew. */
  wanted: EndpointLocation | undefined
  onShow: (operation: EndpointLocation) => void
  onClose: () => void
}

/** The active document as documentation and as text. */
export function DocumentPreview({ documentId, wanted, onShow, onClose }: DocumentPreviewProps) {
  const { t } = useTranslation()
  const text = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.value ?? '')
  const { document, isBroken, isReading } = useActiveSpec((state) => state)
  const { viewMode, setViewMode } = useViewModeStore()
  const previewSpec = useMemo(() => document && normalizeForPreview(document), [document])
  const previewRef = useSpecPreview(document, wanted)

  return (
    <PreviewPane
      documentId={documentId}
      viewMode={viewMode}
      onViewModeChange={setViewMode}
      onClosePreview={onClose}
      hasSelectedPath={Object.keys(document?.paths ?? {}).length > 0}
      isLoading={isReading}
      previewSpec={previewSpec}
      yamlValue={text}
      onYamlChange={(edited) => useDocumentStore.getState().update(documentId, edited)}
      errorMessage={isBroken ? t('spec.cannotParse') : null}
      onOperationChange={onShow}
      onSwitchToYaml={() => setViewMode('yaml')}
      previewRef={previewRef}
    />
  )
}
