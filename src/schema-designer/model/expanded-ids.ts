import type { SchemaPath } from './paths'

/** The id of a row: its path as one text. */
export const pathId = (path: SchemaPath): string => path.map(escaped).join('/')

const escaped = (key: string): string =>
  /[~/]/.test(key) ? key.replaceAll('~', '~0').replaceAll('/', '~1') : key

const isAtOrBelow = (id: string, ancestor: string) => id === ancestor || id.startsWith(`${ancestor}/`)

/** Without the row and all below it. */
export function pruneExpandedIds(ids: ReadonlySet<string>, path: SchemaPath): ReadonlySet<string> {
  const gone = pathId(path)
  const kept = [...ids].filter((id) => !isAtOrBelow(id, gone))
  return kept.length === ids.size ? ids : new Set(kept)
}

/** The row and all below it under their new path. */
export function renameExpandedIds(
  ids: ReadonlySet<string>,
  oldPath: SchemaPath,
  newPath: SchemaPath,
): ReadonlySet<string> {
  const old = pathId(oldPath)
  const renamed = pathId(newPath)
  if (old === renamed || ![...ids].some((id) => isAtOrBelow(id, old))) return ids
  return new Set([...ids].map((id) => (isAtOrBelow(id, old) ? renamed + id.slice(old.length) : id)))
}
