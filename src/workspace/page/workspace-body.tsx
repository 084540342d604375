/*
 * Lays out the chat column and the document preview side by side and keeps both in one KeepAlive,
 * visible while no tool page matches the mode. The conversation opened at mount supplies the
 * stage, whose state decides whether the preview is open and what it shows. A click in the
 * endpoint list becomes a tab, a place in the text or an operation on the stage. Whether the chat
 * and the list are open lives in shared stores, so other parts of the application can change it
 * too. Without a stored document the chat stands alone.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { openConversation } from '../../assistant/live-conversation'
import { ChatPane } from '../../chat/column/chat-pane'
import type { ExplorerNode } from '../../debugger/explorer/explorer-tree'
import { RequestExplorer } from '../../debugger/explorer/request-explorer'
import type { TabActions } from '../../debugger/tabs/use-workspace-tabs'
import { findOperationNode, useActiveSpec } from '../../documents/active-document/active-spec'
import { openInText } from '../../documents/active-document/current-operation'
import { useDocumentStore } from '../../documents/use-document-store'
import { useTroubleshootStore } from '../../platform/panels/troubleshoot-store'
import { useViewModeStore } from '../../platform/panels/view-mode-store'
import { Button } from '../../ui-kit/button'
import { EditableTitle } from '../../ui-kit/editable-title'
import { IconButton } from '../../ui-kit/icon-button'
import { ListTree, PanelRightOpen } from '../../ui-kit/icons'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { Workbench } from '../../ui-kit/workbench'
import { NoDocument } from '../layout/no-document'
import { toolPages } from '../tool-pages'
import { DocumentPreview } from './document-preview'
import { usePrompts } from './use-prompts'
import { useSpecPreview } from './use-spec-preview'

interface WorkspaceBodyProps {
  /**
   * May match no stored document. The name is then undefined, and the title, the list, the preview
   * and their buttons are all left out.
   */
  documentId: string
  conversationId: string
  mode: string
  tabs: TabActions
  collapseButton: ReactNode
  onDelete: (node: ExplorerNode) => void
}

/** The assistant's column and the document beside it. */
export function WorkspaceBody(props: WorkspaceBodyProps) {
  const { documentId, conversationId, mode, tabs, collapseButton, onDelete } = props
  const { t } = useTranslation()
  const name = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId)?.name)
  // The mode has no leading slash while the tool paths do, so 'docs' is compared as '/docs'.
  const isCovered = toolPages.some(({ path }) => path === `/${mode}`)

  // The initializer runs once per mount, so a later change of either id is not followed. Whoever
  // renders this has to give it a new key for another conversation.
  const [conversation] = useState(() => openConversation(documentId, conversationId))
  usePrompts(conversation)
  const { stage } = conversation
  const preview = useSpecPreview(stage, isCovered, tabs.activeTab)
  const { isOpen, shownOp } = preview
  const showsExplorer = useViewModeStore((state) => state.showsExplorer)
  // Looks for the node only while the list is shown, the document is whole and an operation is in
  // view; otherwise nothing is marked as active and the search is spared.
  const active = useActiveSpec(({ whole }) =>
    showsExplorer && whole && shownOp ? findOperationNode(whole, shownOp)?.metadata : undefined,
  )
  const isChatOpen = useTroubleshootStore((state) => state.open)
  const openChat = useTroubleshootStore((state) => state.setOpen)
  // Runs at mount and at each change of mode. Moving from one tool page to another closes the chat
  // once more, and coming back opens both chat and preview, even if the preview had been put away
  // before.
  useEffect(() => {
    openChat(!isCovered)
    if (!isCovered) stage.setState({ isOpen: true })
  }, [isCovered, mode])

  const open = ({ metadata }: ExplorerNode) => {
    const { scratchId, path, method } = metadata ?? {}
    // Checked before the path, so a node with a scratch id opens as a quick request whatever else
    // it carries. Nodes without a path or a method, such as groups, fall through to the next line
    // and do nothing.
    if (scratchId !== undefined) return tabs.openScratch(scratchId)
    if (path === undefined || !method) return
    // Whoever writes goes on writing.
    if (preview.viewMode === 'yaml') openInText({ path, method })
    else stage.openOperation({ path, method })
  }

  // Compared with undefined and not for truth, so a document with an empty name still counts as
  // one.
  const hasDocument = name !== undefined
  // Belongs to the chat column and not to the preview, so the button that reopens the preview is
  // still there once the preview is gone.
  const headerLeading = (
    <>
      {collapseButton}
      {hasDocument ? (
        <EditableTitle
          value={name}
          onChange={(changed) => useDocumentStore.getState().rename(documentId, changed)}
        />
      ) : (
        <strong>{t('aiChat.header.assistant')}</strong>
      )}
      {hasDocument && (
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<ListTree />}
          aria-pressed={showsExplorer}
          onClick={() => useViewModeStore.setState({ showsExplorer: !showsExplorer })}
        >
          {t('endpointEdge.endpoints')}
        </Button>
      )}
      {hasDocument && !isOpen && (
        <IconButton
          icon={<PanelRightOpen className="kr-directional" />}
          label={t('preview.openPreview')}
          onClick={() => stage.setState({ isOpen: true })}
        />
      )}
    </>
  )
  return (
    <KeepAlive visible={!isCovered}>
      <Workbench
        open={isChatOpen}
        contentOpen={isOpen && hasDocument}
        // The document has the larger half, read or written: the border stays when its view changes.
        storageKey="korrindal.workspace.chat.v5"
        initialSizes={[40, 60]}
        label={t('workspace.resizeAssistant')}
        minLeading="380px"
        maxLeading="80%"
        minContent="380px"
        leading={
          <ChatPane
            chat={conversation}
            headerLeading={headerLeading}
            cover={
              showsExplorer &&
              hasDocument && (
                <RequestExplorer
                  documentId={documentId}
                  active={active}
                  onNewRequest={tabs.newRequest}
                  onOpen={open}
                  onDelete={onDelete}
                />
              )
            }
            intro={hasDocument ? undefined : <NoDocument />}
          />
        }
      >
        {hasDocument && <DocumentPreview conversation={conversation} preview={preview} />}
      </Workbench>
    </KeepAlive>
  )
}
