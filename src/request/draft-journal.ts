import { openPageDatabase } from '../documents/page-database'
import { reportPersistenceError } from '../platform/persistence-error'
import { type DebugDraft, draftWithoutCredentials } from './model/debug-draft'

/** A request that was edited: how it was saved, and how it is now. */
export interface JournalEntry {
  saved: DebugDraft
  edited: DebugDraft
}

// Local storage reaches the disk seconds later; what was typed must not die with the application.
const database = openPageDatabase('korrindal.request-drafts.v1')
const entries = new Map<string, JournalEntry>()

/** Until then nobody can say how a request was left. A page without a database starts with none. */
export const journalRead: Promise<void> = readAll().catch((error) => {
  console.warn('[requests] edits of the last session could not be read:', error)
})

async function readAll() {
  const keys = await database.keys()
  const stored = (await database.read(keys)) as (JournalEntry | undefined)[]
  for (const [index, key] of keys.entries()) {
    const entry = stored[index]
    if (entry && !entries.has(key)) entries.set(key, entry)
  }
}

export const readJournal = (key: string): JournalEntry | undefined => entries.get(key)

/** Written at once, without typed credentials; those live as long as the page. */
export function writeJournal(key: string, entry: JournalEntry): void {
  entries.set(key, entry)
  const { saved, edited } = entry
  store(key, { saved: draftWithoutCredentials(saved), edited: draftWithoutCredentials(edited) })
}

export function clearJournal(key: string): void {
  if (entries.delete(key)) store(key, undefined)
}

let writing: Promise<unknown> = Promise.resolve()
/** Settles when everything written so far is on the disk. */
export const journalWritten = (): Promise<unknown> => writing

function store(key: string, entry: JournalEntry | undefined): void {
  writing = Promise.all([writing, write(key, entry)])
}

async function write(key: string, entry: JournalEntry | undefined): Promise<void> {
  try {
    await database.write(new Map([[key, entry]]))
  } catch {
    reportPersistenceError()
  }
}
