import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { errorText } from '../../base/error-text'
import type { TerminalStart } from '../../bridge/services/terminal'
import type { Host } from '../host'
import { Terminal } from './terminal'

/** The terminal of the bottom panel. Its shell outlives the page and ends with the program. */
export function serveTerminal(host: Host, activePath: () => Promise<string | null>): void {
  const terminal = new Terminal({
    onData: (data) => host.broadcast('terminal:data', { data }),
    onExit: (end) => host.broadcast('terminal:exit', end),
  })
  host.onShutdown(() => terminal.end())

  async function start({ cwd }: { cwd?: string }): Promise<TerminalStart> {
    try {
      await terminal.start(cwd ?? (await usualFolder()))
    } catch (error) {
      return { started: false, error: errorText(error) }
    }
    return { started: true }
  }
  /** Where the user's document lies. */
  async function usualFolder(): Promise<string> {
    const path = await activePath()
    const folder = path && dirname(path)
    const exists = folder && (await stat(folder).catch(() => null))?.isDirectory()
    return exists ? folder : homedir()
  }

  /** Whoever opens the terminal types at once: that waits for the shell. */
  let started: Promise<unknown> = Promise.resolve()
  const open = (ask: { cwd?: string }) => {
    const answer = start(ask)
    started = answer
    return answer
  }
  host.handle('terminal:start', async (ask) => {
    const { isAlive } = terminal
    const answer = await open(ask)
    if (isAlive && ask.isNewScreen) terminal.redraw()
    return answer
  })
  // A shell that a command has started meanwhile must live on.
  host.handle('terminal:restart', open)
  host.handle('terminal:write', async ({ data }) => {
    await started
    terminal.write(data)
  })
  host.handle('terminal:run', async ({ command }) => {
    await started
    return { busyWith: await terminal.run(command) }
  })
  host.handle('terminal:resize', ({ cols, rows }) => terminal.resize(cols, rows))
  host.handle('terminal:test-program', () => join(import.meta.dirname, '../page/specprobe/specprobe.mjs'))
}
