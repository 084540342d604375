/*
 * Shows a bold label and a hint as one paragraph, both picked by whether a design record is given
 * and whether `useIsStale` finds it stale.
 */
import { useTranslation } from 'react-i18next'
import type { DesignRecord } from './design-history'
import { useIsStale } from './use-is-stale'

/** Tells where the tables come from. */
export function DesignStatus({ design }: { design: DesignRecord | undefined }) {
  const { t } = useTranslation()
  const isStale = useIsStale(design)
  // Staleness is asked first, so a stale record keeps the "active" label but gets the "stale"
  // hint.
  const hint = isStale ? 'stale' : design ? 'activeHint' : 'extractedHint'
  return (
    <p className="kr-data-model-status">
      <strong>{t(design ? 'database.design.active' : 'database.design.extracted')}</strong>
      {t(`database.design.${hint}`)}
    </p>
  )
}
