/*
 * Shows the project's name, a button to choose another, and its files as a searchable tree. The
 * list comes from the changes under review or from all files of the snapshot, and becomes nodes
 * through buildFileTree. Selection runs both ways: a click opens the file in the review view, and
 * a file opened elsewhere is located in the tree. Folders that appear later are opened without
 * touching those the user has closed.
 */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { collectExpandableIds, findTreeNode } from '../../base/tree'
import { isOwnWindow } from '../../platform/is-desktop'
import { tellFailure } from '../../platform/tell-failure'
import { AppLogo } from '../../ui-kit/app-logo'
import { Button } from '../../ui-kit/button'
import { copyText } from '../../ui-kit/copy-text'
import { Copy, Folder, FolderOpen } from '../../ui-kit/icons'
import { SegmentedControl } from '../../ui-kit/segmented-control'
import { TreeView, type TreeViewHandle } from '../../ui-kit/tree/tree-view'
import { useTreeLabels } from '../../ui-kit/tree/use-tree-labels'
import { BackLink } from '../back-link'
import { FileKindIcon } from '../file-kind-icon'
import type { ProjectSnapshot } from '../model/records'
import { useQualityStore } from '../quality-store'
import { openFile, useReviewView } from '../workbench/review-view'
import { FileMarks } from './file-marks'
import { buildFileTree, type FileTreeItem, type FileTreeMetadata, type FileTreeNode } from './file-tree'
import { projectName } from './project-name'
import { useReviewProject } from './review-project'
import './project-sidebar.css'

/** The open project and its files. */
export function ProjectSidebar({ foot }: { foot: ReactNode }) {
  const { t } = useTranslation()
  const chosen = useQualityStore((state) => state.snapshot)
  // Together with loading this locks the button, since the host takes one project operation at a
  // time.
  const isBusy = useQualityStore(({ scanning, verifying }) => scanning || verifying)
  const loading = useReviewProject((state) => state.loading)
  // The snapshot under review goes first: while another project is being opened, its first changes
  // are on view before the quality store names it.
  const snapshot = useReviewProject((state) => state.snapshot) ?? chosen
  return (
    <aside className="kr-project-sidebar">
      <BackLink />
      <header>
        {snapshot ? (
          <h1 title={snapshot.root}>
            <Folder />
            <bdi>{projectName(snapshot.root)}</bdi>
          </h1>
        ) : (
          <h1>
            <AppLogo />
            Korrindal
          </h1>
        )}
        <Button
          size="xs"
          variant="ghost"
          leadingIcon={<FolderOpen />}
          disabled={loading || isBusy}
          onClick={() => void useQualityStore.getState().choose()}
        >
          {t(snapshot ? 'qualityReview.switchProject' : 'quality.choose')}
        </Button>
      </header>
      {snapshot && <ProjectFiles snapshot={snapshot} />}
      {foot}
    </aside>
  )
}

function ProjectFiles({ snapshot }: { snapshot: ProjectSnapshot }) {
  const { t } = useTranslation()
  const [scope, setScope] = useState<'changed' | 'all'>('changed')
  const workspace = useReviewProject((state) => state.workspace)
  const loading = useReviewProject((state) => state.loading)
  // Omitted files follow the changes, so they are listed too, with a status where one is known.
  // Before a workspace is there the list of changes is empty and the text below stands in for the
  // tree. Only the list of all files carries the test mark.
  const items = useMemo(
    (): FileTreeItem[] =>
      scope === 'changed'
        ? [
            ...(workspace?.changes ?? []).map(({ path, status }) => ({ path, status })),
            ...(workspace?.omitted ?? []).map((path) => ({
              path,
              status: workspace!.omissions?.[path]?.status,
            })),
          ]
        : snapshot.files.map(({ path, test }) => ({ path, test })),
    [scope, workspace, snapshot],
  )
  // The key joins root and scope, so another project or scope mounts a new tree with its own
  // expansion and selection. Changed items under the same key reach the mounted tree, which keeps
  // its state.
  return (
    <>
      <SegmentedControl
        fluid
        ariaLabel={t('quality.views')}
        value={scope}
        options={[
          { value: 'all', label: t('quality.scopeAll') },
          { value: 'changed', label: t('quality.scopeChanged') },
        ]}
        onValueChange={(value) => setScope(value as typeof scope)}
      />
      {items.length > 0 ? (
        <ProjectFileTree key={`${snapshot.root} ${scope}`} items={items} isOpen={scope === 'changed'} />
      ) : (
        <p>{t(loading ? 'qualityReview.scanning' : 'quality.changedEmpty')}</p>
      )}
    </>
  )
}

interface ProjectFileTreeProps {
  items: readonly FileTreeItem[]
  /** Whether all folders are open at first. */
  isOpen: boolean
}

/**
 * The open state given here counts at the first mount; afterwards the tree keeps its own
 * expansion, and the effects below reach it through the ref.
 */
function ProjectFileTree({ items, isOpen }: ProjectFileTreeProps) {
  const { t } = useTranslation()
  const labels = useTreeLabels()
  const tree = useRef<TreeViewHandle<FileTreeMetadata>>(null)
  const nodes = useMemo(() => buildFileTree(items), [items])
  /** Nobody has asked for the file that lies behind an overview. */
  const shown = useReviewView(({ panel, selected }) => (panel === 'source' ? selected : ''))

  // Brings the file on view into sight in the tree. It also runs when the nodes change, so a file
  // that is opened before it is listed is located once it appears.
  useEffect(() => {
    if (shown === tree.current!.getSelectedNode()?.id) return
    // The file may be absent from this scope, such as an unchanged one in the list of changes, and
    // an empty id matches no node.
    if (findTreeNode(nodes, shown)) tree.current!.locateNode(({ id }) => id === shown)
  }, [shown, nodes])

  // Folders that an agent has just made open like the others.
  const known = useRef<ReadonlySet<string>>(new Set(isOpen ? collectExpandableIds(nodes) : []))
  // Compares the folders with those of the run before. If 'src' was known and 'src' and 'docs' are
  // there now, only 'docs' is opened, and a closed 'src' stays closed. The first run adds nothing,
  // because the ref starts with the same folders.
  useEffect(() => {
    if (!isOpen) return
    const folders = collectExpandableIds(nodes)
    const added = folders.filter((id) => !known.current.has(id))
    // Replaced, not extended: a folder that vanishes and comes back counts as new and is opened
    // again.
    known.current = new Set(folders)
    const { getExpandedIds, setExpandedIds } = tree.current!
    // The present ids are passed along because the call sets the whole list of open folders.
    if (added.length > 0) setExpandedIds([...getExpandedIds(), ...added])
  }, [nodes, isOpen])

  // The id of a node is its full path, which is what the review view expects; the name alone would
  // be ambiguous.
  const select = ({ id }: FileTreeNode) => openFile(id)
  return (
    <TreeView<FileTreeMetadata>
      ref={tree}
      nodes={nodes}
      size="sm"
      searchable
      searchPlaceholder={t('quality.searchFiles')}
      labels={{ ...labels, searchTree: t('quality.searchFiles'), noResults: t('quality.searchEmpty') }}
      defaultExpandDepth={isOpen ? Number.POSITIVE_INFINITY : 2}
      virtualized
      onSelect={select}
      renderIcon={renderIcon}
      renderSuffix={renderSuffix}
      contextMenuItems={(node) => [
        ...(node.children
          ? []
          : [
              {
                label: t('quality.contextOpen'),
                icon: <FolderOpen />,
                onClick: () => select(node),
              },
            ]),
        ...(isOwnWindow()
          ? [
              {
                label: t('quality.revealInFolder'),
                icon: <Folder />,
                // The menu has this entry only in the app's own window, which is what the
                // assertion on the bridge relies on.
                onClick: () => void tellFailure(window.qualityApi!.revealFile(node.id)),
              },
            ]
          : []),
        { label: t('quality.copyPath'), icon: <Copy />, onClick: () => void copyText(node.id) },
      ]}
    />
  )
}

/**
 * Missing children mark a file. Both renderers stand outside the component, so they stay the same
 * functions from one render to the next.
 */
const renderIcon = ({ node, isExpanded }: { node: FileTreeNode; isExpanded: boolean }) => {
  if (!node.children) return <FileKindIcon path={node.name} />
  return <span className="kre-tree-nodeIcon">{isExpanded ? <FolderOpen /> : <Folder />}</span>
}

/**
 * Only files get marks; buildFileTree gives folders no metadata.
 */
const renderSuffix = ({ node }: { node: FileTreeNode }) =>
  node.children ? null : <FileMarks path={node.id} {...node.metadata} />
