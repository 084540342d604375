import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord, type JsonObject } from '../../base/record'
import { answering, answeringWrite } from '../answering'
import type { Host } from '../host'
import { readIfThere } from '../read-if-there'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'
import { holdsSealed, sealSecrets, secretsOfSettings, unsealSecrets } from './secrets'

/** The user's settings: one record, written whole. */
export function serveSettings(host: Host): void {
  host.keepsSecrets(async () => secretsOfSettings((await readSettings(host.folder)) ?? {}))

  host.handle('app-settings:read', () =>
    answering(async () => ({ config: await readSettings(host.folder) }), 'The settings could not be read.'),
  )

  host.handle('app-settings:write', ({ config }) =>
    answeringWrite(async () => {
      const sealed = sealSecrets(config, await openVault(host.folder))
      await writeWhole(pathIn(host.folder), `${JSON.stringify(sealed, null, 2)}\n`)
    }, 'The settings could not be saved.'),
  )

  host.handle('app-settings:pick-file', async ({ title, filters }, caller) => {
    const paths = await host.ask(caller, { kind: 'open-files', title, filters, multiple: false })
    return paths?.[0] ? { success: true, filePath: paths[0] } : { success: true, canceled: true }
  })
}

const pathIn = (folder: string): string => join(folder, 'settings.json')

/** The stored settings with their secrets, or null when nothing is stored. */
export async function readSettings(folder: string): Promise<JsonObject | null> {
  const stored = await readRecord(pathIn(folder))
  // A key store may be locked, or ask: only for those who have something in it.
  return stored && holdsSealed(stored) ? unsealSecrets(stored, await openVault(folder)) : stored
}

/** Null when nothing is stored. A damaged file is set aside, where its owner can still look at it. */
async function readRecord(path: string): Promise<JsonObject | null> {
  const text = await readIfThere(path)
  if (text === null) return null
  try {
    const record: unknown = JSON.parse(text)
    if (isRecord(record)) return record
  } catch {
    // Set aside below.
  }
  const aside = `${path}.damaged-${Date.now()}`
  console.error(`[settings] The settings are damaged and were set aside as ${aside}.`)
  await rename(path, aside)
  return null
}
