/*
 * Shows the debugger in a drawer: the explorer on one side, and on the other a strip of tabs with
 * one view for each test tab. The caller owns the tabs; the drawer holds no state and works out on
 * each render which tab is in front. What is clicked in the explorer goes to the tab actions, and
 * what happens in a view goes there or to the caller's callbacks. Pinning and saving need a node,
 * so for a tab without one an edit pins nothing and a save answers false.
 */
import { useEffect } from 'react'
import { useTranslation } from 'react-i18next'
import { DocumentBoundary } from '../../documents/active-document/document-boundary'
import { openEnvironmentDialog } from '../../documents/environment/open-environment-dialog'
import { WorkspaceDocumentSelect } from '../../documents/workspace-document-select'
import { prefetchCodeEditor } from '../../editor'
import { undefinedNames } from '../../request/model/variables'
import { IconButton } from '../../ui-kit/icon-button'
import { Braces } from '../../ui-kit/icons'
import { KeepAlive } from '../../ui-kit/keep-alive'
import { ToolDrawer } from '../../ui-kit/tool-drawer'
import { Workbench } from '../../ui-kit/workbench'
import type { ExplorerNode } from '../explorer/explorer-tree'
import { RequestExplorer } from '../explorer/request-explorer'
import { liveSession } from '../session/session-registry'
import { sessionKeyOf } from '../session/session-target'
import type { TabNode } from '../tabs/open-tabs'
import { tabTarget } from '../tabs/tab-target'
import type { TabActions } from '../tabs/use-workspace-tabs'
import { DebugOperationView, type DebugOperationViewProps } from './debug-operation-view'
import { DebugTabs } from './debug-tabs'
import { NoRequest } from './no-request'
import './test-drawer.css'

export interface TestDrawerProps {
  documentId: string
  tabs: TabActions
  onClose: () => void
  onDelete: (node: ExplorerNode) => void
  /**
   * Takes what the view's own `onSave` takes, with the tab's node put in front, because a view is
   * given only its target.
   */
  onSave: (node: TabNode, ...edit: Parameters<DebugOperationViewProps['onSave']>) => Promise<boolean>
  onPromoteScratch: DebugOperationViewProps['onPromoteScratch']
}

/** The debugger: all requests of the document on the left, the open ones in tabs. */
export default function TestDrawer(props: TestDrawerProps) {
  const { documentId, tabs, onPromoteScratch } = props
  const { t } = useTranslation()
  const testTabs = tabs.tabs.filter(({ mode }) => mode === 'test')
  // The active tab may be of another mode, and then the first test tab is shown in its place.
  // Without any test tab this is undefined, and `NoRequest` fills the space of the views.
  const active = testTabs.find(({ id }) => id === tabs.activeId) ?? testTabs[0]

  // The first answer is shown in it.
  useEffect(() => void prefetchCodeEditor(), [])

  // Read from the store when the button is pressed, not subscribed to, so a new error doesn't
  // render the whole drawer again. It is empty when there is no tab, no live session or no error.
  const lastError = () =>
    (active && liveSession(sessionKeyOf(tabTarget(documentId, active)))?.store.getState().error) || ''
  // A scratch request is opened by its own id, and `permanent` has no effect on it. Any other node
  // opens in test mode.
  const open = (node: ExplorerNode, permanent?: boolean) => {
    const scratchId = node.metadata?.scratchId
    if (scratchId !== undefined) tabs.openScratch(scratchId)
    else tabs.openNode(node, 'test', permanent)
  }
  return (
    <ToolDrawer open immediate hideHeader fill title={t('debug.toolTitle')} onClose={props.onClose}>
      <Workbench
        open
        storageKey="korrindal.debug.explorer.v1"
        label={t('debug.resizeExplorer')}
        initialSizes={[22, 78]}
        minLeading="170px"
        maxLeading="360px"
        leading={
          <RequestExplorer
            documentId={documentId}
            documentControl={<WorkspaceDocumentSelect />}
            active={active && { pointer: active.node?.metadata?.pointer, scratchId: active.scratchId }}
            onNewRequest={(protocol) => void tabs.newRequest(protocol)}
            onOpen={open}
            onDelete={props.onDelete}
          />
        }
      >
        <div className="kr-test-workbench">
          <DebugTabs
            documentId={documentId}
            tabs={testTabs}
            activeId={active?.id ?? ''}
            onSelect={tabs.selectTab}
            onClose={tabs.closeTab}
          >
            <IconButton
              icon={<Braces />}
              label={t('debug.manageEnvironments')}
              onClick={() => openEnvironmentDialog({ missing: undefinedNames(lastError()) })}
            />
          </DebugTabs>
          {testTabs.map((tab) => (
            <KeepAlive key={tab.id} visible={tab === active}>
              {/* Its parts load with the first request. Without a boundary here, the explorer would go and lose the focus. */}
              <DocumentBoundary scope="debug-request" loading={null}>
                <DebugOperationView
                  target={tabTarget(documentId, tab)}
                  onEdit={() => tab.node && tabs.pinNode(tab.node)}
                  onSave={async (...edit) => tab.node !== undefined && props.onSave(tab.node, ...edit)}
                  onPromoteScratch={onPromoteScratch}
                />
              </DocumentBoundary>
            </KeepAlive>
          ))}
          {!active && <NoRequest documentId={documentId} onOpen={(node) => tabs.openNode(node, 'test')} />}
        </div>
      </Workbench>
    </ToolDrawer>
  )
}
