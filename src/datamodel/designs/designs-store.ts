import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { fingerprint } from '../../base/fingerprint'
import { newId } from '../../base/id'
import { documentStorage } from '../../documents/document-storage'
import type { DatabaseDesign } from '../core/design/database-design'
import type { DialectId } from '../core/sql/dialects'
import { type DesignRecord, designRevisions, trimDesignHistory } from './design-history'
import { normalizeDesign, readDesigns, type SavedDesigns, withoutAutomatic } from './saved-designs'

interface DataModelDesignsStore extends SavedDesigns {
  /** Fails on a plan that is no sound design, with nothing changed. */
  save: (key: string, plan: DatabaseDesign, specText: string) => void
  setAutomatic: (key: string, on: boolean) => void
  /** The user has executed the current design. */
  confirmBaseline: (key: string) => void
}

export const designKey = (documentId: string | null, dialect: DialectId): string =>
  `${documentId ?? ''}:${dialect}`

export const useDataModelDesignsStore = create<DataModelDesignsStore>()(
  persist(
    (set, get) => {
      const change = (key: string, patch: (record: DesignRecord) => Partial<DesignRecord>) => {
        const record = get().designs[key]
        if (record) set({ designs: { ...get().designs, [key]: { ...record, ...patch(record) } } })
      }
      return {
        designs: {},
        unreadable: {},
        save(key, given, specText) {
          const plan = normalizeDesign(given)
          const record = get().designs[key]
          const updatedAt = new Date().toISOString()
          const next = withDesign(record, { plan, updatedAt, sourceFingerprint: fingerprint(specText) })
          set({ designs: { ...get().designs, [key]: next } })
        },
        setAutomatic: (key, autoUpdate) => change(key, () => ({ autoUpdate })),
        confirmBaseline: (key) =>
          change(key, (record) => ({
            baseline: record.plan,
            baselineConfirmed: true,
            baselineRevisionId: designRevisions(record).at(-1)!.id,
          })),
      }
    },
    {
      name: 'korrindal:data-model-designs:v1',
      version: 2,
      storage: documentStorage<SavedDesigns>(),
      partialize: ({ designs, unreadable }) => ({ designs, unreadable }),
      migrate: withoutAutomatic,
      merge: (stored, current) => ({ ...current, ...readDesigns(stored) }),
    },
  ),
)

type NewDesign = Pick<DesignRecord, 'plan' | 'updatedAt' | 'sourceFingerprint'>

function withDesign(record: DesignRecord | undefined, design: NewDesign): DesignRecord {
  const { plan, updatedAt: createdAt, sourceFingerprint } = design
  const revisions = record ? designRevisions(record) : []
  const newest = revisions.at(-1)
  const isSame =
    newest?.sourceFingerprint === sourceFingerprint && JSON.stringify(newest.plan) === JSON.stringify(plan)
  const revision = { id: newId(), number: (newest?.number ?? 0) + 1, createdAt, plan, sourceFingerprint }
  return {
    baseline: record?.plan ?? plan,
    baselineConfirmed: false,
    autoUpdate: false,
    ...record,
    ...design,
    history: isSame ? revisions : trimDesignHistory([...revisions, revision]),
  }
}
