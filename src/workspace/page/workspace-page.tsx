/*
 * Decides what the workspace shows from the state of the document store: an opening screen until
 * the active document is loaded, then the layout with one view in it. That view also waits for the
 * document's records, and a notice may take its place while the line is down. The view is keyed by
 * document and revision, so either change mounts it anew while the layout around it stays. The
 * dialogs lie outside this choice and are mounted in both cases.
 */
import { useEffect } from 'react'
import { useNavigate } from 'react-router'
import { conversationsOf, useConversationStore } from '../../chat/history/conversation-store'
import { CodeScanDialog } from '../../codescan/code-scan-dialog'
import { useCodeScanRequest } from '../../codescan/use-code-scan-request'
import '../../documents/active-document/follow-title'
import { ArrivalDialog } from '../../documents/merge/arrival-dialog'
import { FileSyncDialog } from '../../documents/merge/file-sync-dialog'
import { useFilledRecords } from '../../documents/records/use-filled-records'
import { bootstrapWorkspace, useDocumentStore } from '../../documents/use-document-store'
import { useLineDown } from '../../platform/line-state'
import { useCodeScanDialogOpenStore } from '../../platform/panels/code-scan-dialog-store'
import { CiGuideDialog } from '../../scenario/ci/ci-guide-dialog'
import { ReportExportDialog } from '../../scenario/report/report-export-dialog'
import { RunHostDialog } from '../../scenario/run/run-host-dialog'
import { LineDown } from '../../ui-kit/line-down'
import { fetchTools } from '../fetch-tools'
import { MainLayout } from '../layout/main-layout'
import { OpeningScreen } from './opening-screen'
import { WorkspaceView } from './workspace-view'

/** Stands for the document and for the conversation where no document is open. */
const globalChat = 'global-chat'

const readyMark = 'korrindal:workspace-ready'

/** One page for all tools around a document; the address says which tool is in front. */
export function WorkspacePage() {
  // With no active document the same fallback id serves as documentId in all the lookups below. No
  // document is found under it, so the revision is 0.
  const documentId = useDocumentStore((state) => state.activeId) ?? globalChat
  const revision = useDocumentStore(
    (state) => state.documents.find(({ id }) => id === documentId)?.revision ?? 0,
  )
  // Only an explicit false holds the page back. A document without the field counts as loaded, and
  // so does the fallback id once the store is ready.
  const isOpen = useDocumentStore(
    ({ ready, documents }) => ready && documents.find(({ id }) => id === documentId)?.loaded !== false,
  )
  const isFilled = useFilledRecords(documentId)
  const isLineDown = useLineDown()
  const conversationId = useConversationStore((state) => conversationsOf(state, documentId).active)

  const navigate = useNavigate()

  // The void keeps the promise from being returned to React, which would take it for a cleanup
  // function.
  useEffect(() => void bootstrapWorkspace(), [])
  // Waits for the document, so that fetching the tools does not compete with the opening screen.
  useEffect(() => {
    if (isOpen) fetchTools()
  }, [isOpen])

  useCodeScanRequest()
  const codeScan = useCodeScanDialogOpenStore()

  useEffect(() => {
    // The mark itself is the memory that this has happened. It outlives the component, so a second
    // mount measures nothing.
    if (!isOpen || performance.getEntriesByName(readyMark).length > 0) return
    // Put off to the next frame, when the opened workspace has been committed. Should the page
    // close or unmount before that, the cleanup cancels the frame and no mark is set.
    const frame = requestAnimationFrame(() => {
      performance.mark(readyMark)
      console.debug('[korrindal-startup] workspace-ready', Math.round(performance.now()))
    })
    return () => cancelAnimationFrame(frame)
  }, [isOpen])

  return (
    <>
      {isOpen ? (
        // The frame stays when the document changes: the list keeps its place and the terminal its work.
        <MainLayout onDataModel={() => void navigate('/models')}>
          {(collapseButton) =>
            isFilled ? (
              <WorkspaceView
                key={`${documentId}:${revision}`}
                documentId={documentId}
                conversationId={conversationId}
                collapseButton={collapseButton}
              />
            ) : (
              isLineDown && <LineDown />
            )
          }
        </MainLayout>
      ) : (
        <OpeningScreen />
      )}
      <RunHostDialog />
      <FileSyncDialog />
      <ArrivalDialog />
      <CodeScanDialog open={codeScan.open} onClose={() => codeScan.setOpen(false)} />
      <ReportExportDialog />
      <CiGuideDialog />
    </>
  )
}
