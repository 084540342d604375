/*
 * Draws a pill for the updater's current status and a popover with the details and buttons that
 * fit it. The hook supplies the state; its status picks the text, and a status without a text
 * hides the whole indicator. A button calls one of the hook's actions, and the answer or a pushed
 * state comes back through the hook and redraws both pill and popover. The same text also goes
 * into a visually hidden live region, so that screen readers hear a change while the popover is
 * closed.
 */
import { useTranslation } from 'react-i18next'
import { formatBytes } from '../../base/byte-size'
import { officialSiteDomain } from '../../base/web-addresses'
import type { UpdateState } from '../../bridge/services/auto-update'
import { Button } from '../../ui-kit/button'
import { Download, RotateCw, TriangleAlert, X } from '../../ui-kit/icons'
import { Popover } from '../../ui-kit/popover'
import { Spinner } from '../../ui-kit/spinner'
import { formatRemainingTime, formatSpeed } from './amounts'
import { failureKey, statusKeys } from './update-status'
import { type AutoUpdate, useAutoUpdate } from './use-auto-update'
import '../progress.css'
import './update-indicator.css'

/**
 * Statuses left out here fall back to "neutral" in the pill's data-kind, which an update that is
 * merely available gets too.
 */
const kinds: Partial<Record<UpdateState['status'], string>> = {
  ready: 'ready',
  error: 'error',
  downloading: 'downloading',
}

/** The part that is done, in whole percent between 0 and 100. */
const shownPercent = ({ progress }: UpdateState) =>
  Math.round(Math.min(100, Math.max(0, progress?.percent || 0)))

/** Shows in the title bar that an update is coming, and lets the user steer it there. */
export function UpdateIndicator() {
  const { t } = useTranslation()
  const update = useAutoUpdate()
  // This error comes from a command or request that failed in the hook. It is separate from
  // state.error, which the updater reports, so the popover can show it as an alert above the
  // details of an unchanged state.
  const { state, error } = update
  // Idle and unsupported have no key, and neither has a state that hasn't arrived, so one check
  // covers all three.
  const statusKey = state && statusKeys[state.status]
  if (!statusKey) return null

  const text = t(statusKey)
  return (
    <>
      <Popover
        trigger={
          <button
            type="button"
            className="kr-update-pill"
            aria-label={text}
            data-kind={kinds[state.status] ?? 'neutral'}
          >
            <PillContent state={state} text={text} />
          </button>
        }
        placement="bottom-end"
        className="kr-update-popover"
        title={text}
        showClose
      >
        {(close) => (
          <div className="kr-update-details">
            {error !== undefined && <p role="alert">{t('updates.failedDetail')}</p>}
            <Details {...update} state={state} close={close} />
          </div>
        )}
      </Popover>
      <span className="kr-visually-hidden" aria-live="polite">
        {text}
      </span>
    </>
  )
}

/**
 * While checking or downloading, the status text gives way to a spinner or a percentage. The
 * button's aria-label still carries the text then.
 */
function PillContent({ state, text }: { state: UpdateState; text: string }) {
  const { t } = useTranslation()
  switch (state.status) {
    case 'checking':
      return <Spinner />
    case 'downloading':
      // The bar and the number use the same clamped value: a percent of 150 shows as 100, and a
      // missing or NaN percent as 0.
      return (
        <>
          <progress className="kr-progress" value={shownPercent(state)} max={100} aria-hidden="true" />
          {t('updates.percent', { percent: shownPercent(state) })}
        </>
      )
    default:
      return (
        <>
          {state.status === 'error' && <TriangleAlert aria-hidden="true" />}
          {state.status === 'available' && <Download aria-hidden="true" />}
          {text}
        </>
      )
  }
}

/**
 * The caller passes state once more after spreading the hook's result, because the hook's own type
 * allows undefined and the code here reads state.status unguarded.
 */
function Details({ state, actions, close }: AutoUpdate & { state: UpdateState; close: () => void }) {
  const { t } = useTranslation()
  const later = (
    <Button size="xs" variant="ghost" onClick={close}>
      {t('updates.later')}
    </Button>
  )
  // Without a site domain there is no page to offer, and the footers simply leave this button out.
  const manually = officialSiteDomain && (
    <Button size="xs" onClick={actions.openDownloadPage}>
      {t('updates.downloadManually')}
    </Button>
  )
  switch (state.status) {
    case 'available':
      return (
        <>
          {state.version && <p>{t('updates.versionLabel', { version: state.version })}</p>}
          <footer>
            <Button size="xs" variant="primary" onClick={actions.download}>
              {t('updates.downloadNow')}
            </Button>
            {later}
            {manually}
          </footer>
        </>
      )
    case 'downloading': {
      // Progress may be absent when the download starts, so sizes and speed begin at 0. The
      // remaining seconds get no default: undefined makes formatRemainingTime return an empty
      // text, and the separator dot before the time disappears with it.
      const { transferred = 0, total = 0, bytesPerSecond = 0, etaSeconds } = state.progress ?? {}
      const time = formatRemainingTime(etaSeconds)
      return (
        <>
          <progress
            className="kr-progress"
            value={shownPercent(state)}
            max={100}
            aria-label={t('updates.downloading')}
          />
          <p>
            {formatBytes(transferred)} / {formatBytes(total)} · {formatSpeed(bytesPerSecond)}
            {time && ` · ${t('updates.eta', { time })}`}
          </p>
          <footer>
            <Button size="xs" variant="danger" leadingIcon={<X />} onClick={actions.cancel}>
              {t('updates.cancelDownload')}
            </Button>
          </footer>
        </>
      )
    }
    // With staysDown set, the restart button is left out and the text switches to the by-hand
    // wording; closing the popover remains possible.
    case 'ready':
      return (
        <>
          {state.version && <strong>{t('updates.readyTitle', { version: state.version })}</strong>}
          <p>{t(state.staysDown ? 'updates.readyByHand' : 'updates.readyDetail')}</p>
          {state.releaseNotes && (
            <section>
              <strong>{t('updates.releaseNotes')}</strong>
              <p>{state.releaseNotes}</p>
            </section>
          )}
          <footer>
            {!state.staysDown && (
              <Button size="xs" variant="primary" onClick={actions.install}>
                {t('updates.restartNow')}
              </Button>
            )}
            {later}
            {manually}
          </footer>
        </>
      )
    // Retrying starts over with a check, whatever step failed, and is offered only if the updater
    // marks the error as retryable.
    case 'error':
      return (
        <>
          <p>{t(failureKey(state))}</p>
          <footer>
            {state.error?.retryable && (
              <Button size="xs" variant="primary" leadingIcon={<RotateCw />} onClick={actions.checkNow}>
                {t('updates.retry')}
              </Button>
            )}
            {manually}
          </footer>
        </>
      )
    // Checking ends up here. Idle and unsupported don't, since UpdateIndicator returns before it
    // renders any details for them.
    default:
      return <p>{t('updates.checking')}</p>
  }
}
