import { type ReactNode, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { findTreePath } from '../../base/tree'
import { ScanReviewBadge } from '../../codescan/marks/scan-review-badge'
import { markOf } from '../../codescan/model/scan-marks'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { BrokenTextNotice } from '../../documents/active-document/broken-text'
import { folderActions } from '../../documents/active-document/folder-actions'
import { readRequestNames } from '../../documents/requests/named-requests'
import { useDocumentLocation } from '../../documents/use-document-location'
import type { OpenApiDocument } from '../../openapi/document'
import type { NavigationNode } from '../../openapi/navigation/node'
import type { Protocol } from '../../openapi/operation-protocol'
import { useShortcut } from '../../platform/shortcuts/use-shortcut'
import { NewRequestMenu } from '../../request/new-request-menu'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { ContextMenu } from '../../ui-kit/context-menu'
import { IconButton } from '../../ui-kit/icon-button'
import { FileJson, Folder, FolderOpen, LocateFixed, Webhook, Zap } from '../../ui-kit/icons'
import { useKeepAliveVisible } from '../../ui-kit/keep-alive'
import type { TreeRowContext } from '../../ui-kit/tree/tree-row'
import { TreeView, type TreeViewHandle } from '../../ui-kit/tree/tree-view'
import { useTreeLabels } from '../../ui-kit/tree/use-tree-labels'
import { NewOperationButton } from '../add-request/new-operation-button'
import { NewOperationDialog } from '../add-request/new-operation-dialog'
import { explorerMenu } from './explorer-menu'
import { canDrag, canDrop, describeMove } from './explorer-moves'
import {
  type ExplorerMetadata,
  type ExplorerNode,
  explorerTree,
  folderId,
  folderOf,
  operationOf,
  protocolOf,
} from './explorer-tree'
import { FolderNameModal, type FolderRequest } from './folder-name-modal'
import { readOpenFolders, storeOpenFolders } from './open-folders'
import './request-explorer.css'
import { RequestMark } from '../../request/request-mark'

export interface RequestExplorerProps {
  documentId: string
  /** Picks the document. */
  documentControl?: ReactNode
  /** What is shown beside the explorer. */
  active?: Pick<ExplorerMetadata, 'pointer' | 'scratchId'> | null
  onNewRequest: (protocol: Protocol) => void
  /** @param permanent the tab stays when another node is opened */
  onOpen: (node: ExplorerNode, permanent?: boolean) => void
  onDelete: (node: ExplorerNode) => void
}

/** The document's operations in their folders, and its quick requests. */
export function RequestExplorer(props: RequestExplorerProps) {
  const { documentId, active, onOpen } = props
  const { t } = useTranslation()
  const labels = useTreeLabels()
  const location = useDocumentLocation()
  const isBroken = useActiveSpec((state) => state.isBroken)
  const document = useDeferredValue(useActiveSpec((state) => state.whole))
  const requests = useScratchRequestStore((state) => state.byDocument[documentId])
  const nodes = useMemo(
    () => (document ? explorerTree(document, requests ?? [], t, readRequestNames(documentId)) : []),
    [document, requests, t, documentId],
  )
  const folders = useMemo(() => folderActions(documentId), [documentId])
  const [openAtFirst] = useState(() => readOpenFolders(documentId))

  const tree = useRef<TreeViewHandle<ExplorerMetadata>>(null)
  const isActive = ({ metadata }: ExplorerNode) =>
    metadata?.scratchId === active?.scratchId && metadata?.pointer === active?.pointer
  const locate = () => {
    const selected = tree.current?.getSelectedNode()
    if (!selected || !isActive(selected)) tree.current?.locateNode(isActive)
  }
  /** Also where it is marked already: its folder may be closed, or the row out of view. */
  const showActive = () => tree.current?.locateNode(isActive, true)
  // What the tree marks follows the view beside it, and its nodes the document.
  useEffect(() => {
    if (active) locate()
  }, [active?.pointer, active?.scratchId, nodes])
  useShortcut(
    'view.locate',
    () => {
      showActive()
      return true
    },
    useKeepAliveVisible() && Boolean(active),
  )

  const [menu, setMenu] = useState<{ node: ExplorerNode; x: number; y: number }>()
  const clientCode = useClientCodeMenu(document, menu?.node)
  const [folderRequest, setFolderRequest] = useState<FolderRequest>()
  const [newOperationIn, setNewOperationIn] = useState<string | null>()
  const showNew = (node: NavigationNode) => onOpen(node as ExplorerNode)
  const move = (...change: Parameters<typeof describeMove>) => {
    const described = describeMove(...change)
    const [, moved] = change
    const from = folderOf(findTreePath(nodes, moved.id)?.parent?.id ?? null)
    if (described) folders.move(described.kind === 'operation' ? { ...described, from } : described)
  }

  const menuItems = menu
    ? explorerMenu(menu.node, {
        t,
        documentId,
        nodes,
        tags: Array.isArray(document?.tags) ? document.tags : [],
        clientCode,
        folders,
        onMove: move,
        location,
        askFolderName: setFolderRequest,
        onNewOperation: setNewOperationIn,
        onNewRequest: props.onNewRequest,
        onOpen,
        onDelete: props.onDelete,
      })
    : []

  function rename(folder: string, name: string) {
    const open = tree.current?.getExpandedIds() ?? []
    // The old one stays in view until the document has been read again.
    if (folders.rename(folder, name) && open.includes(folderId(folder)))
      tree.current?.setExpandedIds([...open, folderId(name)])
  }

  return (
    <aside className="kr-explorer" aria-label={t('apiNavigator.requestExplorerAria')}>
      <header>
        {props.documentControl}
        {document && (
          // It stays in its place while the text is being typed.
          <NewOperationButton
            className="kr-explorer-new"
            documentId={documentId}
            disabled={isBroken}
            onAdded={showNew}
          />
        )}
        <NewRequestMenu onNew={props.onNewRequest} />
      </header>
      {document && (
        // biome-ignore lint/a11y/noStaticElementInteractions: a shortcut for the pointer; Enter opens the node, too
        <div
          className="kr-explorer-tree"
          onDoubleClick={({ target }) => {
            const node = tree.current?.getSelectedNode()
            if (node?.metadata?.method && (target as Element).closest('[role="treeitem"]')) onOpen(node, true)
          }}
        >
          <TreeView<ExplorerMetadata>
            // Its first branches unfold when it begins: also those that somebody writes into an empty document.
            key={String(nodes.length > 0)}
            ref={tree}
            nodes={nodes}
            labels={labels}
            variant="api"
            virtualized
            searchable
            searchPlaceholder={t('apiNavigator.findEndpoint')}
            defaultExpandDepth={2}
            defaultExpandedIds={openAtFirst}
            onExpandedChange={(ids) => storeOpenFolders(documentId, ids)}
            showExpandAll
            searchRowExtra={
              <IconButton
                icon={<LocateFixed />}
                label={t('apiNavigator.locateEndpoint')}
                disabled={!active}
                onClick={showActive}
              />
            }
            onSelect={(node) => onOpen(node)}
            renderIcon={(row) => <RowIcon {...row} protocol={protocolOf(document, row.node)} />}
            renderSuffix={({ node }) => (
              <ScanReviewBadge
                documentId={documentId}
                path={node.metadata?.path ?? ''}
                method={node.metadata?.method ?? ''}
                status={document ? markOf(operationOf(document, node))?.status : undefined}
              />
            )}
            onContextMenuOpen={isBroken ? undefined : setMenu}
            draggable={!isBroken}
            canDrag={canDrag}
            canDrop={canDrop}
            onMove={move}
            onReorder={({ nodes, moved, parentId }) => move(nodes, moved, parentId, true)}
          />
        </div>
      )}
      <BrokenTextNotice />
      {menu && menuItems.length > 0 && (
        <ContextMenu
          open
          onOpenChange={(open) => !open && setMenu(undefined)}
          x={menu.x}
          y={menu.y}
          items={menuItems}
          ariaLabel={t('apiNavigator.endpointActionsAria')}
        />
      )}
      {newOperationIn !== undefined && (
        <NewOperationDialog
          documentId={documentId}
          folder={newOperationIn}
          onClose={() => setNewOperationIn(undefined)}
          onAdded={showNew}
        />
      )}
      {folderRequest && (
        <FolderNameModal
          request={folderRequest}
          onClose={() => setFolderRequest(undefined)}
          onConfirm={(name) => {
            const { target, parent } = folderRequest
            setFolderRequest(undefined)
            if (target === undefined) folders.create(name, parent)
            else rename(target, name)
          }}
        />
      )}
    </aside>
  )
}

/** What writes the programs is large: it is loaded with the first menu. */
function useClientCodeMenu(document: OpenApiDocument | null, node: ExplorerNode | undefined) {
  const { t } = useTranslation()
  const [loaded, setLoaded] = useState<typeof import('./client-code-menu')>()
  const isAsked = node !== undefined
  useEffect(() => {
    if (isAsked) void import('./client-code-menu').then(setLoaded)
  }, [isAsked])
  return node && loaded?.clientCodeMenu(document, node.metadata ?? {}, t)
}

function RowIcon({ node, isExpanded, protocol }: TreeRowContext<ExplorerMetadata> & { protocol: Protocol }) {
  const { t } = useTranslation()
  const { method, section } = node.metadata ?? {}
  if (method) return <RequestMark protocol={protocol} method={method} />
  const Icon =
    section === 'apis'
      ? FileJson
      : section === 'webhooks'
        ? Webhook
        : section === 'quick'
          ? Zap
          : isExpanded
            ? FolderOpen
            : Folder
  const hint = { apis: 'specGroupHint', quick: 'quickGroupHint' }[section ?? '']
  return (
    <span className="kre-tree-nodeIcon" title={hint && t(`apiNavigator.${hint}`)} aria-hidden="true">
      <Icon />
    </span>
  )
}
