import { besideRecords, documentRecords } from '../documents/records/document-records'
import { type DebugDraft, packDraft, unpackDraft } from './model/debug-draft'

/** A request that was edited: how it was saved, and how it is now. */
export interface JournalEntry {
  saved: DebugDraft
  edited: DebugDraft
}

/** With typed credentials; those live as long as the page. */
const entries = besideRecords<JournalEntry>('edited')

export function readJournal(key: string): JournalEntry | undefined {
  const stored = documentRecords.get(key) as JournalEntry | undefined
  return (
    entries.get(key) ?? (stored && { saved: unpackDraft(stored.saved), edited: unpackDraft(stored.edited) })
  )
}

export function writeJournal(key: string, entry: JournalEntry): void {
  entries.set(key, entry)
  const { saved, edited } = entry
  documentRecords.keep(key, {
    saved: packDraft(saved),
    edited: packDraft(edited),
  })
}

export function clearJournal(key: string): void {
  entries.delete(key)
  if (documentRecords.get(key) !== undefined) documentRecords.keep(key, undefined)
}
