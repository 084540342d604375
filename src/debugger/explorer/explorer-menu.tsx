/*
 * Builds the context menu for a node of the explorer. explorerMenu tests the node's kind, id and
 * section in turn, and the first match decides; the helpers return arrays of entries that are
 * spread together in the order of display. Building the menu changes nothing: the work sits in the
 * onSelect handlers, which mostly call back into the ExplorerMenuContext. Folders are known by
 * their tag names, and null stands for the root.
 */
import { reparentTreeNode, walkTree } from '../../base/tree'
import { openInText } from '../../documents/active-document/current-operation'
import type { FolderActions } from '../../documents/active-document/folder-actions'
import type { useDocumentLocation } from '../../documents/use-document-location'
import type { Tag } from '../../openapi/document'
import { PROTOCOLS, type Protocol } from '../../openapi/operation-protocol'
import { parentOf } from '../../openapi/tag-parent'
import type { Translate } from '../../request/model/translate'
import { renderProtocolIcon } from '../../request/protocol-icon'
import type { ContextMenuItem } from '../../ui-kit/context-menu'
import { copyText } from '../../ui-kit/copy-text'
import {
  CodeXml,
  Copy,
  FileCode2,
  FolderInput,
  FolderPlus,
  FolderSearch,
  Pencil,
  Plus,
  SquareArrowRight,
  SquareTerminal,
  Trash2,
} from '../../ui-kit/icons'
import { type ExplorerNode, folderOf, specSectionId } from './explorer-tree'
import type { FolderRequest } from './folder-name-modal'

export interface ExplorerMenuContext {
  t: Translate
  documentId: string
  /**
   * The whole tree and not just the node's surroundings: moveItems looks for target folders in it
   * and derives the moved tree from it.
   */
  nodes: ExplorerNode[]
  /**
   * A flat list; how the folders nest is read from each tag's parent.
   */
  tags: Tag[]
  /** The languages in which the node's operation can be copied as a program, once they are loaded. */
  clientCode?: Pick<ContextMenuItem, 'disabled' | 'items'> | undefined
  folders: FolderActions
  /** Does what a drag of the node would do. @param nodes the tree as it looks afterwards */
  onMove: (nodes: ExplorerNode[], moved: ExplorerNode, parentId: string) => void
  location: ReturnType<typeof useDocumentLocation>
  askFolderName: (request: FolderRequest) => void
  /** @param folder null for the root */
  onNewOperation: (folder: string | null) => void
  onNewRequest: (protocol: Protocol) => void
  onOpen: (node: ExplorerNode) => void
  onDelete: (node: ExplorerNode) => void
}

/** What can be done with a node of the explorer; nothing for a node without actions. */
export function explorerMenu(node: ExplorerNode, context: ExplorerMenuContext): ContextMenuItem[] {
  const { t, onOpen, onDelete, onNewRequest } = context
  const open = { label: t('common.open'), icon: <SquareArrowRight />, onSelect: () => onOpen(node) }
  // Deleting a quick request and deleting an operation differ only in the question, which is
  // passed as a translation key.
  const remove = (question: string): ContextMenuItem => ({
    label: t('common.delete'),
    icon: <Trash2 />,
    danger: true,
    separator: true,
    confirm: true,
    confirmLabel: t(question),
    onSelect: () => onDelete(node),
  })
  // The path gets a default because openInText needs a string. The method gets none, since its
  // absence marks a node without actions further down.
  const { kind, section, method, path = '' } = node.metadata ?? {}
  // This has to come before the test for a method: quick requests carry a method too, and would
  // otherwise get the entries of a document's operation.
  if (kind === 'scratch') return [open, remove('apiNavigator.deleteQuickConfirm')]
  if (kind === 'tag') return folderItems(node, context)
  if (node.id === specSectionId) return newItems(null, context)
  // The section of quick requests offers a new request for each protocol, in a submenu.
  if (section === 'quick') {
    const items = PROTOCOLS.map((protocol) => ({
      label: protocol.toUpperCase(),
      icon: renderProtocolIcon(protocol),
      onSelect: () => onNewRequest(protocol),
    }))
    return [{ label: t('apiNavigator.newRequest'), items }]
  }
  // What is left without a method, such as a section heading, has no menu.
  if (!method) return []
  // Until the client languages are loaded, their entry is present but disabled, so the menu keeps
  // its layout. A node with a method whose kind is not "operation" gets the same entries except
  // the move.
  return [
    open,
    {
      label: t('preview.switchToYaml'),
      icon: <FileCode2 />,
      onSelect: () => openInText({ path, method }),
    },
    ...copyItems(node, t),
    {
      label: t('apiNavigator.copyClientCode'),
      icon: <CodeXml />,
      ...(context.clientCode ?? { disabled: true }),
    },
    ...moveItems(node, context),
    remove('apiNavigator.deleteOperationConfirm'),
    ...locationItems(context),
  ]
}

/**
 * Names of the folders directly below a parent. With pets, dogs (parent pets) and admin, null
 * gives pets and admin, and "pets" gives dogs. The "|| []" drops tags that do not match, and those
 * without a name.
 */
const childrenOf = (tags: Tag[], parent: string | null): string[] =>
  tags.flatMap((tag) => ((parentOf(tag) ?? null) === parent && tag?.name) || [])

/**
 * Serves the root and a folder alike: a null parent means the root and also picks the label for a
 * root folder.
 */
const newItems = (
  parent: string | null,
  { t, tags, askFolderName, onNewOperation }: ExplorerMenuContext,
): ContextMenuItem[] => [
  { label: t('debug.newOperation.http'), icon: <Plus />, onSelect: () => onNewOperation(parent) },
  {
    label: t(parent === null ? 'apiNavigator.newRootFolder' : 'apiNavigator.newSubfolder'),
    icon: <FolderPlus />,
    // The dialog gets the names already used at this level, so that it can refuse a duplicate.
    onSelect: () => askFolderName({ parent, existing: childrenOf(tags, parent) }),
  },
]

function folderItems(node: ExplorerNode, context: ExplorerMenuContext): ContextMenuItem[] {
  const { t, tags, folders, askFolderName } = context
  // Only nodes of kind "tag" may come here, with an id that starts with "tag:"; for any other id
  // folderOf returns null.
  const folder = folderOf(node.id)!
  const parent = parentOf(tags.find((tag) => tag?.name === folder)) ?? null
  return [
    ...newItems(folder, context),
    {
      label: t('apiNavigator.renameFolder'),
      icon: <Pencil />,
      // The list also holds the folder's own present name; the dialog lets that one pass because
      // it is the target.
      onSelect: () => askFolderName({ target: folder, parent, existing: childrenOf(tags, parent) }),
    },
    {
      label: t('apiNavigator.deleteFolder'),
      icon: <Trash2 />,
      danger: true,
      separator: true,
      confirm: true,
      confirmLabel: t('apiNavigator.deleteFolderConfirm', { folder }),
      // The folder is removed by its tag name, not by its node.
      onSelect: () => folders.remove(folder),
    },
  ]
}

const copyItems = ({ name, metadata }: ExplorerNode, t: Translate): ContextMenuItem[] => [
  {
    label: t('apiNavigator.copyOperationId'),
    icon: <Copy />,
    disabled: !metadata?.operationId,
    // The empty string only satisfies the type: without an operationId the entry is disabled.
    onSelect: () => void copyText(metadata?.operationId ?? ''),
  },
  {
    label: t('apiNavigator.copyPath'),
    icon: <Copy />,
    onSelect: () => void copyText(metadata?.path ?? name),
  },
]

/** What dragging does, for those who use no pointer. */
function moveItems(node: ExplorerNode, { t, nodes, onMove }: ExplorerMenuContext): ContextMenuItem[] {
  // Other nodes with a method, webhooks among them, cannot be put into a folder.
  if (node.metadata?.kind !== 'operation') return []
  const moveTo = (parentId: string) => () => {
    // The new tree is worked out on selection, not once per folder while the menu is built. If no
    // move results, nothing is reported to onMove.
    const moved = reparentTreeNode(nodes, node.id, parentId)
    if (moved) onMove(moved, node, parentId)
  }
  // Looks at direct children only. For an operation in dogs, itself inside pets, dogs is disabled
  // while pets can still be chosen.
  const holds = ({ children = [] }: ExplorerNode) => children.some(({ id }) => id === node.id)
  // Every folder that the tree shows: a tag needs no entry of its own.
  const places = [...walkTree(nodes)].flatMap(({ node: place }) => {
    const isRoot = place.id === specSectionId
    if (!isRoot && place.metadata?.kind !== 'tag') return []
    const label = isRoot ? t('addToSpec.root') : place.name
    return { key: place.id, label, disabled: holds(place), onSelect: moveTo(place.id) }
  })
  // The tree can show one folder in several places. The Map keeps one entry per id, at the
  // position of the first place but with the data of the last: pets, dogs, pets becomes pets,
  // dogs.
  const items = [...new Map(places.map((place) => [place.key, place])).values()]
  return [{ label: t('apiNavigator.moveToFolder'), icon: <FolderInput />, items }]
}

function locationItems({ t, documentId, location }: ExplorerMenuContext): ContextMenuItem[] {
  const isSupported = location.isLocationSupported(documentId)
  // Outside the desktop app the title explains why the entries are disabled; in it, an unsupported
  // document merely disables them.
  const common = {
    disabled: !isSupported,
    title: location.desktop ? undefined : t('shell.sidebar.desktopOnly'),
  }
  // The word becomes part of a translation key: "darwin" leads to apiNavigator.revealFinder, and a
  // platform not listed, or no desktop API, to apiNavigator.revealLocation. A new platform here
  // therefore needs its own text.
  const place = { darwin: 'Finder', win32: 'Explorer' }[window.desktopApi?.platform ?? ''] ?? 'Location'
  return [
    {
      ...common,
      label: t('shell.sidebar.openInTerminal'),
      icon: <SquareTerminal />,
      separator: true,
      onSelect: () => void location.openInTerminal(documentId),
    },
    ...(location.canReveal
      ? [
          {
            ...common,
            label: t(`apiNavigator.reveal${place}`),
            icon: <FolderSearch />,
            // canReveal decides whether this entry exists at all, while missing support for the
            // document only disables it.
            onSelect: () => void location.revealDocument(documentId),
          },
        ]
      : []),
  ]
}
