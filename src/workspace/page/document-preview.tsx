import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiChatHost } from '../../assistant/use-ai-chat-host'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { PreviewPane } from '../preview/preview-pane'
import { usePreviewSpec } from './use-preview-spec'
import type { SpecPreview } from './use-spec-preview'
import { useViewChange } from './use-view-change'

interface DocumentPreviewProps {
  documentId: string
  preview: SpecPreview
  host: AiChatHost
}

/** The operations at which the documents of this session were left. */
const readUpTo = new Map<string, string>()

/** The active document as documentation and as text, or what the assistant wants to show of it. */
export function DocumentPreview({ documentId, preview, host }: DocumentPreviewProps) {
  const { t } = useTranslation()
  const text = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.value ?? '')
  const { document, isBroken, isReading } = useActiveSpec((state) => state)
  const previewSpec = usePreviewSpec(document)
  const [firstOperationId] = useState(() => readUpTo.get(documentId))
  const { documentError, diffView, proposalPreview, revisionText } = preview

  const { showDesign, showText, source } = useViewChange(preview, document)

  const closeProposal = () => preview.setProposalPreview(null)
  const sendRevision = () => {
    const wish = revisionText.trim()
    if (!proposalPreview || !wish || host.chatLoading) return
    closeProposal()
    preview.setRevisionText('')
    host.handleChatSend(`Revise the proposal "${proposalPreview.summary}": ${wish}`)
  }

  return (
    <PreviewPane
      documentId={documentId}
      viewMode={preview.viewMode}
      onViewModeChange={(mode) => (mode === 'yaml' ? showText() : showDesign())}
      onClosePreview={() => preview.setContextOpen(false)}
      hasSelectedPath={Object.keys(previewSpec?.paths ?? {}).length > 0}
      isLoading={isReading || (document !== null && previewSpec === null)}
      previewSpec={previewSpec}
      firstOperationId={firstOperationId}
      yamlValue={text}
      source={source}
      onYamlChange={(edited) => useDocumentStore.getState().update(documentId, edited)}
      errorMessage={documentError ?? (isBroken ? t('spec.cannotParse') : null)}
      onDismissError={documentError === null ? undefined : () => preview.setDocumentError(null)}
      diff={
        diffView && {
          ...diffView,
          revertHint: preview.revertHint,
          onRevert: host.handleRevertDiff,
          onClose() {
            preview.setDiffView(null)
            preview.setRevertHint('')
          },
        }
      }
      proposal={
        proposalPreview && {
          ...proposalPreview,
          spec: proposalPreview.yaml,
          revisionText,
          onRevisionTextChange: preview.setRevisionText,
          onSendRevision: sendRevision,
          onApply: host.handleApplyPatch,
          onClose: closeProposal,
          actionsDisabled: host.chatLoading,
        }
      }
      onOperationChange={(operation) => {
        readUpTo.set(documentId, operation.id)
        preview.reportShownOp(operation)
      }}
      onSwitchToYaml={showText}
      previewRef={preview.previewRef}
    />
  )
}
