import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { ChatPane } from '../../chat/chat-pane'
import type { ExplorerNode } from '../../debugger/explorer/explorer-tree'
import { RequestExplorer } from '../../debugger/explorer/request-explorer'
import type { EndpointLocation } from '../../openapi/move-operation'
import { normalizeForPreview } from '../../reference/model/normalize-for-preview'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { Notice } from '../../ui-kit/notice'
import { findOperationNode, useActiveSpec } from '../active-document/active-spec'
import { useDocumentStore } from '../documents/use-document-store'
import { useTroubleshootStore } from '../panels/troubleshoot-store'
import { PreviewPane, type PreviewViewMode } from '../preview/preview-pane'
import { Workbench } from '../split/workbench'
import type { TabActions } from '../tabs/use-workspace-tabs'
import { EditableTitle } from '../widgets/editable-title'
import { useSpecPreview } from './use-spec-preview'

interface WorkspaceBodyProps {
  documentId: string
  mode: string
  tabs: TabActions
  collapseButton: ReactNode
  onDelete: (node: ExplorerNode) => void
}

/** The tools that cover the document. */
const coveringModes = ['test', 'docs', 'mcp', 'mock', 'models']

/** The assistant's column and the document beside it. */
export function WorkspaceBody(props: WorkspaceBodyProps) {
  const { documentId, mode, tabs, collapseButton } = props
  const { t } = useTranslation()
  const { rename, update } = useDocumentStore.getState()
  const current = useDocumentStore((state) => state.documents.find(({ id }) => id === documentId))
  const document = useActiveSpec((state) => state.document)
  const isReading = useActiveSpec((state) => state.isReading)
  const previewSpec = useMemo(() => document && normalizeForPreview(document), [document])
  const [viewMode, setViewMode] = useState<PreviewViewMode>('visual')
  const { previewRef, showOperation } = useSpecPreview(document)
  const [shown, setShown] = useState<EndpointLocation>()

  const isChatOpen = useTroubleshootStore((state) => state.open)
  const openChat = useTroubleshootStore((state) => state.setOpen)
  const [isPreviewOpen, setIsPreviewOpen] = useState(true)
  useEffect(() => {
    const isCovered = mode === 'test' || mode === 'docs'
    openChat(!isCovered)
    if (!isCovered) setIsPreviewOpen(true)
  }, [mode, openChat])

  const open = (node: ExplorerNode) => {
    const { scratchId, path, method } = node.metadata ?? {}
    if (scratchId !== undefined) return tabs.openScratch(scratchId)
    if (path === undefined || !method) return
    setViewMode('visual')
    setIsPreviewOpen(true)
    showOperation({ path, method })
  }

  const active = useMemo(
    () => document && shown && findOperationNode(document, shown)?.metadata,
    [document, shown],
  )
  const title = current ? (
    <EditableTitle value={current.name} onChange={(name) => rename(documentId, name)} />
  ) : (
    <strong>{t('aiChat.header.assistant')}</strong>
  )
  return (
    <>
      <StoreError />
      <KeepAlive visible={!coveringModes.includes(mode)}>
        <Workbench
          open={isChatOpen}
          contentOpen={isPreviewOpen && current !== undefined}
          storageKey="korrindal.workspace.chat.v4"
          label={t('workspace.resizeAssistant')}
          initialSizes={[30, 70]}
          minLeading="260px"
          maxLeading="80%"
          minContent="380px"
          leading={
            <ChatPane
              aiChat={{
                headerLeading: (
                  <>
                    {collapseButton}
                    {title}
                  </>
                ),
              }}
            >
              {current && (
                <RequestExplorer
                  documentId={documentId}
                  active={active}
                  onNewRequest={tabs.newRequest}
                  onOpen={open}
                  onDelete={props.onDelete}
                />
              )}
            </ChatPane>
          }
        >
          <PreviewPane
            viewMode={viewMode}
            onViewModeChange={setViewMode}
            onClosePreview={() => setIsPreviewOpen(false)}
            hasSelectedPath={Object.keys(document?.paths ?? {}).length > 0}
            isLoading={isReading}
            previewSpec={previewSpec}
            yamlValue={current?.value ?? ''}
            onYamlChange={(text) => update(documentId, text)}
            errorMessage={!document && !isReading ? t('spec.cannotParse') : null}
            onOperationChange={setShown}
            onSwitchToYaml={() => setViewMode('yaml')}
            previewRef={previewRef}
          />
        </Workbench>
      </KeepAlive>
    </>
  )
}

function StoreError() {
  const { t } = useTranslation()
  const error = useDocumentStore((state) => state.error)
  const isSaving = useDocumentStore((state) => state.errorCode === 'save_failed')
  if (error === null) return null
  return (
    <Notice
      variant="warning"
      title={t(isSaving ? 'common.saveFailed' : 'shell.footer.workspaceError')}
      dismissible
      dismissLabel={t('common.dismiss')}
      onDismiss={() => useDocumentStore.setState({ error: null, errorCode: null })}
    >
      {error}
    </Notice>
  )
}
