import type { Omission } from '../../review/model/records'
import type { CodeState } from './code-state'
import type { Project } from './project'

/** What git lists as changed, although the code on the disk is that of the commit. */
export async function changedInIndexOnly(
  { files, repository }: Project,
  commit: CodeState,
): Promise<Record<string, Omission>> {
  const index = await repository!.index()
  const found: Record<string, Omission> = {}
  for (const [path, { mode, id, size, isInConflict }] of index) {
    const isThere = commit.ids.has(path)
    if (isInConflict || commit.ids.get(path) !== id || commit.modes.get(path) !== mode) {
      found[path] = { status: isThere ? 'modified' : 'added', reason: 'staged' }
    } else if (size > 0 && mode.startsWith('100')) {
      // Git believes a size without reading, also where it would turn the line ends into its own.
      const now = files.get(path)?.stamp.split(':', 1)[0]
      if (now !== undefined && Number(now) !== size) found[path] = { status: 'modified', reason: 'lineEnds' }
    }
  }
  for (const path of commit.ids.keys()) {
    if (!index.has(path)) found[path] = { status: 'deleted', reason: 'staged' }
  }
  return found
}
