/*
 * Keeps the page's variables as one sealed file in the data folder and answers the page's requests
 * to read and write it. The text is stored as it comes; it is parsed only to tell the host which
 * values are secret.
 */
import { join } from 'node:path'
import { isRecord, listOf, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { secretValues } from '../../request/model/secret-variables'
import { answering, answeringWrite } from '../answering'
import type { Host } from '../host'
import { readIfThere } from '../read-if-there'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'

/** The user's environments and variables: one text of the page, encrypted. */
export function serveVariables(host: Host): void {
  // Passed as a function, so the file is read when the host asks and not at registration.
  host.keepsSecrets(async () => secretsIn((await readVariables(host.folder)) ?? ''))

  host.handle('environment-storage:read', () =>
    answering(async () => ({ value: await readVariables(host.folder) }), 'The variables could not be read.'),
  )

  host.handle('environment-storage:write', ({ value }) =>
    answeringWrite(async () => {
      await writeWhole(pathIn(host.folder), (await openVault(host.folder)).seal(value))
    }, 'The variables could not be saved.'),
  )
}

/**
 * Only a `secret` that is exactly `true` counts as marked.
 */
const secretsIn = (stored: string): string[] =>
  secretValues(
    listOf(recordOf(recordOf(tryJson(stored)).state).variables)
      .filter(isRecord)
      .map(({ name, value, secret }) => ({
        name: textOf(name),
        value: textOf(value),
        secret: secret === true,
      })),
  )

const pathIn = (folder: string): string => join(folder, 'variables.sealed')

/** The page's text; null when it has written none. */
export async function readVariables(folder: string): Promise<string | null> {
  // A missing file gives null before the vault is opened, so reading alone creates no key. A text
  // that cannot be unsealed throws and never passes for null.
  const sealed = await readIfThere(pathIn(folder))
  return sealed && (await openVault(folder)).unseal(sealed)
}
