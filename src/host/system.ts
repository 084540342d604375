import { type SpawnOptions, spawn } from 'node:child_process'
import { dirname } from 'node:path'

/** Opens web addresses, files and folders with what the system has for them. No shell sees the text. */
export const openExternal = async (url: string): Promise<boolean> => {
  if (!URL.canParse(url) || !['http:', 'https:', 'mailto:'].includes(new URL(url).protocol)) return false
  return openWithSystem(new URL(url).href)
}

export const openWithSystem = (target: string): Promise<boolean> => {
  switch (process.platform) {
    case 'darwin':
      return run('open', [target])
    case 'win32':
      return run('rundll32', ['url.dll,FileProtocolHandler', target])
    default:
      return run('xdg-open', [target])
  }
}

export const revealInFileManager = (path: string): Promise<boolean> => {
  switch (process.platform) {
    case 'darwin':
      return run('open', ['-R', path])
    case 'win32':
      // Quotes of its own kind, which Node would escape; a path there holds none.
      return run('explorer', [`/select,"${path}"`], { windowsVerbatimArguments: true })
    default:
      return run('xdg-open', [dirname(path)])
  }
}

/** True once the program has started: a viewer stays open for as long as the user likes. */
const run = (command: string, args: string[], options: SpawnOptions = {}) =>
  new Promise<boolean>((resolve) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore', ...options })
    child.once('error', () => resolve(false))
    child.once('spawn', () => {
      child.unref()
      resolve(true)
    })
  })
