import { openPageDatabase } from '../page-database'
import { browserRecords } from './browser-records'
import { hostRecords } from './host-records'
import { moveDatabase, oldDatabases } from './move-databases'
import { moveLocalStorage } from './move-local-storage'
import type { RecordStore } from './record-store'

const host = globalThis.window?.recordsApi
const store: RecordStore = host
  ? hostRecords(host, openPageDatabase('korrindal.outbox.v1'))
  : browserRecords(openPageDatabase('korrindal.records.v1'))

let moved: Promise<void> | undefined
/** Nothing is read, and so nothing written, before what earlier versions have kept is there. */
const oldDataMoved = () =>
  (moved ??= moveOldData().catch((error) => {
    moved = undefined
    throw error
  }))

async function moveOldData() {
  // Side by side: in a page that is still loading each step of a database waits long for its turn.
  const databases = Object.entries(oldDatabases).map(([name, recordsIn]) =>
    moveDatabase(openPageDatabase(name), store, recordsIn),
  )
  // The store opens its own by bringing nothing.
  await Promise.all([store.bring(new Map()), ...databases])
  const storage = allowedStorage()
  // After the edits of its requests: those that are saved already were saved with this version.
  if (storage) await moveLocalStorage(storage, store)
}

/** Some browsers refuse it to a page that they don't trust. */
function allowedStorage(): Storage | undefined {
  try {
    return localStorage
  } catch {
    return undefined
  }
}

/** The records of this page. */
export const keptRecords: RecordStore = {
  ...store,
  async read(kinds, documentId) {
    await oldDataMoved()
    return store.read(kinds, documentId)
  },
}
