import type { PersistStorage, StorageValue } from 'zustand/middleware'
import { flushEdits } from '../base/held-edits'
import { onFarewell } from '../platform/last-writes'
import { reportPersistenceError } from '../platform/persistence-error'
import { createDocumentDrafts } from './document-drafts'
import { keptRecords } from './records/kept-records'

const paceMs = 350

let failing = false
/** Tells the page once per streak that its storage refuses to take something. */
function report(success: boolean) {
  if (!success && !failing) reportPersistenceError()
  failing = !success
}

export const documentDrafts = createDocumentDrafts({
  records: keptRecords,
  needsText: ({ path, dirty }) => !globalThis.window?.workspaceApi || !path || dirty,
  onWritten: report,
})

const pending = new Map<string, StorageValue<unknown>>()
let timer: ReturnType<typeof setTimeout> | undefined

function writeRecords(): boolean {
  clearTimeout(timer)
  timer = undefined
  for (const [key, record] of pending) {
    try {
      localStorage.setItem(key, JSON.stringify(record))
      pending.delete(key)
      report(true)
    } catch {
      report(false)
    }
  }
  return pending.size === 0
}

const recordStorage: PersistStorage<unknown> = {
  getItem(key) {
    const waiting = pending.get(key)
    if (waiting) return waiting
    const text = localStorage.getItem(key)
    if (text === null) return null
    try {
      return JSON.parse(text) as StorageValue<unknown>
    } catch {
      // The store starts empty and soon writes over this key.
      localStorage.setItem(`${key}.unreadable`, text)
      return null
    }
  },
  setItem(key, record) {
    pending.set(key, record)
    timer ??= setTimeout(writeRecords, paceMs)
  },
  removeItem(key) {
    pending.delete(key)
    localStorage.removeItem(key)
  },
}

/** For the other stores that keep the user's work: local storage, written soon after a change. */
export const documentStorage = <State>() => recordStorage as PersistStorage<State>

/** Writes everything that waits to be written; false when something could not be. */
export async function flushDocumentStorage(): Promise<boolean> {
  flushEdits()
  const recordsWritten = writeRecords()
  return (await documentDrafts.flush()) && recordsWritten
}

onFarewell(async (farewell) => {
  if (farewell === 'left') {
    flushEdits()
    writeRecords()
    return documentDrafts.leave()
  }
  const isWritten = await flushDocumentStorage()
  if (farewell === 'quit' && !isWritten)
    throw new Error('Document drafts could not be saved. Free storage space and retry before closing.')
})
