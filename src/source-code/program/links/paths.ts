/** The path that `relative` names from within a folder, be it beside the project: `../core/shop.csproj`. */
export function resolved(folder: string, relative: string): string {
  const parts = relative.startsWith('/') ? [] : folder.split('/').filter(Boolean)
  for (const part of relative.split('/')) {
    if (part === '..' && parts.length > 0 && parts.at(-1) !== '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  return parts.join('/')
}

/** The same; undefined when it leads out of the project. */
export function joined(folder: string, relative: string): string | undefined {
  const path = resolved(folder, relative)
  return /^\.\.(?:\/|$)/.test(path) && !folder.startsWith('../') ? undefined : path
}

export const folderOf = (path: string): string => path.slice(0, Math.max(path.lastIndexOf('/'), 0))

/** Each folder that a path stands in, the nearest first; the last is the project's own. */
export function* foldersAbove(path: string): Generator<string> {
  for (let folder = folderOf(path); ; folder = folderOf(folder)) {
    yield folder
    if (!folder) return
  }
}

export const within = (folder: string, path: string): string => (folder ? `${folder}/${path}` : path)

/** How many folders two files have in common. */
export function sharedFolders(one: string, other: string): number {
  const [own, parts] = [one.split('/').slice(0, -1), other.split('/').slice(0, -1)]
  const at = own.findIndex((part, index) => part !== parts[index])
  return at < 0 ? own.length : at
}
