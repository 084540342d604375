import { randomBytes } from 'node:crypto'
import { constants, renameSync } from 'node:fs'
import { access, chmod, chown, open, readdir, realpath, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

export interface WriteOptions {
  /** Of a new file; an existing one keeps its own. */
  mode?: number
  /** Asked last, with nothing between the answer and the new text. False leaves the file as it is. */
  mayReplace?: () => boolean
}

/**
 * Writes a file whole or not at all: false when it may not be replaced any more. The text is written beside it and
 * renamed last, so a crash before that leaves the old file as it was. Links stay links, and an existing file keeps
 * its owner, group and mode; a new one is the user's alone unless `mode` says otherwise.
 */
export async function writeWhole(
  path: string,
  data: string | Uint8Array,
  { mode = 0o600, mayReplace = () => true }: WriteOptions = {},
): Promise<boolean> {
  const target = await realpath(path).catch(() => path)
  const old = await stat(target).catch(() => null)
  // A rename would also replace a file that its owner has protected from writing.
  if (old) await access(target, constants.W_OK)
  const draft = join(dirname(target), `${beginningOfDrafts(target)}${randomBytes(6).toString('hex')}.tmp`)
  try {
    const file = await open(draft, 'wx', mode)
    try {
      await file.writeFile(data)
      await file.sync()
    } finally {
      await file.close()
    }
    if (old) {
      const { uid, gid } = await stat(draft)
      if (old.uid !== uid || old.gid !== gid) await chown(draft, old.uid, old.gid)
      await chmod(draft, old.mode & 0o7777)
    }
    const replaced = await replace(draft, target, mayReplace)
    if (replaced) await syncFolder(dirname(target))
    else await rm(draft)
    return replaced
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}

const beginningOfDrafts = (path: string) => `.${basename(path).slice(0, 100)}.`

/** No draft is written for so long. */
const leftAfterMs = 60_000

/** Removes what a program has left beside a file that was ended while it wrote there. */
export async function removeLeftDrafts(path: string): Promise<void> {
  const target = await realpath(path)
  const folder = dirname(target)
  const beginning = beginningOfDrafts(target)
  for (const name of await readdir(folder)) {
    if (!name.startsWith(beginning) || !/^[\da-f]{12}\.tmp$/.test(name.slice(beginning.length))) continue
    const { mtimeMs } = await stat(join(folder, name))
    if (Date.now() - mtimeMs > leftAfterMs) await rm(join(folder, name))
  }
}

/** On Windows a virus scanner holds a new file for a moment, and whoever reads one holds it, too. */
const holdCodes = ['EPERM', 'EACCES', 'EBUSY']
const longestHoldMs = 2000

async function replace(draft: string, target: string, mayReplace: () => boolean): Promise<boolean> {
  const latest = performance.now() + longestHoldMs
  while (true) {
    if (!mayReplace()) return false
    try {
      renameSync(draft, target)
      return true
    } catch (error) {
      const isHeld =
        process.platform === 'win32' && holdCodes.includes((error as NodeJS.ErrnoException).code ?? '')
      if (!isHeld || performance.now() > latest) throw error
    }
    await pause(50)
  }
}

/** A power cut would else bring the old file back. */
export async function syncFolder(path: string) {
  try {
    const folder = await open(path)
    await folder.sync().finally(() => folder.close())
  } catch {
    // Windows knows no such thing, and the file is there in any case.
  }
}
