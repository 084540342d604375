/*
 * Draws the active document in PreviewPane, together with what the conversation's stage holds at
 * the time: a diff, a proposal or a scenario. Stage state comes in through `preview` and goes back
 * through stage.setState, so closing something means clearing its field there. Edited text goes
 * straight to the document store, while the drawn spec comes from the parsed document by way of
 * usePreviewSpec.
 */
import { lazy, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { useStore } from 'zustand'
import type { LiveConversation } from '../../assistant/live-conversation'
import { isRunning } from '../../chat/conversation/conversation-state'
import type { LostParts } from '../../chat/model/proposal/lost-parts'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { useBrokenText } from '../../documents/active-document/broken-text'
import { useDocumentStore } from '../../documents/use-document-store'
import { PreviewPane } from '../preview/preview-pane'
import { usePreviewSpec } from './use-preview-spec'
import { useScenarioPayload } from './use-scenario-payload'
import type { SpecPreview } from './use-spec-preview'
import { useViewChange } from './use-view-change'

/**
 * The panel's code is loaded when a scenario is first drawn; until then the nearest Suspense
 * boundary shows its fallback.
 */
const ScenarioPanel = lazy(() => import('../../scenario/panel/scenario-panel'))

interface DocumentPreviewProps {
  conversation: LiveConversation
  preview: SpecPreview
}

const namesOf = ({ whole, parts }: LostParts) => [...whole, ...parts]

/** The operations at which the documents of this session were left. */
const readUpTo = new Map<string, string>()

/** The active document as documentation and as text, or what the assistant wants to show of it. */
export function DocumentPreview({ conversation, preview }: DocumentPreviewProps) {
  const { t } = useTranslation()
  const { documentId, store, stage, sendPrepared, applyPatch, revertDiff } = conversation
  const text = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.value ?? '')
  const { whole: document, isReading } = useActiveSpec((state) => state)
  const broken = useBrokenText()
  // Lags behind `document`: it is null until the first preparation is done, which isLoading below
  // counts as loading. During later edits the former spec stays drawn.
  const previewSpec = usePreviewSpec(document)
  // Read once, on mount. onOperationChange keeps writing to the map while the user scrolls, and
  // this value must not move along with it.
  const [firstOperationId] = useState(() => readUpTo.get(documentId))
  const { documentError, diffView, proposalPreview, revisionText } = preview
  // Only a proposal's buttons need to know; a large document would be drawn anew for nothing.
  const isBusy = useStore(store, (state) => proposalPreview !== null && isRunning(state))

  const scenario = useScenarioPayload(conversation)
  const { showDesign, showText, source } = useViewChange(preview, document)

  // Leaves revisionText on the stage; sendRevision clears it as well.
  const closeProposal = () => stage.setState({ proposalPreview: null })
  // A wish of nothing but spaces is not sent. The summary can still be read after the stage is
  // cleared, because proposalPreview is the value of this render.
  const sendRevision = () => {
    const wish = revisionText.trim()
    if (!proposalPreview || !wish || isBusy) return
    stage.setState({ proposalPreview: null, revisionText: '' })
    sendPrepared(`Revise the proposal "${proposalPreview.summary}": ${wish}`)
  }

  return (
    <PreviewPane
      documentId={documentId}
      viewMode={preview.viewMode}
      onViewModeChange={(mode) => (mode === 'yaml' ? showText() : showDesign())}
      onClosePreview={() => stage.setState({ isOpen: false })}
      hasSelectedPath={Object.keys(previewSpec?.paths ?? {}).length > 0}
      isLoading={isReading || (document !== null && previewSpec === null)}
      previewSpec={previewSpec}
      firstOperationId={firstOperationId}
      yamlValue={text}
      source={source}
      onYamlChange={(edited) => useDocumentStore.getState().update(documentId, edited)}
      errorMessage={documentError ?? (broken ? (broken.reason ?? t('spec.cannotParse')) : null)}
      onDismissError={documentError === null ? undefined : () => stage.setState({ documentError: null })}
      diff={
        diffView && {
          ...diffView,
          gone: namesOf(diffView.lost),
          revertHint: preview.revertHint,
          onRevert: revertDiff,
          // The hint belongs to this diff and goes with it, or it would still stand beside the
          // next one.
          onClose: () => stage.setState({ diffView: null, revertHint: '' }),
        }
      }
      proposal={
        proposalPreview && {
          ...proposalPreview,
          spec: proposalPreview.yaml,
          gone: namesOf(proposalPreview.lost),
          isDeleting: proposalPreview.lost.whole.length > 0,
          revisionText,
          // The draft is kept on the stage and not in this component, so sendRevision can clear it
          // in the same step as the proposal.
          onRevisionTextChange: (revisionText: string) => stage.setState({ revisionText }),
          onSendRevision: sendRevision,
          onApply: applyPatch,
          onClose: closeProposal,
          actionsDisabled: isBusy,
        }
      }
      scenario={
        scenario && (
          <ScenarioPanel payload={scenario} onClose={() => stage.setState({ scenarioPreview: null })} />
        )
      }
      onOperationChange={(operation) => {
        // The map lives outside the component, so the next mount with this document finds the
        // operation as its firstOperationId.
        readUpTo.set(documentId, operation.id)
        preview.reportShownOp(operation)
      }}
      onNewOperation={({ metadata: { path = '', method = '' } = {} }) =>
        stage.openOperation({ path, method })
      }
      onSwitchToYaml={broken?.show ?? showText}
      previewRef={preview.previewRef}
    />
  )
}
