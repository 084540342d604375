/*
 * Keeps a single model connection in one sealed file of the given folder, opening the vault for
 * each read or write that needs it.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { OwnModel } from '../../ai/model/own-model'
import { readIfThere } from '../read-if-there'
import { openVault } from '../vault'
import { writeWhole } from '../write-whole'

/** Where the user's own model is kept: address, name and key, sealed as one. */
export function storedModel(folder: string) {
  const path = join(folder, 'model.sealed')
  return {
    async read(): Promise<OwnModel | null> {
      const sealed = await readIfThere(path)
      return sealed && JSON.parse((await openVault(folder)).unseal(sealed))
    },
    // Null removes the file, and `force` makes that succeed where there is none.
    async write(model: OwnModel | null): Promise<void> {
      if (model) await writeWhole(path, (await openVault(folder)).seal(JSON.stringify(model)))
      else await rm(path, { force: true })
    },
  }
}
