import type { StoredDocument } from '../document-drafts'
import type { PageDatabase } from '../page-database'
import { type LateRecord, type RecordStore, recordKey } from './record-store'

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
async function editsIn(entries: Entries, records: RecordStore): Promise<Entries> {
  const saved = await records.read(['request'])
  const changes = new Map<string, unknown>()
  for (const [entry, value] of entries) {
    const [, documentId, path, method = ''] = /^([^:]+)::(.*)::([^:]+)$/s.exec(entry) ?? []
    if (!documentId) continue
    const key = recordKey(documentId, 'edited', `${path}:${method}`)
    // Edits of an earlier version know nothing of what this one has saved, and would hide it.
    if (saved.has(recordKey(documentId, 'request', `${method.toUpperCase()} ${path}`)))
      changes.set(recordKey(documentId, 'aside', key), { key, value } satisfies LateRecord)
    else changes.set(key, value)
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
  recordsIn: (entries: Entries, records: RecordStore) => Entries | Promise<Entries>,
): Promise<void> {
  const keys = await browser.keys()
  if (keys.length === 0) return
  const values = await browser.read(keys)
  // What another data folder has sealed has no value here, and stays.
  const entries = new Map(
    keys.flatMap((key, index) => (values[index] === undefined ? [] : [[key, values[index]]])),
  )
  await records.bring(await recordsIn(entries, records))
  await browser.write(new Map([...entries.keys()].map((key) => [key, undefined])))
}
