/*
 * Draws the navigation column: the document's tree, with a header above and the server choice
 * below. A click on a node is resolved to an operation, the introduction or a text chapter, and
 * handed up through callbacks. The column holds neither the selection nor the server; both belong
 * to the caller, which moves the tree through `treeRef`. A listener on the window leads the
 * browser's find keys to the search field here.
 */
import { type Ref, type RefObject, useCallback, useEffect, useMemo, useRef } from 'react'
import { textOf } from '../base/record'
import type { TreeNode } from '../base/tree'
import { BookOpen, FolderClosed } from '../ui-kit/icons'
import { asFragment } from '../ui-kit/markdown/fragments'
import type { TreeRowContext } from '../ui-kit/tree/tree-row'
import { TreeView, type TreeViewHandle } from '../ui-kit/tree/tree-view'
import { useText } from './localization'
import { introductionId } from './model/navigation'
import type { ReferenceOperation } from './model/operations'
import { viewerProtocolOf } from './model/viewer-protocol'
import { MethodLabel } from './operation/method-label'
import { ProtocolMark } from './protocol/protocol-mark'
import { ServerSelector } from './server-selector'
import { useViewedDocument } from './viewed-document'
import './sidebar.css'

interface SidebarProps {
  tree: TreeNode[]
  treeRef: Ref<TreeViewHandle>
  operationOf: (node: TreeNode) => ReferenceOperation | undefined
  serverUrls: string[]
  serverUrl: string
  onServerChange: (url: string) => void
  onSelect: (operation: ReferenceOperation) => void
  /** A chapter that is only text; without a link to it, the introduction. */
  onSelectText: (fragment?: string) => void
}

/**
 * A tag counts as text only while it is empty: with no `children`, or `[]`, it is a chapter to
 * read; with one child it is a folder.
 */
const isText = ({ metadata, children = [] }: TreeNode): boolean =>
  metadata?.kind === 'text' || (metadata?.kind === 'tag' && children.length === 0)

/**
 * `server` gathers the props not named here: the URLs, the current one and its callback.
 */
export function Sidebar({ tree, treeRef, operationOf, onSelect, onSelectText, ...server }: SidebarProps) {
  const text = useText()
  const version = textOf(useViewedDocument().info?.version)
  const labels = useMemo(
    () => ({
      searchTree: text('Search tree'),
      expandAll: text('Expand all'),
      collapseAll: text('Collapse all'),
      treeNavigation: text('Tree navigation'),
      noResults: text('No matching results'),
      noItems: text('No items'),
    }),
    [text],
  )
  // All other names are the document's own.
  const nodes = useMemo(
    () =>
      tree.map((node) =>
        node.id === 'section:webhooks' || node.id === introductionId
          ? { ...node, name: text(node.name) }
          : node,
      ),
    [tree, text],
  )
  // Only operations served over `http` or `sse` show their method; those of another protocol show
  // its mark. A node that `operationOf` can't resolve falls back to an icon like a chapter.
  const renderIcon = useCallback(
    ({ node }: TreeRowContext) => {
      const operation = node.metadata?.kind === 'operation' ? operationOf(node) : undefined
      if (!operation) {
        const Icon = isText(node) ? BookOpen : FolderClosed
        return <Icon className="kre-oas-tree-folder" size={15} />
      }
      const protocol = viewerProtocolOf(operation.raw)
      return protocol === 'http' || protocol === 'sse' ? (
        <MethodLabel method={operation.method} inTree />
      ) : (
        <ProtocolMark protocol={protocol} />
      )
    },
    [operationOf],
  )

  const place = useRef<HTMLElement>(null)
  useFindKeys(place)

  return (
    <aside ref={place} className="kre-oas-sidebar" aria-label={text('API navigation')}>
      <header>
        <span>{text('API Reference')}</span>
        {version && <span className="kre-oas-badge">v{version}</span>}
      </header>
      <TreeView
        ref={treeRef}
        nodes={nodes}
        size="sm"
        searchable
        searchPlaceholder={text('Find anything')}
        defaultExpandDepth={2}
        labels={labels}
        renderIcon={renderIcon}
        onSelect={(node) => {
          // The introduction is tested before `isText`, since its name was translated above and
          // may no longer match a fragment of the document. A tag with children fits no branch, so
          // nothing is reported.
          const operation = node.metadata?.kind === 'operation' ? operationOf(node) : undefined
          if (operation) onSelect(operation)
          else if (node.id === introductionId) onSelectText()
          else if (isText(node)) onSelectText(asFragment(node.name))
        }}
      />
      <ServerSelector urls={server.serverUrls} value={server.serverUrl} onChange={server.onServerChange} />
    </aside>
  )
}

/** The browser finds only what is drawn, and most of a long document is not. Editors have a search of their own. */
function useFindKeys(place: RefObject<HTMLElement | null>) {
  useEffect(() => {
    function find(event: KeyboardEvent) {
      const isWanted = event.key.toLowerCase() === 'f' && (event.ctrlKey || event.metaKey) && !event.shiftKey
      // The target may be the window or the document, which have no `closest`; hence the second
      // `?.`.
      const isElsewhere = (event.target as Element).closest?.(
        '.monaco-editor, .cm-editor, [aria-modal="true"]',
      )
      // While the column is hidden, the keys stay with the browser, as they do when another
      // handler has already taken them.
      if (!isWanted || isElsewhere || event.defaultPrevented || !place.current?.checkVisibility()) return
      const field = place.current.querySelector('input')
      if (!field) return
      // Only now that a field is found: earlier, the reader could be left with no search at all.
      event.preventDefault()
      field.focus()
      // With the old search text selected, typing replaces it.
      field.select()
    }
    addEventListener('keydown', find)
    return () => removeEventListener('keydown', find)
  }, [place])
}
