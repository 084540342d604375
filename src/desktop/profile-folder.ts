import { createHash } from 'node:crypto'
import { cpSync, existsSync, lstatSync, mkdirSync, renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join, relative } from 'node:path'

/**
 * Where the browser may keep its profile, the usual place first. One that the system shuts in sees no hidden folders and
 * little outside the user's home; what it has kept elsewhere since then is there again at the next start.
 */
export function profileFolders(data: string): string[] {
  const name = `window-${createHash('sha256').update(data).digest('hex').slice(0, 8)}`
  const visible = join(homedir(), 'Korrindal', name)
  return existsSync(visible) ? [visible] : [profileFolder(data), visible]
}

/**
 * A browser claims its profile before it answers. One that can't use ours takes its user's own, and says nothing.
 *
 * @param since when it was started: one that crashed leaves its claim behind
 */
export function isClaimed(profile: string, since: number): boolean {
  if (process.platform === 'win32') return existsSync(join(profile, 'lockfile'))
  // A link that leads nowhere. The system's clock for files ticks more slowly.
  const claim = lstatSync(join(profile, 'SingletonLock'), { throwIfNoEntry: false })
  return claim !== undefined && claim.ctimeMs > since - 100
}

/**
 * On Windows the data folder may follow its user from machine to machine, and a
 * profile is large and belongs to one of them.
 */
function profileFolder(data: string): string {
  const { APPDATA, LOCALAPPDATA } = process.env
  const inside = join(data, 'window')
  const isRoaming = process.platform === 'win32' && APPDATA && LOCALAPPDATA && data.startsWith(APPDATA)
  if (!isRoaming) return inside
  const local = join(LOCALAPPDATA, relative(APPDATA, data), 'window')
  // Earlier versions had it with the data, and the page's work in it.
  if (existsSync(inside) && !existsSync(local)) move(inside, local)
  return local
}

function move(from: string, to: string) {
  mkdirSync(dirname(to), { recursive: true })
  try {
    renameSync(from, to)
  } catch {
    // Roaming folders can lie on a server.
    cpSync(from, to, { recursive: true })
  }
}
