import type { TreeMetadata, TreeNode } from '../../base/tree'
import type { OpenApiDocument } from '../../openapi/document'
import type { NavigationMetadata } from '../../openapi/navigation/node'
import { findOperation } from '../../openapi/reading/operations'

export type TabMode = 'spec' | 'test'

/** A node of any navigator that stands for a part of the document. */
export type TabNode = TreeNode<TreeMetadata & Pick<NavigationMetadata, 'path' | 'pointer' | 'operationId'>>

/** A tab shows an operation, a schema or a quick request; the overview shows none of them. */
export interface WorkspaceTab {
  id: string
  mode: TabMode
  node?: TabNode
  scratchId?: string
  /** The next preview of the same mode takes its place. */
  preview?: boolean
}

export interface OpenTabs {
  tabs: WorkspaceTab[]
  /** Empty when no tab is active. */
  activeId: string
  /** The active tab of the tool that was in front before. */
  leftId?: string
}

/** The specification as a whole. */
export const overviewTab: WorkspaceTab = { id: 'spec:overview', mode: 'spec' }
export const noTabs: OpenTabs = { tabs: [overviewTab], activeId: overviewTab.id }

/** By what it stands for: an operation has a node in each of its folders. */
const isSame = (tab: WorkspaceTab, { metadata }: TabNode): boolean =>
  tab.node !== undefined && tab.node.metadata?.pointer === metadata?.pointer

export const nodeTab = (node: TabNode, mode: TabMode, preview = false): WorkspaceTab => ({
  id: `${mode}:${node.metadata?.pointer}`,
  mode,
  // Its children may be half of the document.
  node: { id: node.id, name: node.name, metadata: node.metadata },
  preview,
})

export const scratchTab = (scratchId: string): WorkspaceTab => ({
  id: `test:scratch:${scratchId}`,
  mode: 'test',
  scratchId,
})

export const activeTab = ({ tabs, activeId }: OpenTabs): WorkspaceTab | undefined =>
  tabs.find(({ id }) => id === activeId)

const canOpen = ({ metadata }: TabNode): boolean =>
  Boolean(metadata?.method) || Boolean(metadata?.pointer?.startsWith('/components/schemas/'))

export const selectTab = (open: OpenTabs, id: string): OpenTabs =>
  open.tabs.some((tab) => tab.id === id) ? { ...open, activeId: id } : open

/** Opens a tab at the end, or shows it when it is open. */
export const openTab = ({ tabs }: OpenTabs, tab: WorkspaceTab): OpenTabs => ({
  tabs: tabs.some(({ id }) => id === tab.id) ? tabs : [...tabs, tab],
  activeId: tab.id,
})

/** Opens an operation or a schema; without `permanent` a test tab is a preview. */
export function openNode(open: OpenTabs, node: TabNode, mode: TabMode, permanent = false): OpenTabs {
  if (!canOpen(node)) return open
  const tab = nodeTab(node, mode, mode === 'test' && !permanent)
  const existing = open.tabs.find(({ id }) => id === tab.id)
  if (existing && !(permanent && existing.preview)) return { ...open, activeId: tab.id }
  const replaced = existing ?? open.tabs.find((other) => other.mode === mode && other.preview)
  if (!replaced) return openTab(open, tab)
  return { tabs: open.tabs.map((other) => (other === replaced ? tab : other)), activeId: tab.id }
}

/** Previews of the node stay from now on. */
export function pinNode(open: OpenTabs, node: TabNode): OpenTabs {
  const isPreview = (tab: WorkspaceTab) => tab.preview && isSame(tab, node)
  if (!open.tabs.some(isPreview)) return open
  return { ...open, tabs: open.tabs.map((tab) => (isPreview(tab) ? { ...tab, preview: false } : tab)) }
}

/** An operation has moved: its tabs show it at its new place. */
export function retargetNode(open: OpenTabs, old: TabNode, node: TabNode): OpenTabs {
  const tabs = open.tabs.map((tab) => (isSame(tab, old) ? nodeTab(node, tab.mode) : tab))
  const active = tabs[open.tabs.findIndex(({ id }) => id === open.activeId)]
  return { tabs, activeId: active?.id ?? open.activeId }
}

/** The next tab of the same mode takes over, or else the last. */
export function closeTab(open: OpenTabs, id: string): OpenTabs {
  const index = open.tabs.findIndex((tab) => tab.id === id)
  if (index < 0) return open
  const { mode } = open.tabs[index]!
  const tabs = open.tabs.toSpliced(index, 1)
  if (open.activeId !== id) return { ...open, tabs }
  const isNext = (tab: WorkspaceTab) => tab.mode === mode
  const next = tabs.slice(index).find(isNext) ?? tabs.findLast(isNext)
  return { tabs, activeId: next?.id ?? '' }
}

/** A quick request has become an operation of the document. */
export function promoteScratch(open: OpenTabs, scratchId: string, node: TabNode): OpenTabs {
  const tab = nodeTab(node, 'test')
  const others = open.tabs.filter((other) => other.scratchId !== scratchId && other.id !== tab.id)
  return { tabs: [...others, tab], activeId: tab.id }
}

/** The way back. */
export function demoteNode(open: OpenTabs, node: TabNode, scratchId: string): OpenTabs {
  const tab = scratchTab(scratchId)
  const old = open.tabs.find((other) => isSame(other, node) && other.mode === tab.mode)
  if (!old) return open
  const tabs = open.tabs.map((other) => (other === old ? tab : other))
  return { ...open, tabs, activeId: open.activeId === old.id ? tab.id : open.activeId }
}

export const closeNode = (open: OpenTabs, node: TabNode): OpenTabs =>
  open.tabs.filter((tab) => isSame(tab, node)).reduce((left, { id }) => closeTab(left, id), open)

/** Closes the tabs of operations that the document does not have. */
export function closeLost(open: OpenTabs, document: OpenApiDocument): OpenTabs {
  const isLost = ({ node }: WorkspaceTab) => {
    const { kind, path = '', method = '' } = node?.metadata ?? {}
    return kind === 'operation' && !findOperation(document, { path, method })
  }
  return open.tabs.filter(isLost).reduce((left, { id }) => closeTab(left, id), open)
}

/** Another tool came to the front: the tab that it was left with becomes active, or else its first. */
export function followMode(open: OpenTabs, mode: string): OpenTabs {
  if ((mode !== 'spec' && mode !== 'test') || activeTab(open)?.mode === mode) return open
  const own = open.tabs.filter((tab) => tab.mode === mode)
  const next = own.find(({ id }) => id === open.leftId) ?? own[0]
  return next ? { ...open, activeId: next.id, leftId: open.activeId } : open
}
