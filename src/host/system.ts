import { type SpawnOptions, spawn } from 'node:child_process'
import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { escapeHtml } from '../base/escape-html'

/** Opens web addresses, files and folders with what the system has for them. No shell sees the text. */
export const openExternal = async (url: string): Promise<boolean> => {
  if (!URL.canParse(url) || !['http:', 'https:', 'mailto:'].includes(new URL(url).protocol)) return false
  return openWithSystem(new URL(url).href)
}

/**
 * Opens an address with a key in it. On macOS all users see what a program was started with: there it is a page in a
 * folder of our own that leads on. On Linux the server knows its user, and Windows shows such things to nobody else.
 */
export async function openUnseen(url: string): Promise<boolean> {
  if (process.platform !== 'darwin') return openExternal(url)
  const page = join(await mkdtemp(join(tmpdir(), 'korrindal-')), 'open.html')
  await writeFile(page, `<meta http-equiv="refresh" content="0;url=${escapeHtml(url)}">`, { mode: 0o600 })
  return openWithSystem(page)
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

/** A program that fails says so sooner; one that shows something may stay open for as long as the user likes. */
const failsWithinMs = 3000

const run = (command: string, args: string[], options: SpawnOptions = {}) =>
  new Promise<boolean>((resolve) => {
    const child = spawn(command, args, { detached: true, stdio: 'ignore', ...options })
    child.once('error', () => resolve(false))
    // On Windows their codes mean nothing.
    child.once('exit', (code) => resolve(code === 0 || process.platform === 'win32'))
    child.once('spawn', () => {
      child.unref()
      setTimeout(() => resolve(true), failsWithinMs).unref()
    })
  })
