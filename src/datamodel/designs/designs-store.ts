/*
 * Holds the database designs of documents in memory, one record per document and dialect, and
 * keeps them in step with the document records. Saving a plan checks it, adds a version unless
 * nothing changed, and sets the state; a subscription then packs and stores whatever differs from
 * before. In the other direction, records that are followed get unpacked into the state, where a
 * design already in memory wins over its stored form. Stored data that can't be read waits in
 * `unreadable` until its place is written to. Designs that arrive late are merged as versions by
 * the same function that saving uses.
 */
import { create } from 'zustand'
import { changedMembers } from '../../base/changed-members'
import { fingerprint } from '../../base/fingerprint'
import { newId } from '../../base/id'
import { documentRecords } from '../../documents/records/document-records'
import { recordKey } from '../../documents/records/record-store'
import { sameValue } from '../../openapi/text/same-value'
import type { DatabaseDesign } from '../core/design/database-design'
import type { DialectId } from '../core/sql/dialects'
import { type DesignRecord, designRevisions, trimDesignHistory } from './design-history'
import { normalizeDesign, readDesign } from './saved-designs'
import { packDesign, unpackDesign } from './stored-design'

interface DataModelDesignsStore {
  /** By `designKey`. */
  designs: Record<string, DesignRecord>
  /** Fails on a plan that is no sound design, with nothing changed. */
  save: (key: string, plan: DatabaseDesign, specText: string) => void
  /**
   * Does nothing for a key without a design, and the same goes for `confirmBaseline`.
   */
  setAutomatic: (key: string, on: boolean) => void
  /** The user has executed this version of the design. */
  confirmBaseline: (key: string, revisionId: string) => void
}

/**
 * Without a document the first part is empty, as in `:mysql`. The subscription below splits the
 * key at the colon, so ids must not contain one.
 */
export const designKey = (documentId: string | null, dialect: DialectId): string =>
  `${documentId ?? ''}:${dialect}`

export const useDataModelDesignsStore = create<DataModelDesignsStore>()((set, get) => {
  // Patches a record that exists; an unknown key is passed over, so no record without a plan can
  // come about.
  const change = (key: string, patch: (record: DesignRecord) => Partial<DesignRecord>) => {
    const record = get().designs[key]
    if (record) set({ designs: { ...get().designs, [key]: { ...record, ...patch(record) } } })
  }
  return {
    designs: {},
    save(key, given, specText) {
      // Has to come before `set`: if it throws, the state is untouched.
      const plan = normalizeDesign(given)
      const record = get().designs[key]
      const updatedAt = new Date().toISOString()
      const next = withDesign(record, { plan, updatedAt, sourceFingerprint: fingerprint(specText) })
      set({ designs: { ...get().designs, [key]: next } })
    },
    setAutomatic: (key, autoUpdate) => change(key, () => ({ autoUpdate })),
    confirmBaseline: (key, revisionId) =>
      change(key, (record) => {
        // The version may be gone from the history by now, and then the empty patch leaves the
        // baseline as it was.
        const executed = designRevisions(record).find(({ id }) => id === revisionId)
        if (!executed) return {}
        // The plan itself is kept as the baseline, not just its id, so it outlasts the version
        // being trimmed from the history.
        return { baseline: executed.plan, baselineConfirmed: true, baselineRevisionId: executed.id }
      }),
  }
})

/** What this version can't read, as it was stored: another one may. */
const unreadable = new Map<string, unknown>()

documentRecords.follow('design', (documentId, records) => {
  const known = useDataModelDesignsStore.getState().designs
  // The entries of this document are left out and built again from `records`, so a design whose
  // record is gone disappears. The colon matters: `shop` alone would also match `shop2:mysql`.
  const others = Object.entries(known).filter(([key]) => !key.startsWith(`${documentId}:`))
  const designs = Object.fromEntries(others)
  for (const [dialect, stored] of records) {
    const key = designKey(documentId, dialect as DialectId)
    try {
      // What is in memory goes first, so following again can't replace it with an older stored
      // form.
      designs[key] = known[key] ?? readDesign(unpackDesign(stored))
    } catch (error) {
      console.error('[designs] a design could not be read and stays as it was stored:', error)
      // Kept unparsed, so that the subscription can put it aside exactly as it was.
      unreadable.set(key, stored)
    }
  }
  useDataModelDesignsStore.setState({ designs })
})

useDataModelDesignsStore.subscribe(({ designs }, before) => {
  for (const [key, design] of changedMembers(before.designs, designs)) {
    const [documentId = '', dialect] = key.split(':')
    // Comes before the write below, which takes over the place of the unreadable record. Deleting
    // the entry makes sure that this happens once.
    if (unreadable.has(key)) {
      documentRecords.keep(recordKey(documentId, 'aside', newId()), unreadable.get(key))
      unreadable.delete(key)
    }
    // For a key that has left the state `design` is undefined, and that is passed on in place of a
    // packed design.
    documentRecords.keep(recordKey(documentId, 'design', dialect), design && packDesign(design))
  }
})

/** Another version's design is one of the versions of ours, and ours stays the latest. */
documentRecords.takeLate('design', (documentId, dialect, stored) => {
  const key = designKey(documentId, dialect as DialectId)
  const { designs } = useDataModelDesignsStore.getState()
  const late = readDesign(unpackDesign(stored))
  const ours = designs[key]
  const known = ours ? designRevisions(ours) : []
  // Plans are compared by value, so those we already have are not added a second time, whatever
  // their ids.
  const others = designRevisions(late).filter(
    ({ plan }) => !known.some((other) => sameValue(other.plan, plan)),
  )
  // `withDesign` expects the time as `updatedAt`, while a version calls it `createdAt`. It gives
  // out new ids and numbers, so the late ones play no part.
  const versions = others.map(({ createdAt, ...design }) => ({ ...design, updatedAt: createdAt }))
  // Starts from ours, adds their versions one by one and ends with ours again: with ours at 1 and
  // one of theirs, the result is ours, theirs, ours. If nothing of theirs is new, ours equals the
  // newest version and the history gains nothing.
  const next = ours ? [...versions, ours].reduce(withDesign, ours) : late
  useDataModelDesignsStore.setState({ designs: { ...designs, [key]: next } })
})

type NewDesign = Pick<DesignRecord, 'plan' | 'updatedAt' | 'sourceFingerprint'>

/**
 * Returns the record with the given design as its latest, and changes neither argument.
 */
function withDesign(
  record: DesignRecord | undefined,
  { plan, updatedAt, sourceFingerprint }: NewDesign,
): DesignRecord {
  const design = { plan, updatedAt, sourceFingerprint }
  const revisions = record ? designRevisions(record) : []
  const newest = revisions.at(-1)
  // Only the newest version is compared, so going back to an older plan counts as a change.
  // Without a history this is false, and the first version is made.
  const isSame =
    newest?.sourceFingerprint === sourceFingerprint && JSON.stringify(newest.plan) === JSON.stringify(plan)
  // Counts on from the newest number and not from the length of the history: after 26 comes 27,
  // even when only 25 versions are kept.
  const revision = {
    id: newId(),
    number: (newest?.number ?? 0) + 1,
    createdAt: updatedAt,
    plan,
    sourceFingerprint,
  }
  // The order decides: the first three are defaults that an existing record overrides, so its
  // baseline and settings survive a save, and the new design then overrides the record's old one.
  // A record without a baseline gets its previous plan as one.
  return {
    baseline: record?.plan ?? plan,
    baselineConfirmed: false,
    autoUpdate: false,
    ...record,
    ...design,
    history: isSame ? revisions : trimDesignHistory([...revisions, revision]),
  }
}
