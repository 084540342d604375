import type { PageDatabase } from '../page-database'
import { isAmong, partsOfKey, type RecordStore } from './record-store'

/** Without a host the browser's own database has the records. */
export function browserRecords(database: PageDatabase): RecordStore {
  const write = async (changes: ReadonlyMap<string, unknown>) => {
    if (changes.size > 0) await database.write(new Map(changes))
  }
  return {
    async read(kinds, documentId) {
      const keys = (await database.keys()).filter((key) => isAmong(key, kinds, documentId))
      const values = await database.read(keys)
      return new Map(keys.map((key, index) => [key, values[index]]))
    },
    write,
    // The page that is gone has no later, so nobody could tell of a failure.
    leave: (changes) => void write(changes).catch(() => {}),
    async forget(documentId) {
      const keys = (await database.keys()).filter((key) => partsOfKey(key).documentId === documentId)
      await write(new Map(keys.map((key) => [key, undefined])))
    },
    async bring(changes) {
      const there = new Set(await database.keys())
      await write(new Map([...changes].filter(([key]) => !there.has(key))))
    },
  }
}
