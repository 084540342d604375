import { useTranslation } from 'react-i18next'
import { fingerprint } from '../../base/fingerprint'
import { useDocumentStore } from '../../documents/use-document-store'
import { useDebouncedValue } from '../../platform/files/use-debounced-value'
import type { DesignRecord } from './design-history'

/** Tells where the tables come from. */
export function DesignStatus({ design }: { design: DesignRecord | undefined }) {
  const { t } = useTranslation()
  return (
    <p className="kr-data-model-status">
      <strong>{t(design ? 'database.design.active' : 'database.design.extracted')}</strong>
      {design ? <Freshness of={design} /> : t('database.design.extractedHint')}
    </p>
  )
}

function Freshness({ of: { sourceFingerprint } }: { of: DesignRecord }) {
  const { t } = useTranslation()
  const id = useDocumentStore((state) => state.activeId)
  const text = useDocumentStore(
    ({ documents }) => documents.find((document) => document.id === id)?.value ?? '',
  )
  const settled = useDebouncedValue(text, 150, id)
  const isStale = fingerprint(settled) !== sourceFingerprint
  return t(isStale ? 'database.design.stale' : 'database.design.activeHint')
}
