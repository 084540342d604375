import type { FolderEntry } from '../../bridge/services/shell'

const byName = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** Folders first; files only of the wanted kinds, and none where a folder is asked for. */
export function visibleEntries(entries: FolderEntry[], extensions: string[] | 'folders-only'): FolderEntry[] {
  const wanted = (entry: FolderEntry) =>
    entry.folder ||
    (extensions !== 'folders-only' &&
      (extensions.length === 0 || extensions.includes(entry.name.split('.').at(-1)!.toLowerCase())))
  return entries
    .filter(wanted)
    .sort((a, b) => Number(b.folder) - Number(a.folder) || byName.compare(a.name, b.name))
}

/** The folders on the way to `path`, the root first: a disk, or what a server shares. */
export function ancestors(path: string): { name: string; path: string }[] {
  const disk = /^(?:[a-z]:|\\\\[^\\]+\\[^\\]+)/i.exec(path)?.[0]
  const separator = disk ? '\\' : '/'
  const root = (disk ?? '') + separator
  const steps = path.slice(root.length).split(separator).filter(Boolean)
  return [
    { name: disk ?? '/', path: root },
    ...steps.map((name, index) => ({ name, path: root + steps.slice(0, index + 1).join(separator) })),
  ]
}

export const isAbsolute = (text: string) => /^(\/|[a-z]:[\\/]|\\\\)/i.test(text)
export const parentPath = (path: string) => /^.*[\\/]/s.exec(path)?.[0]
export const joinPath = (folder: string, name: string) =>
  folder.endsWith('/') || folder.endsWith('\\')
    ? folder + name
    : folder + (folder.includes('\\') ? '\\' : '/') + name
