/*
 * Shows one open request in the view that belongs to its protocol. The target leads to a session,
 * and everything drawn here works on that session; without one, a placeholder tells a broken text,
 * a document not yet read and a missing operation apart. Changes to the document leave through
 * onSave, either from the update dialog or straight from here for an agent card, while a quick
 * request is handed to its owner to become an operation.
 */
import { lazy, Suspense, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { isRecord } from '../../base/record'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { BrokenText } from '../../documents/active-document/broken-text'
import { RefusedTexts } from '../../documents/records/refused-texts'
import type { Operation } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { findOperation } from '../../openapi/reading/operations'
import { useProtocolDocsEditor } from '../../reference/docs-tool/use-protocol-docs-editor'
import { documentOperation } from '../../request/model/operation-request'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { ChunkErrorBoundary } from '../../ui-kit/chunk-error-boundary'
import { EmptyState } from '../../ui-kit/empty-state'
import { FlaskConical } from '../../ui-kit/icons'
import { isDraftDirty } from '../session/session-registry'
import type { SessionTarget } from '../session/session-target'
import { useDebugSession } from '../session/use-debug-session'
import { SessionSchemas } from '../session-schemas'
import { writtenOperation } from '../update-spec/written-operation'
import { BeginWithAddress } from './begin-with-address'
import { protocolViews } from './protocol-views'
import { useIsUnsaved } from './unsaved'

/**
 * Loaded when the dialog is first opened; until then the Suspense around it shows nothing.
 */
const UpdateSpecDialog = lazy(() => import('../update-spec/update-spec-dialog'))

export interface DebugOperationViewProps {
  target: SessionTarget
  /** The user has changed the request: its tab stays from now on. */
  onEdit: () => void
  /**
   * Writes the operation into the document, at another place if `to` says so, and saves the document. False when it was
   * not saved; fails with a message for the user.
   */
  onSave: (operation: Operation, to?: EndpointLocation) => Promise<boolean>
  /** The quick request is to become an operation of the document. */
  onPromoteScratch: (scratchId: string) => void
}

/** One open request. */
export function DebugOperationView({ target, onEdit, onSave, onPromoteScratch }: DebugOperationViewProps) {
  const { t } = useTranslation()
  const session = useDebugSession(target)
  const isUnsaved = useIsUnsaved(target)
  // Runs for the first render, too, so a request that is opened with unsaved changes reports them
  // at once. Further edits report nothing until it has been saved and is changed again.
  useEffect(() => {
    if (isUnsaved) onEdit()
  }, [isUnsaved])
  // True only for an operation of the active document that has been read and lacks it. While the
  // document is loading, or another one is active, nothing counts as gone; nor does a quick
  // request, which has no path.
  const isGone = useActiveSpec(
    ({ documentId, whole }) =>
      'path' in target && documentId === target.documentId && whole !== null && !findOperation(whole, target),
  )
  const [isUpdating, setIsUpdating] = useState(false)
  const documentation = useProtocolDocsEditor()
  // The hooks all stand above this line, because a session may come or go between two renders and
  // React needs the same hooks each time.
  if (!session) return <NoOperation />

  const View = protocolViews[session.protocol]
  const place = 'path' in target ? target : undefined
  const saveAgentCard = async (place: EndpointLocation, agentCard: unknown) => {
    const { doc, op } = writtenOperation(place, session.parsed)
    // Other settings under `x-a2a` are kept beside the new card; a value that is no record is
    // replaced by one with the card alone.
    const config = isRecord(op['x-a2a']) ? op['x-a2a'] : {}
    try {
      const isSaved = await onSave(
        documentOperation(doc, place, { ...op, 'x-a2a': { ...config, agentCard } }),
      )
      // A request without edits follows its document by itself.
      if (isSaved && isDraftDirty(session.key)) {
        // An edited draft does not take the saved card from the document, so it is set here, and
        // only the card: the user's other changes stay.
        session.store.getState().setProtocolConfig((edited) => ({ ...edited, agentCard }))
      }
    } catch (error) {
      showErrorToast(t('debug.saveFailed'), errorText(error), 'debug-save')
    }
  }
  // Undefined for a quick request, so the dialog can't be shown for one, whatever `isUpdating`
  // says.
  const dialogProps = place && { session, source: place, onSave, onClose: () => setIsUpdating(false) }
  return (
    <SessionSchemas session={session}>
      {/* Once the text is corrected, the session follows, and with it what is shown. */}
      <ChunkErrorBoundary scope="debug-request" shows={session.parsed}>
        <RefusedTexts documentId={target.documentId} of={session.key}>
          <View
            session={session}
            shell={{
              target,
              isGone,
              onAddToSpec: () =>
                'scratchId' in target ? onPromoteScratch(target.scratchId) : setIsUpdating(true),
              onSaveAgentCard: place && ((card) => void saveAgentCard(place, card)),
              onEditDocumentation:
                place && session.protocol !== 'http' ? () => documentation.edit(place) : undefined,
            }}
          />
        </RefusedTexts>
        <BeginWithAddress session={session} target={target} />
      </ChunkErrorBoundary>
      <Suspense>{dialogProps && isUpdating && <UpdateSpecDialog {...dialogProps} />}</Suspense>
      {documentation.editor}
    </SessionSchemas>
  )
}

function NoOperation() {
  const { t } = useTranslation()
  const isBroken = useActiveSpec((spec) => spec.isBroken)
  const isRead = useActiveSpec((spec) => spec.whole !== null)
  if (isBroken) return <BrokenText />
  // Draws nothing while the document is still being read; the notice below would claim too early
  // that there is no such operation.
  if (!isRead) return null
  return (
    <EmptyState
      icon={<FlaskConical />}
      title={t('debug.discovery.noEndpointTitle')}
      description={t('debug.discovery.noEndpointDesc')}
    />
  )
}
