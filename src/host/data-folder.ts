/*
 * Finds the absolute path of the data folder; an empty KORRINDAL_HOME counts as none, and a
 * relative one starts at the working directory.
 */
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

/** Where everything that belongs to the user lies. KORRINDAL_HOME moves it. */
export const dataFolder = (home = process.env.KORRINDAL_HOME): string => resolve(home || usualFolder())

function usualFolder(): string {
  switch (process.platform) {
    case 'darwin':
      return join(homedir(), 'Library/Application Support/Korrindal')
    case 'win32':
      return join(process.env.APPDATA ?? join(homedir(), 'AppData/Roaming'), 'Korrindal')
    // Linux and whatever else is neither macOS nor Windows.
    default:
      return join(process.env.XDG_DATA_HOME ?? join(homedir(), '.local/share'), 'korrindal')
  }
}
