import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../base/error-text'
import type { Host } from '../host'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'

/** The user's environments and variables: one text of the page, encrypted. */
export function serveVariables(host: Host): void {
  const path = join(host.folder, 'variables.sealed')

  host.handle('environment-storage:read', async () => {
    try {
      const sealed = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
        if (error.code === 'ENOENT') return null
        throw error
      })
      return { success: true, value: sealed && (await openVault(host.folder)).unseal(sealed) }
    } catch (error) {
      // Never taken for an empty store: the page would write over it.
      return { success: false, error: `The variables could not be read. ${errorText(error)}` }
    }
  })

  host.handle('environment-storage:write', async ({ value }) => {
    try {
      await writeWhole(path, (await openVault(host.folder)).seal(value))
      return { success: true }
    } catch (error) {
      return { success: false, error: `The variables could not be saved. ${errorText(error)}` }
    }
  })
}
