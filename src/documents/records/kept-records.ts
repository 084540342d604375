import { openPageDatabase } from '../page-database'
import { browserRecords } from './browser-records'
import { hostRecords } from './host-records'
import { moveDrafts } from './move-drafts'
import type { RecordStore } from './record-store'

const host = globalThis.window?.recordsApi
const store: RecordStore = host
  ? hostRecords(host, openPageDatabase('korrindal.outbox.v1'))
  : browserRecords(openPageDatabase('korrindal.records.v1'))

let moved: Promise<void> | undefined
/** Nothing is read, and so nothing written, before what earlier versions have kept is there. */
const oldDataMoved = () =>
  (moved ??= moveDrafts(openPageDatabase('korrindal.documents.v1'), store).catch((error) => {
    moved = undefined
    throw error
  }))

/** The records of this page. */
export const keptRecords: RecordStore = {
  ...store,
  async read(kinds, documentId) {
    await oldDataMoved()
    return store.read(kinds, documentId)
  },
}
