/*
 * Shows the phase of a running design, the time since its start and a button to cancel it. A hook
 * ticks once a second and renders the time anew.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { elapsedText } from '../../locales/written'
import { Button } from '../../ui-kit/button'
import { Spinner } from '../../ui-kit/spinner'
import type { DesignRun } from './design-runs'

/** From then on a word calms who waits. */
const longWait = 30

export function DesignProgress({ run, onCancel }: { run: DesignRun; onCancel: () => void }) {
  const { t } = useTranslation()
  const elapsed = useElapsedSeconds(run.startedAt)
  return (
    <div className="kr-design-progress">
      <Spinner />
      <p>
        <span role="status">{t(`database.quick.progress.${run.phase}`)}</span>
        {` · ${elapsedText(elapsed)}`}
        {elapsed >= longWait && <small>{t('database.quick.progress.wait')}</small>}
      </p>
      <Button size="xs" onClick={onCancel}>
        {t('common.cancel')}
      </Button>
    </div>
  )
}

/**
 * Counts from the start of the run, not from mounting, so leaving the screen and returning doesn't
 * reset it.
 */
function useElapsedSeconds(since: number): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  // A run may start after the last tick: 4200 - 5000 would give -1, shown as 0.
  return Math.max(0, Math.floor((now - since) / 1000))
}
