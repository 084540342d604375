/*
 * Builds a record store directly on the browser's database. A read lists the keys, narrows them by
 * kind and document and pairs each with its value by index; a write hands over a copy of the
 * changes, and forgetting a document is a write of `undefined` for each of its keys. What is
 * brought in late is compared with what is stored first, so that a stored value keeps its place.
 */
import { sameValue } from '../../openapi/text/same-value'
import type { PageDatabase } from '../page-database'
import { besideNewer } from './beside-newer'
import { isAmong, partsOfKey, type RecordStore } from './record-store'

/** Without a host the browser's own database has the records. */
export function browserRecords(database: PageDatabase): RecordStore {
  const write = async (changes: ReadonlyMap<string, unknown>) => {
    if (changes.size > 0) await database.write(new Map(changes))
  }
  const read: RecordStore['read'] = async (kinds, documentId) => {
    const keys = (await database.keys()).filter((key) => isAmong(key, kinds, documentId))
    const values = await database.read(keys)
    return new Map(keys.map((key, index) => [key, values[index]]))
  }
  return {
    read,
    write,
    // The page that is gone has no later, so nobody could tell of a failure.
    leave: (changes) => void write(changes).catch(() => {}),
    async forget(documentId) {
      const keys = (await database.keys()).filter((key) => partsOfKey(key).documentId === documentId)
      await write(new Map(keys.map((key) => [key, undefined])))
    },
    async bring(changes) {
      const records = [...changes].map(([key, value]) => ({ key, value, revision: '' }))
      const keys = (await database.keys()).filter((key) => changes.has(key))
      const values = await database.read(keys)
      // A stored 'newer' against a brought 'older' makes the key taken. An equal value is neither
      // taken nor among `news`, so it is not written again.
      const taken = keys.filter((key, index) => !sameValue(values[index], changes.get(key)))
      const beside = await besideNewer(records, taken, async (documentId) =>
        Array.from(await read(['text'], documentId), ([key, value]) => ({ key, value, revision: '' })),
      )
      const news = records.filter(({ key }) => !keys.includes(key))
      await write(new Map([...news, ...beside].map(({ key, value }) => [key, value])))
    },
  }
}
