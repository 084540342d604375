import { readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../base/error-text'
import { isRecord, type JsonObject } from '../../base/record'
import type { Host } from '../host'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'
import { sealSecrets, unsealSecrets } from './secrets'

/** The user's settings: one record, written whole. */
export function serveSettings(host: Host): void {
  host.handle('app-settings:read', async () => {
    try {
      return { success: true, config: await readSettings(host.folder) }
    } catch (error) {
      // A record that can't be read now may be readable later: the page must not take it for an empty one.
      return { success: false, error: `The settings could not be read. ${errorText(error)}` }
    }
  })

  host.handle('app-settings:write', async ({ config }) => {
    try {
      const sealed = sealSecrets(config, await openVault(host.folder))
      await writeWhole(pathIn(host.folder), `${JSON.stringify(sealed, null, 2)}\n`)
      return { success: true }
    } catch (error) {
      return { success: false, error: `The settings could not be saved. ${errorText(error)}` }
    }
  })

  host.handle('app-settings:pick-file', async ({ title, filters }, caller) => {
    const paths = await host.ask(caller, { kind: 'open-files', title, filters, multiple: false })
    return paths?.[0] ? { success: true, filePath: paths[0] } : { success: true, canceled: true }
  })
}

const pathIn = (folder: string): string => join(folder, 'settings.json')

/** The stored settings with their secrets, or null when nothing is stored. */
export async function readSettings(folder: string): Promise<JsonObject | null> {
  const stored = await readRecord(pathIn(folder))
  return stored && unsealSecrets(stored, await openVault(folder))
}

/** Null when nothing is stored. A damaged file is set aside, where its owner can still look at it. */
async function readRecord(path: string): Promise<JsonObject | null> {
  const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })
  if (text === null) return null
  try {
    const record: unknown = JSON.parse(text)
    if (isRecord(record)) return record
  } catch {
    // Set aside below.
  }
  await rename(path, `${path}.damaged-${Date.now()}`)
  return null
}
