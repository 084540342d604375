import { copyFile, rename, rm } from 'node:fs/promises'
import type { Host } from '../host/host'

/** Asks where a downloaded file should lie and moves it there; without an answer it goes. */
export async function saveDownload(host: Host, path: string, name: string): Promise<void> {
  const [caller] = host.windows
  const chosen =
    caller && (await host.ask(caller, { kind: 'save-file', title: 'Save file', filters: [], name }))
  // Another disk can't be reached by renaming.
  if (chosen?.[0]) await rename(path, chosen[0]).catch(() => copyFile(path, chosen[0]!))
  await rm(path, { force: true })
}
