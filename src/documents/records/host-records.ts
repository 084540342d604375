import { newId } from '../../base/id'
import { granted } from '../../bridge/answers'
import type { Services } from '../../bridge/services'
import type { KeptRecord } from '../../bridge/services/records'
import type { PageDatabase } from '../page-database'
import { besideNewer } from './beside-newer'
import { isAmong, partsOfKey, type RecordChanges, type RecordStore } from './record-store'

/**
 * The data folder has the records. What the host can't take, because it has ended or the page is going, waits in this
 * browser until both meet again.
 */
export function hostRecords(host: Services['recordsApi'], outbox: PageDatabase): RecordStore {
  const page = newId()
  let count = 0
  /** What the data folder has, as far as this page knows. */
  const revisions = new Map<string, string>()
  /** What lies in the outbox, by the key of its record. */
  const waiting = new Map<string, { name: string; record: KeptRecord }>()

  const recordsOf = (changes: RecordChanges): KeptRecord[] =>
    [...changes].map(([key, value]) => {
      const same = waiting.get(key)?.record
      // Tried again, it is still the same.
      return same && same.value === value ? same : { key, value, revision: `${page}.${++count}` }
    })

  /** Nobody waits for the outbox: on a full disk a browser may never answer. */
  const writeOutbox = (entries: Map<string, unknown>) => {
    if (entries.size > 0)
      outbox.write(entries).catch((error) => console.error('[records] this browser keeps nothing:', error))
  }

  function keepHere(records: readonly KeptRecord[]): void {
    const entries = new Map<string, unknown>()
    for (const record of records) {
      const before = waiting.get(record.key)
      if (before?.record === record) continue
      // Two data folders may share a browser, and their documents may bear the same ids.
      const name = before?.name ?? newId()
      const kept = { ...record, base: revisions.get(record.key) }
      waiting.set(record.key, { name, record })
      entries.set(name, kept)
    }
    writeOutbox(entries)
  }

  function forget(keys: Iterable<string>): void {
    const entries = new Map<string, undefined>()
    for (const key of keys) {
      const entry = waiting.get(key)
      if (entry) entries.set(entry.name, undefined)
      waiting.delete(key)
    }
    writeOutbox(entries)
  }

  async function bring(records: readonly KeptRecord[]): Promise<void> {
    if (records.length === 0) return
    const { taken } = granted(await host.bring([...records]))
    if (taken.length === 0) return
    const read = async (documentId: string) => granted(await host.read(['text'], documentId)).records
    granted(await host.write(await besideNewer(records, taken, read)))
  }

  let emptied: Promise<void> | undefined
  /** What pages that are gone have left here. */
  async function emptyOutbox(): Promise<void> {
    const names = await outbox.keys()
    const entries = (await outbox.read(names)) as (KeptRecord | undefined)[]
    for (const [index, record] of entries.entries()) {
      // Without a value it belongs to another data folder.
      if (record) waiting.set(record.key, { name: names[index]!, record })
    }
    const countOf = ({ revision }: KeptRecord) => Number(revision.split('.')[1])
    const records = [...waiting.values()].map(({ record }) => record)
    await bring(records.sort((a, b) => countOf(a) - countOf(b)))
    forget([...waiting.keys()])
  }
  /** What could not leave the outbox is shown from there. */
  const opened = () =>
    (emptied ??= emptyOutbox().catch((error) =>
      console.error('[records] what this browser has kept stays here:', error),
    ))

  return {
    async read(kinds, documentId) {
      await opened()
      const { records, unread } = granted(await host.read(kinds, documentId))
      if (unread > 0) console.error(`[records] ${unread} can't be read and were left as they are.`)
      for (const { key, revision } of records) revisions.set(key, revision)
      const values = new Map(records.map(({ key, value }) => [key, value]))
      for (const [key, { record }] of waiting) {
        if (!isAmong(key, kinds, documentId)) continue
        if (record.value === undefined) values.delete(key)
        else values.set(key, record.value)
      }
      return values
    },

    async write(changes) {
      await opened()
      if (changes.size === 0) return
      const records = recordsOf(changes)
      try {
        granted(await host.write(records))
      } catch (error) {
        keepHere(records)
        throw error
      }
      for (const { key, revision } of records) revisions.set(key, revision)
      forget(changes.keys())
    },

    leave(changes) {
      const records = recordsOf(changes)
      // The browser lets only a little through from a page that is gone, and takes all of it into its own database.
      void host.write(records).catch(() => {})
      keepHere(records)
    },

    async forget(documentId) {
      granted(await host.forget(documentId))
      forget([...waiting.keys()].filter((key) => partsOfKey(key).documentId === documentId))
    },

    async bring(changes) {
      await opened()
      await bring([...changes].map(([key, value]) => ({ key, value, revision: `${page}.0` })))
    },
  }
}
