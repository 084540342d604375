import { createHash } from 'node:crypto'
import { join } from 'node:path'
import type { KeptRecord } from '../bridge/services/records'
import { readIfThere } from './read-if-there'
import { openVault, type Vault } from './vault'

export const recordsFolder = (home: string): string => join(home, 'records')

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 32)

/** The name of a document's folder. */
export const folderOf = hashOf

/** Where a record lies: its key is "<document>/<kind>" or "<document>/<kind>/<which>". */
export function placeOf(key: string): { folder: string; file: string } {
  const [, document, kind] = /^([^/]*)\/([a-z-]+)(?:\/|$)/.exec(key) ?? []
  if (document === undefined) throw new Error(`"${key}" names no record.`)
  return { folder: folderOf(document), file: `${kind}.${hashOf(key)}` }
}

export const recordIn = (sealed: string, vault: Vault): KeptRecord => JSON.parse(vault.unseal(sealed))

/** The value of one record, for a program that only looks. Fails for one that is there and can't be read. */
export async function readRecord(home: string, key: string): Promise<unknown> {
  const { folder, file } = placeOf(key)
  const sealed = await readIfThere(join(recordsFolder(home), folder, file))
  return sealed === null ? undefined : recordIn(sealed, await openVault(home)).value
}
