import { newId } from '../../base/id'
import { isRecord } from '../../base/record'
import type { KeptRecord } from '../../bridge/services/records'
import type { StoredDocument } from '../document-drafts'
import { type LateRecord, partsOfKey, recordKey } from './record-store'

/**
 * Places for records that come late: another page has gone on with the same things meanwhile, and its work stays. An
 * unsaved text becomes a document of its own, anything else is set aside until `takeLate` finds it a place.
 *
 * @param taken the keys whose places are not free any more
 * @param textsOf the parts of a document's text that are in the data folder
 */
export async function besideNewer(
  records: readonly KeptRecord[],
  taken: readonly string[],
  textsOf: (documentId: string) => Promise<KeptRecord[]>,
): Promise<KeptRecord[]> {
  const beside: KeptRecord[] = []
  for (const { key, value, revision } of records) {
    if (!taken.includes(key) || value === undefined) continue
    const { documentId, kind } = partsOfKey(key)
    if (kind !== 'draft') {
      if (documentId)
        beside.push({
          key: recordKey(documentId, 'aside', `${revision}/${key}`),
          value: { key, value } satisfies LateRecord,
          revision,
        })
      continue
    }
    const draft = value as StoredDocument
    if (!isRecord(value) || !draft.dirty || draft.pieces.length === 0) continue
    const id = newId()
    const parts = new Map([...(await textsOf(documentId)), ...records].map((record) => [record.key, record]))
    for (const key of new Set(draft.pieces.map((piece) => piece.key))) {
      const part = parts.get(recordKey(documentId, 'text', key))
      if (part) beside.push({ key: recordKey(id, 'text', key), value: part.value, revision })
    }
    const own = { ...draft, id, path: null, hash: null, closed: false }
    beside.push({ key: recordKey(id, 'draft'), value: own, revision })
  }
  return beside
}
