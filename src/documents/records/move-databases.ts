import type { StoredDocument } from '../document-drafts'
import type { PageDatabase } from '../page-database'
import { type RecordStore, recordKey } from './record-store'

type Entries = ReadonlyMap<string, unknown>

// Earlier versions kept what was not saved in databases of the browser.

/** Unsaved texts: "document/<id>" names its parts, which stand under "piece/<key>"; "list" is the order of all. */
function textsIn(entries: Entries): Entries {
  const changes = new Map<string, unknown>()
  for (const [key, value] of entries) {
    if (!key.startsWith('document/')) continue
    const draft = value as StoredDocument
    for (const piece of draft.pieces) {
      const part = entries.get(`piece/${piece.key}`)
      if (part !== undefined) changes.set(recordKey(draft.id, 'text', piece.key), part)
    }
    changes.set(recordKey(draft.id, 'draft'), draft)
  }
  if (entries.has('list')) changes.set(recordKey('', 'list'), entries.get('list'))
  return changes
}

/** Edited requests: "<document>::<path>::<method>". Quick ones, "scratch:<id>", have their edits in their own record. */
function editsIn(entries: Entries): Entries {
  const changes = new Map<string, unknown>()
  for (const [key, value] of entries) {
    const [, documentId, path, method] = /^([^:]+)::(.*)::([^:]+)$/s.exec(key) ?? []
    if (documentId) changes.set(recordKey(documentId, 'edited', `${path}:${method}`), value)
  }
  return changes
}

/** What was being written to the assistant, by conversation. */
const messagesIn = (entries: Entries): Entries =>
  new Map([...entries].map(([id, text]) => [recordKey(id.split(':')[0]!, 'composed', id), text]))

export const oldDatabases = {
  'korrindal.documents.v1': textsIn,
  'korrindal.request-drafts.v1': editsIn,
  'korrindal.chat-drafts.v1': messagesIn,
}

export async function moveDatabase(
  browser: PageDatabase,
  records: RecordStore,
  recordsIn: (entries: Entries) => Entries,
): Promise<void> {
  const keys = await browser.keys()
  if (keys.length === 0) return
  const values = await browser.read(keys)
  // What another data folder has sealed has no value here, and stays.
  const entries = new Map(
    keys.flatMap((key, index) => (values[index] === undefined ? [] : [[key, values[index]]])),
  )
  await records.bring(recordsIn(entries))
  await browser.write(new Map([...entries.keys()].map((key) => [key, undefined])))
}
