import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** Where everything that belongs to the user lies. KORRINDAL_HOME moves it. */
export function dataFolder(home = process.env.KORRINDAL_HOME): string {
  const folder = resolve(home || usualFolder())
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}

function usualFolder(): string {
  switch (process.platform) {
    case 'darwin':
      return join(homedir(), 'Library/Application Support/Korrindal')
    case 'win32':
      return join(process.env.APPDATA ?? join(homedir(), 'AppData/Roaming'), 'Korrindal')
    default:
      return join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local/share'), 'korrindal')
  }
}
