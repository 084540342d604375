import { type StatsListener, unwatchFile, watchFile } from 'node:fs'

const intervalMs = 500

/** Calls after each change of a file, until it answers that nobody wants to know any more. */
export function followFile(path: string, onChange: () => Promise<boolean>): void {
  const listener: StatsListener = async () => {
    // Half a text changes nothing: the next change may make it whole.
    if (!(await onChange().catch(() => true))) unwatchFile(path, listener)
  }
  watchFile(path, { interval: intervalMs, persistent: false }, listener)
}
