import type { StoredDocument } from '../document-drafts'
import type { PageDatabase } from '../page-database'
import { type RecordStore, recordKey } from './record-store'

/** Earlier versions kept unsaved texts in the browser: "document/<id>", "piece/<key>" and "list". */
export async function moveDrafts(browser: PageDatabase, records: RecordStore): Promise<void> {
  const keys = await browser.keys()
  if (keys.length === 0) return
  const values = await browser.read(keys)
  // What another data folder has sealed has no value here, and stays.
  const stored = new Map(
    keys.flatMap((key, index) => (values[index] === undefined ? [] : [[key, values[index]]])),
  )
  const changes = new Map<string, unknown>()
  for (const [key, value] of stored) {
    if (!key.startsWith('document/')) continue
    const draft = value as StoredDocument
    for (const piece of draft.pieces) {
      const part = stored.get(`piece/${piece.key}`)
      if (part !== undefined) changes.set(recordKey(draft.id, 'text', piece.key), part)
    }
    changes.set(recordKey(draft.id, 'draft'), draft)
  }
  if (stored.has('list')) changes.set(recordKey('', 'list'), stored.get('list'))
  await records.bring(changes)
  await browser.write(new Map([...stored.keys()].map((key) => [key, undefined])))
}
