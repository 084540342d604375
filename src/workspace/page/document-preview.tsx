import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { AiChatHost } from '../../assistant/use-ai-chat-host'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useDocumentStore } from '../../documents/use-document-store'
import { type CodeEditorProps, operationAt } from '../../editor'
import type { EndpointLocation } from '../../openapi/move-operation'
import { operationKeyPath } from '../../openapi/path-item'
import { PreviewPane, type PreviewViewMode } from '../preview/preview-pane'
import { usePreviewSpec } from './use-preview-spec'
import { isSameOperation, type SpecPreview } from './use-spec-preview'

interface DocumentPreviewProps {
  documentId: string
  preview: SpecPreview
  host: AiChatHost
}

/** The operations at which the documents of this session were left. */
const readUpTo = new Map<string, string>()

type SourceEditor = Parameters<NonNullable<CodeEditorProps['onMount']>>[0]

function operationAtCursor(editor: SourceEditor | null): EndpointLocation | undefined {
  const model = editor?.getModel()
  const line = editor?.getPosition()?.lineNumber
  return model && line ? operationAt(model, line) : undefined
}

/** The active document as documentation and as text, or what the assistant wants to show of it. */
export function DocumentPreview({ documentId, preview, host }: DocumentPreviewProps) {
  const { t } = useTranslation()
  const text = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.value ?? '')
  const { document, isBroken, isReading } = useActiveSpec((state) => state)
  const previewSpec = usePreviewSpec(document)
  const [firstOperationId] = useState(() => readUpTo.get(documentId))
  const { documentError, diffView, proposalPreview, revisionText } = preview

  const source = useRef<SourceEditor>(null)
  const [place, setPlace] = useState<string[]>()
  /** What Design showed as the user came from elsewhere in the text: there is nothing to follow on the way back. */
  const bypassed = useRef<EndpointLocation>(undefined)
  /** Design was left at its introduction, which belongs to no operation. */
  const wasAtTop = useRef(false)
  const changeView = (mode: PreviewViewMode) => {
    const { shownOp } = preview
    const written = operationAtCursor(source.current)
    if (mode === 'yaml') wasAtTop.current = preview.isAtTop()
    preview.setViewMode(mode)
    if (mode === 'visual') {
      if (!written) bypassed.current = shownOp
      else if (wasAtTop.current || !isSameOperation(shownOp, written)) preview.openOperation(written)
    } else if (!shownOp || shownOp === bypassed.current) {
      return
    } else if (wasAtTop.current) {
      setPlace(['info'])
    } else if (!isSameOperation(written, shownOp)) {
      const { path, method } = shownOp
      const pathItem = document?.paths?.[path]
      if (pathItem) setPlace(['paths', path, ...operationKeyPath(method, pathItem)])
    }
  }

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
      onViewModeChange={changeView}
      onClosePreview={() => preview.setContextOpen(false)}
      hasSelectedPath={Object.keys(previewSpec?.paths ?? {}).length > 0}
      isLoading={isReading || (document !== null && previewSpec === null)}
      previewSpec={previewSpec}
      firstOperationId={firstOperationId}
      yamlValue={text}
      source={{ editorRef: source, place }}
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
      onSwitchToYaml={() => changeView('yaml')}
      previewRef={preview.previewRef}
    />
  )
}
