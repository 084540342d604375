import { join } from 'node:path'
import { answering } from '../answering'
import type { Host } from '../host'
import { readIfThere } from '../read-if-there'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'

/** The user's environments and variables: one text of the page, encrypted. */
export function serveVariables(host: Host): void {
  const path = join(host.folder, 'variables.sealed')

  host.handle('environment-storage:read', () =>
    answering(async () => {
      const sealed = await readIfThere(path)
      return { value: sealed && (await openVault(host.folder)).unseal(sealed) }
    }, 'The variables could not be read.'),
  )

  host.handle('environment-storage:write', ({ value }) =>
    answering(async () => {
      await writeWhole(path, (await openVault(host.folder)).seal(value))
    }, 'The variables could not be saved.'),
  )
}
