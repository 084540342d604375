import type { FileChange } from '../model/records'

/** The part of a project that a changed file belongs to: its folder, down to the second or third. */
export function changeModuleOf(path: string): string {
  const folders = path.split('/').slice(0, -1)
  return folders.slice(0, folders[0] === 'src' ? 3 : 2).join('/') || '/'
}

/** The same for the whole project, in larger parts. */
export function structureModuleOf(path: string): string {
  const folders = path.split('/').slice(0, -1)
  return folders.slice(0, folders[0] === 'src' ? 2 : 1).join('/') || '/'
}

/** How many lines went and came. */
export const changedLines = (
  changes: readonly FileChange[],
): { old: number; current: number; all: number } => {
  const hunks = changes.flatMap((change) => change.hunks)
  const old = hunks.reduce((sum, { oldCount }) => sum + oldCount, 0)
  const current = hunks.reduce((sum, { newCount }) => sum + newCount, 0)
  return { old, current, all: old + current }
}
