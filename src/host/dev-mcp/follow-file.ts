import { type StatsListener, unwatchFile, watchFile } from 'node:fs'

const intervalMs = 500

/** Calls after each change of a file, until somebody calls what it answers. */
export function followFile(path: string, onChange: () => Promise<void>): () => void {
  const listener: StatsListener = () => {
    // Half a text changes nothing: the next change may make it whole.
    onChange().catch(() => {})
  }
  watchFile(path, { interval: intervalMs, persistent: false }, listener)
  return () => unwatchFile(path, listener)
}
