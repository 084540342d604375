import { errorText } from '../../base/error-text'
import { keepFormsWith } from '../../platform/form-keeper'
import { onFarewell } from '../../platform/last-writes'
import { writeReporter } from '../../platform/persistence-error'
import { keptRecords } from './kept-records'
import { type LateRecord, partsOfKey, type RecordKind, type RecordStore, recordKey } from './record-store'

/** What stands beside the text of a document. */
const kinds = [
  'quick',
  'request',
  'edited',
  'auth',
  'design',
  'conversations',
  'composed',
  'published',
  'named',
  'form',
  'homes',
  'reviewed',
  'found',
  'read',
  'decided',
  'operations',
  'aside',
] as const
type KindBeside = (typeof kinds)[number]

/** Told all that a document has of one kind, by the last part of its key: when it is read, and when it has gone. */
type Reader = (documentId: string, records: ReadonlyMap<string, unknown>) => void

/** Finds a place for what came too late for its own, by the last part of its key. */
type LateTaker = (documentId: string, which: string, value: unknown) => void

/** With the time that writing takes, a crash costs no more than half a second. */
const paceMs = 250
/** Until a write that failed is tried again. */
const retryMs = 10_000

/** The records of the documents that were shown: answered from memory, and written one by one when they change. */
export function createDocumentRecords(
  store: RecordStore,
  onWritten: (success: boolean, reason?: string) => void,
) {
  /** Without a value it was removed. */
  const values = new Map<string, unknown>()
  const reads = new Map<string, Promise<void>>()
  const filled = new Set<string>()
  const readers: { kind: KindBeside; reader: Reader }[] = []
  const lateTakers = new Map<RecordKind, LateTaker>()
  const pending = new Map<string, unknown>()
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastWrite = Number.NEGATIVE_INFINITY
  let writing = Promise.resolve()

  function recordsOf(documentId: string, kind: RecordKind): Map<string, unknown> {
    const found = new Map<string, unknown>()
    for (const [key, value] of values) {
      const parts = partsOfKey(key)
      if (value !== undefined && parts.documentId === documentId && parts.kind === kind)
        found.set(parts.which, value)
    }
    return found
  }

  async function read(documentId: string): Promise<void> {
    for (const [key, value] of await store.read(kinds, documentId)) {
      // What was made meanwhile is newer.
      if (!values.has(key)) values.set(key, value)
    }
    filled.add(documentId)
    for (const { kind, reader } of readers) tell(reader, documentId, kind)
    placeLate(documentId)
  }

  function placeLate(documentId: string) {
    for (const [which, late] of recordsOf(documentId, 'aside')) {
      const { key, value } = late as Partial<LateRecord>
      const { kind, which: place } = partsOfKey(String(key))
      const take = lateTakers.get(kind)
      if (!take) continue
      try {
        take(documentId, place, value)
        keep(recordKey(documentId, 'aside', which), undefined)
      } catch (error) {
        console.error('[records] what came late could not be read and stays aside:', error)
      }
    }
  }

  /** What a reader takes over is no change. */
  let isTelling = false
  function tell(reader: Reader, documentId: string, kind: KindBeside) {
    isTelling = true
    try {
      reader(documentId, recordsOf(documentId, kind))
    } catch (error) {
      console.error(`[records] of a document, "${kind}" can't be read:`, error)
    } finally {
      isTelling = false
    }
  }

  function keep(key: string, value: unknown) {
    if (isTelling) return
    values.set(key, value)
    pending.set(key, value)
    writeIn(Math.max(0, lastWrite + paceMs - performance.now()))
  }

  function writeIn(pause: number) {
    timer ??= setTimeout(() => void written().catch(() => {}), pause)
  }

  async function write(): Promise<void> {
    while (pending.size > 0) {
      const changes = new Map(pending)
      try {
        await store.write(changes)
      } catch (error) {
        console.error('[records] could not be written:', error)
        onWritten(false, errorText(error))
        writeIn(retryMs)
        throw error
      } finally {
        lastWrite = performance.now()
      }
      // Unless it has changed again on the way.
      for (const [key, value] of changes) if (pending.get(key) === value) pending.delete(key)
    }
    // Also when what failed has gone with its document.
    onWritten(true)
  }

  /** Settles when everything kept so far is on the disk; rejects when it can't be written. */
  function written(): Promise<void> {
    clearTimeout(timer)
    timer = undefined
    const done = writing.then(write)
    writing = done.catch(() => {})
    return done
  }

  return {
    /** Settles when the records of a document are in memory. Asked before it is shown. */
    fill(documentId: string): Promise<void> {
      const known = reads.get(documentId)
      if (known) return known
      const reading = read(documentId)
      reads.set(documentId, reading)
      // A failure is no empty document: the next who asks tries again.
      reading.catch(() => reads.delete(documentId))
      return reading
    },
    isFilled: (documentId: string): boolean => filled.has(documentId),
    /** Tells of a kind for each document that is read, and at once for those that were. */
    follow(kind: KindBeside, reader: Reader): void {
      readers.push({ kind, reader })
      for (const documentId of filled) tell(reader, documentId, kind)
    },
    /**
     * Another page, or an earlier version, has made something where somebody has gone on with this one: `take` is
     * called once for each such record, and leaves what stands there alone.
     */
    takeLate(kind: KindBeside, take: LateTaker): void {
      lateTakers.set(kind, take)
      filled.forEach(placeLate)
    },
    get: (key: string): unknown => values.get(key),
    /** All of a kind, by the last part of their keys. */
    all: recordsOf,
    /** Keeps a record, or removes it without a value. It is written soon. */
    keep,
    written,
    /** Deletes everything of a document that was removed. */
    async forget(documentId: string): Promise<void> {
      for (const changes of [values, pending])
        for (const key of changes.keys()) if (partsOfKey(key).documentId === documentId) changes.delete(key)
      reads.delete(documentId)
      filled.delete(documentId)
      for (const { kind, reader } of readers) tell(reader, documentId, kind)
      await store.forget(documentId)
    },
    /** For a page that is going. */
    leave() {
      if (pending.size > 0) store.leave(new Map(pending))
    },
  }
}

export const documentRecords = createDocumentRecords(keptRecords, writeReporter())

const formKey = (name: string) => recordKey('', 'form', name)
keepFormsWith({
  async read(name) {
    await documentRecords.fill('')
    return documentRecords.get(formKey(name))
  },
  keep(name, value) {
    if (value || documentRecords.get(formKey(name))) documentRecords.keep(formKey(name), value)
  },
})

onFarewell(async (farewell) => {
  // Others hand over at this moment what they still hold.
  await undefined
  if (farewell === 'left') return documentRecords.leave()
  await documentRecords.written().catch((error) => {
    // Nobody else waits; the user has been told.
    if (farewell === 'quit') throw new Error(`Your latest changes could not be saved. ${errorText(error)}`)
  })
})

/**
 * What lives as long as the page beside records of a kind, typed credentials above all, by the keys of those. It goes
 * with its document.
 */
export function besideRecords<Value>(kind: KindBeside): Map<string, Value> {
  const memory = new Map<string, Value>()
  documentRecords.follow(kind, (documentId, records) => {
    for (const key of memory.keys()) {
      const parts = partsOfKey(key)
      if (parts.documentId === documentId && !records.has(parts.which)) memory.delete(key)
    }
  })
  return memory
}
