import { cpSync, existsSync, mkdirSync, renameSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'

/**
 * Where the browser keeps its profile. On Windows the data folder may follow its user from machine to machine, and a
 * profile is large and belongs to one of them.
 */
export function profileFolder(data: string): string {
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
