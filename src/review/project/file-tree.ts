/*
 * Builds a nested, sorted tree from a flat list of paths. Folders are made on demand and found
 * again through a map by path; sorting waits until all items are in.
 */
import type { TreeMetadata, TreeNode } from '../../base/tree'
import type { FileChange } from '../model/records'

export interface FileTreeMetadata extends TreeMetadata {
  test?: boolean
  status?: FileChange['status']
}

export type FileTreeNode = TreeNode<FileTreeMetadata>

export interface FileTreeItem extends FileTreeMetadata {
  path: string
}

const byName = new Intl.Collator(undefined, { sensitivity: 'base' })

/** Folders before files, each by name. The id of a node is its path. */
export function buildFileTree(items: readonly FileTreeItem[]): FileTreeNode[] {
  const root: FileTreeNode = { id: '', name: '', children: [] }
  const folders = new Map([['', root]])
  const folderOf = (path: string): FileTreeNode => {
    const known = folders.get(path)
    if (known) return known
    const at = path.lastIndexOf('/')
    const folder: FileTreeNode = { id: path, name: path.slice(at + 1), children: [] }
    folders.set(path, folder)
    // Climbs until a known folder is met: 'a/b' asks for 'a', which asks for '', the root that is
    // in the map from the start.
    folderOf(path.slice(0, Math.max(0, at))).children!.push(folder)
    return folder
  }
  for (const { path, ...metadata } of items) {
    const segments = path.split('/').filter(Boolean)
    const name = segments.pop()
    if (name === undefined) continue
    const id = [...segments, name].join('/')
    folderOf(segments.join('/')).children!.push({ id, name, metadata })
  }
  for (const folder of folders.values()) {
    folder.children!.sort(
      (a, b) => Number(!a.children) - Number(!b.children) || byName.compare(a.name, b.name),
    )
  }
  return root.children!
}
