/*
 * Lists folders and creates new ones for a file chooser, turning disk errors into answers with a
 * readable reason and the error code. A listing reads the folder, looks at each visible name, and
 * adds shortcuts to places that exist. One unreadable entry is left out, while a folder that
 * cannot be read fails the whole listing. Checks of places run against a time limit and share the
 * map `asked`, so a slow drive neither holds up a listing nor collects repeated questions.
 */
import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { errorText } from '../base/error-text'
import type { Failure } from '../bridge/answers'
import type { FolderEntry, FolderListing } from '../bridge/services/shell'
import type { Host } from './host'

/** What a file chooser shows of the disk. */
export function serveFolders(host: Host): void {
  host.handle('shell:list-folder', async ({ path }) => {
    try {
      return { success: true, listing: await listFolder(path ?? homedir()) }
    } catch (error) {
      return failure(error)
    }
  })
  host.handle('shell:create-folder', async ({ parent, name }) => {
    // `basename` gives back just the last part, so 'a/b' becomes 'b' and differs from the name.
    // '..' is its own basename and must be named here, or the join would lead out of `parent`.
    if (!name.trim() || basename(name) !== name || name === '..') {
      return { success: false, error: 'A folder name is one name without slashes.' }
    }
    try {
      const path = join(parent, name)
      // Not recursive on purpose of the answers: a missing parent gives ENOENT and a taken name
      // EEXIST, where a recursive call would succeed on an existing folder.
      await mkdir(path)
      return { success: true, path }
    } catch (error) {
      return failure(error)
    }
  })
}

async function listFolder(path: string): Promise<FolderListing> {
  const folder = resolve(path)
  const names = await readdir(folder)
  const entries = await Promise.all(
    names.filter((name) => !name.startsWith('.')).map((name) => look(folder, name)),
  )
  // The `dirname` of a root is the root itself, which is how the top is recognised and gets null.
  const parent = dirname(folder)
  return {
    path: folder,
    parent: parent === folder ? null : parent,
    entries: entries.filter((entry) => entry !== null),
    places: await places(),
  }
}

async function look(folder: string, name: string): Promise<FolderEntry | null> {
  const path = join(folder, name)
  try {
    // `stat` follows links, so a link to a folder counts as a folder and can be opened.
    const found = await stat(path)
    return {
      name,
      path,
      folder: found.isDirectory(),
      sizeBytes: found.size,
      modifiedAt: found.mtimeMs,
    }
  } catch {
    return null // a broken link, or gone since the folder was read
  }
}

async function places(): Promise<FolderListing['places']> {
  const home = homedir()
  // Where a cloud drive keeps desktop and documents, those in the home folder are gone.
  const homes = [home, ...(process.env.OneDrive ? [process.env.OneDrive] : [])]
  const known = ['Desktop', 'Documents', 'Downloads', 'Projects'].flatMap((name) =>
    homes.map((folder) => ({ name, path: join(folder, name) })),
  )
  const disks =
    process.platform === 'win32'
      ? [...'CDEFGHIJKLMNOPQRSTUVWXYZ'].map((letter) => ({ name: `${letter}:`, path: `${letter}:\\` }))
      : [{ name: '/', path: '/' }]
  // The `basename` of '/' is empty, so a home at the root is shown by its path.
  const wanted = [{ name: basename(home) || home, path: home }, ...known, ...disks]
  // A pause that wins the race yields undefined, which drops the place just as false does. The
  // checks run side by side, so even 33 places on Windows (home, 4 names in 2 homes, 24 letters)
  // wait about half a second together, not one after another.
  const there = await Promise.all(wanted.map(({ path }) => Promise.race([isFolder(path), pause(patienceMs)])))
  return wanted.filter((_, index) => there[index])
}

/** A network drive that is away answers after half a minute. */
const patienceMs = 500
/** Each question takes one of the few threads that read the disk until it is answered, so none is asked twice. */
const asked = new Map<string, Promise<boolean>>()

function isFolder(path: string): Promise<boolean> {
  // The entry is removed once the disk has answered, not when the race is lost. A listing made
  // meanwhile joins the open question, and one made later asks afresh.
  const answer =
    asked.get(path) ??
    stat(path)
      .then(
        (found) => found.isDirectory(),
        () => false,
      )
      .finally(() => asked.delete(path))
  asked.set(path, answer)
  return answer
}

const failure = (error: unknown): Failure => ({
  success: false,
  error: reason(error),
  code: (error as NodeJS.ErrnoException).code,
})

function reason(error: unknown): string {
  switch ((error as NodeJS.ErrnoException).code) {
    case 'EACCES':
    case 'EPERM':
      return 'You have no permission to use this folder.'
    case 'ENOENT':
      return 'This folder does not exist.'
    case 'ENOTDIR':
      return 'This is a file, not a folder.'
    case 'EEXIST':
      return 'There is already something of that name.'
    default:
      return errorText(error)
  }
}
