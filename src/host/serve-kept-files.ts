import { randomUUID } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { answering } from './answering'
import type { Host } from './host'

/** What no file of this machine can have in its name. */
const forbidden = process.platform === 'win32' ? /[\\/:*?"<>|\0]/g : /[/\0]/g

/** Files that somebody chose in a browser on another machine, to be sent with requests from here. */
export function serveKeptFiles(host: Host): void {
  const folder = join(host.folder, 'chosen-files')
  const empty = () => rm(folder, { recursive: true, force: true })
  // A crash leaves them behind.
  const emptied = empty().catch(() => {})
  host.onShutdown(empty)

  host.handle('shell:keep-file', ({ name, data }) =>
    answering(async () => {
      await emptied
      const place = join(folder, randomUUID())
      await mkdir(place, { recursive: true, mode: 0o700 })
      // Servers see its name.
      const path = join(place, name.replace(forbidden, '_').slice(-200) || 'file')
      await writeFile(path, Buffer.from(data, 'base64'), { mode: 0o600 })
      return { path }
    }),
  )
}
