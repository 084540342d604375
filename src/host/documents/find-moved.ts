import { readdir, readFile, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { hashOf } from './disk-text'

/** What tells a file under another name. */
export interface Seen {
  /** The file and the folders above it, as the disk knows them: a new name changes none of them. */
  trail: string[]
  hash: string
  size: number
  /** What the API is called, by which a file is known that was moved and changed at once. */
  title?: string
  /** Where it was before: who goes back to another branch finds it there. */
  places: string[]
  /** When it was last seen there, in milliseconds since 1970. */
  at?: number
}

/** Folders with more in them are no place where somebody keeps a project. */
const mostNeighbours = 1000

export async function seeFile(
  path: string,
  { hash, bytes }: { hash: string; bytes: Buffer },
  places: string[] = [],
): Promise<Seen> {
  const at = Date.now()
  const trail: string[] = []
  for (let place = path; trail.length === 0 || place !== dirname(place); place = dirname(place))
    trail.push((await markOf(place)) ?? '')
  // What stands there while this file stands here is another one.
  const isFree = await Promise.all(places.map(async (place) => !(await markOf(place))))
  return {
    trail,
    hash,
    size: bytes.length,
    title: titleIn(bytes),
    at,
    places: places.filter((_, index) => isFree[index]),
  }
}

/** A description begins with it. */
const titleIn = (bytes: Buffer): string | undefined =>
  /\btitle["']?\s*:\s*["']?([^"',}\r\n]+)/.exec(bytes.toString('utf8', 0, 4096))?.[1]?.trim()

/** Where a file is that is gone from its place: beside it when it or a folder got another name, else at an earlier one. */
export async function findMoved(path: string, seen: Seen): Promise<string | undefined> {
  const renamed = await findRenamed(path, seen)
  if (renamed) return renamed
  for (const place of seen.places) if (await markOf(place)) return place
  return undefined
}

async function findRenamed(path: string, seen: Seen): Promise<string | undefined> {
  const below: string[] = []
  let gone = path
  while (!(await markOf(dirname(gone)))) {
    if (gone === dirname(gone)) return undefined
    below.unshift(basename(gone))
    gone = dirname(gone)
  }
  const isFile = below.length === 0
  // Editors leave copies of their own beside a file.
  const isWanted = (name: string) => !isFile || /\.(ya?ml|json)$/i.test(name)
  const neighbours = (await readdir(dirname(gone)).catch(() => [])).filter(isWanted)
  const same: string[] = []
  /** Below another folder, by the same name: who renames that may have changed the file as well. */
  const edited: string[] = []
  for (const name of neighbours.slice(0, mostNeighbours)) {
    const renamed = join(dirname(gone), name)
    const candidate = join(renamed, ...below)
    const found = await stat(candidate).catch(() => undefined)
    if (!found?.isFile()) continue
    if ((await markOf(renamed)) === seen.trail[below.length]) return candidate
    // A copy that lay there while the file was in its place is another one.
    if (found.ctimeMs < (seen.at ?? 0)) continue
    if (isFile && found.size !== seen.size) continue
    const bytes = await readFile(candidate)
    if (hashOf(bytes) === seen.hash) same.push(candidate)
    else if (!isFile && seen.title && titleIn(bytes) === seen.title) edited.push(candidate)
  }
  // Of several nobody can tell which one it is.
  const [only, ...others] = same.length > 0 ? same : edited
  return others.length === 0 ? only : undefined
}

/** A disk soon gives the number of a deleted file to another, but not the time of its making. */
async function markOf(path: string): Promise<string | undefined> {
  const found = await stat(path).catch(() => undefined)
  return found && `${found.ino} ${found.birthtimeMs}`
}
