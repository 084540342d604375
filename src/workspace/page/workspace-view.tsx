/*
 * Renders the workspace of one document and connects its tabs, its request testing and its saving.
 * The URL path decides the mode, and the body and the test drawer receive the same tabs and the
 * same delete handler, so both act on one set of tabs. Deleting a part or saving an operation
 * writes to the document first and changes a tab only once that write has succeeded. A hook at the
 * end carries the current operation between reading and testing.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useLocation, useNavigate } from 'react-router'
import { flushEdits } from '../../base/held-edits'
import { PromoteScratchDialog } from '../../debugger/add-request/promote-scratch-dialog'
import { deleteQuickRequest } from '../../debugger/delete-quick-request'
import type { ExplorerNode } from '../../debugger/explorer/explorer-tree'
import { followOperations } from '../../debugger/follow-operations'
import { TestDrawer } from '../../debugger/lazy-test-drawer'
import { saveOperation } from '../../debugger/save-operation'
import type { TabNode } from '../../debugger/tabs/open-tabs'
import { selectedTab } from '../../debugger/tabs/selected-tab'
import { type TabActions, useWorkspaceTabs } from '../../debugger/tabs/use-workspace-tabs'
import {
  findCurrentNode,
  findOperationNode,
  getActiveSpec,
  useActiveSpec,
} from '../../documents/active-document/active-spec'
import { currentOperation, lookAt } from '../../documents/active-document/current-operation'
import { DocumentBoundary } from '../../documents/active-document/document-boundary'
import { tryToChange } from '../../documents/active-document/edit-document'
import { useUndoKeys } from '../../documents/active-document/use-undo-keys'
import { useDocumentStore } from '../../documents/use-document-store'
import { i18n } from '../../locales/i18n'
import type { Operation } from '../../openapi/document'
import { deletePart } from '../../openapi/edit/delete-part'
import type { EndpointLocation } from '../../openapi/move-operation'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { appToaster } from '../../ui-kit/app-toaster'
import { changeAndFocus } from '../../ui-kit/change-and-focus'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { ToolPlaceholder } from '../../ui-kit/placeholders'
import { WorkspaceBody } from './workspace-body'

interface WorkspaceViewProps {
  documentId: string
  conversationId: string
  collapseButton: ReactNode
}

/** The work on one document. Another document, or the disk's version of this one, gets a new view. */
export function WorkspaceView({ documentId, conversationId, collapseButton }: WorkspaceViewProps) {
  const { pathname, state } = useLocation()
  const navigate = useNavigate()
  // The path without its slash is the mode: "/test" gives "test", while "/" leaves an empty text
  // and so gives "spec".
  const mode = pathname.slice(1) || 'spec'
  // The environment page still counts as testing when it was reached from "/test", so the drawer
  // stays visible there.
  const isTesting = mode === 'test' || (mode === 'environment' && state?.from === '/test')
  const tabs = useWorkspaceTabs(documentId, mode)
  const [promotedId, setPromotedId] = useState<string>()

  useTestedOperation(tabs, mode)

  useShortcut('file.save', (event) => {
    // A dialog was meant first, and may have written the document itself.
    void saveByKey(documentId, event.defaultPrevented)
    return true
  })

  useUndoKeys(documentId)
  // Whatever followOperations returns becomes the effect's cleanup, which React runs before
  // another document is followed and on unmount.
  useEffect(() => followOperations(documentId), [documentId])

  // A scratch id comes first when a node has both an id and a pointer. A node with neither is left
  // alone.
  const remove = ({ metadata, ...node }: ExplorerNode) => {
    const { scratchId, pointer } = metadata ?? {}
    if (scratchId !== undefined) {
      deleteQuickRequest(documentId, scratchId)
    } else if (pointer !== undefined) {
      const isDeleted = tryToChange(documentId, 'delete', (document) => deletePart(document, pointer))
      // A refused edit leaves the tab open. The metadata was split off above and is put back, so
      // closeNode gets the whole node.
      if (isDeleted) tabs.closeNode({ ...node, metadata })
    }
  }
  // Resolves to whether the operation was saved. With a target, the tab follows the operation to
  // its new place; without one, or when nothing is found there, the tab is pinned where it is.
  const saveRequest = async (node: TabNode, operation: Operation, target?: EndpointLocation) => {
    const { path = '', method = '' } = node.metadata ?? {}
    const isSaved = await saveOperation(documentId, { path, method }, operation, target)
    // This lookup has to wait for the save, because only then can the document hold the operation
    // at its target.
    const moved = isSaved && target && findCurrentNode(target)
    if (moved) tabs.retargetNode(node, moved)
    else if (isSaved) tabs.pinNode(node)
    return isSaved
  }
  // The callback hands the document back unchanged, so this is a trial edit: the dialog opens only
  // if it succeeds.
  const promote = (scratchId: string) => {
    // Says so now when the document's text can't take anything in.
    if (tryToChange(documentId, 'save request', (document) => document)) setPromotedId(scratchId)
  }
  const requests = { documentId, tabs, onDelete: remove }

  return (
    <>
      {promotedId !== undefined && (
        <PromoteScratchDialog
          documentId={documentId}
          scratchId={promotedId}
          onClose={() => setPromotedId(undefined)}
          onPromoted={(node) =>
            // The button that led here has gone.
            changeAndFocus(() => {
              setPromotedId(undefined)
              // promotedId is still the value of this render, so clearing the state just before
              // does not lose it.
              if (node) tabs.promoteScratch(promotedId, node)
              else tabs.closeScratch(promotedId)
            }, selectedTab)
          }
        />
      )}
      <WorkspaceBody
        // Another conversation gets its own; requests under way, tabs and tools go on.
        key={conversationId}
        {...requests}
        conversationId={conversationId}
        mode={mode}
        collapseButton={collapseButton}
      />
      <KeepAlive visible={isTesting}>
        <DocumentBoundary scope="test-drawer" loading={<ToolPlaceholder />}>
          <TestDrawer
            {...requests}
            onClose={() => void navigate('/spec')}
            onSave={saveRequest}
            onPromoteScratch={promote}
          />
        </DocumentBoundary>
      </KeepAlive>
    </>
  )
}

/** What was saved loses its mark; what had none would leave the key without an answer. */
async function saveByKey(documentId: string, isAnswered: boolean) {
  // Has to run before the store is read, or edits still held back would be missing from the dirty
  // flag and from the save.
  flushEdits()
  const { documents, save } = useDocumentStore.getState()
  const { name, path, dirty } = documents.find(({ id }) => id === documentId)!
  // Taken before the save, which may change these values. A document without a path, with changes,
  // or whose key press was already handled gets no message.
  const isUnchanged = path && !dirty && !isAnswered
  if ((await save(documentId)) && isUnchanged) {
    const title = i18n.t('workspace.nothingToSave', { name })
    appToaster.create({ id: 'save', type: 'info', title, closable: true, duration: 4000 })
  }
}

/** Whoever comes from reading or designing an operation tests that one, and is led back to the one that was tested. */
function useTestedOperation({ activeTab, openNode }: TabActions, mode: string) {
  // Runs when another tab becomes active. A test tab without a path or method clears the current
  // operation, and a tab of another mode leaves it as it was. When both effects fire together,
  // React runs this one first, so the next one sees its result.
  useEffect(() => {
    if (activeTab?.mode !== 'test') return
    const { path, method } = activeTab.node?.metadata ?? {}
    lookAt(path !== undefined && method ? { path, method } : undefined)
  }, [activeTab?.id])
  // Turns true once the document has been read. As a dependency below it repeats the attempt, so
  // arriving in test mode too early still opens the operation later.
  const isRead = useActiveSpec((spec) => spec.whole !== null)
  useEffect(() => {
    const place = mode === 'test' && currentOperation()
    const { whole } = getActiveSpec()
    const node = place && whole && findOperationNode(whole, place)
    if (node) openNode(node, 'test')
  }, [mode, isRead])
}
