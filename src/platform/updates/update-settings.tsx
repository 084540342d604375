/*
 * Shows the running version with the updater's status beside it, one fitting action, and the
 * settings for checks, downloads and channel. Everything is drawn from the hook's state, and the
 * controls change nothing themselves: they send a command, and the switches move when its answer
 * or a pushed state arrives. A failed command and an error in the updater's state both turn the
 * status text into an alert.
 */
import { useTranslation } from 'react-i18next'
import { officialSiteDomain } from '../../base/web-addresses'
import type { UpdateChannel } from '../../bridge/services/auto-update'
import { Button } from '../../ui-kit/button'
import { Select } from '../../ui-kit/select'
import { SettingsRow, SettingsToggle } from '../settings/forms/settings-controls'
import { failureKey, statusKeys, unsupportedKey } from './update-status'
import { type AutoUpdate, useAutoUpdate } from './use-auto-update'

/** The running version, what the updater does, and the user's wishes about it. */
export function UpdateSettings() {
  const { t } = useTranslation()
  const update = useAutoUpdate()
  const { state, error, busy, checked, actions } = update
  // There is no state before the first answer, without an updater, or when the first request
  // failed. Only the last of these has something to say.
  if (!state) return error ? <p role="alert">{t('updates.failedDetail')}</p> : null

  const { status, currentVersion, settings } = state
  // A refused command sets the hook's error, whereas the updater reports its own failures inside
  // the state. Either one replaces the status text.
  const failed = error !== undefined || state.error !== undefined
  // An undefined entry falls through to the general status text, but an empty string doesn't. That
  // is why idle can stay blank before a check, and why the lookup below uses ?? and not ||.
  const quiet: Partial<Record<typeof status, string>> = {
    unsupported: t(unsupportedKey),
    ready: state.staysDown ? t('updates.readyByHand') : undefined,
    idle: checked ? t('updates.upToDate') : '',
  }
  // The assertion holds because the two statuses without a key, idle and unsupported, have a
  // string in quiet in every case.
  const text = failed ? t(failureKey(state)) : (quiet[status] ?? t(statusKeys[status]!))
  // Follows the status text while downloading: 42.6 is shown as " · 43%".
  const percent = status === 'downloading' ? ` · ${Math.round(state.progress?.percent ?? 0)}%` : ''

  // An unsupported updater gets no settings rows. The others are locked while a command runs,
  // since the hook would drop a second one, and the channel is also locked during a check, a
  // download and while an update is ready.
  return (
    <>
      <SettingsRow
        label={
          <>
            {t('settings.updates.currentVersion')} <bdi>{currentVersion || '—'}</bdi>
          </>
        }
        description={
          <span role={failed ? 'alert' : 'status'}>
            {text}
            {percent}
          </span>
        }
      >
        <UpdateActions {...update} />
      </SettingsRow>
      {status !== 'unsupported' && (
        <>
          <SettingsRow label={t('settings.updates.autoCheck')}>
            <SettingsToggle
              label={t('settings.updates.autoCheck')}
              checked={settings.autoCheckEnabled}
              onChange={actions.setAutoCheck}
              disabled={busy}
            />
          </SettingsRow>
          <SettingsRow label={t('settings.updates.autoDownload')}>
            <SettingsToggle
              label={t('settings.updates.autoDownload')}
              checked={settings.autoDownloadEnabled}
              onChange={actions.setAutoDownload}
              disabled={busy}
            />
          </SettingsRow>
          <SettingsRow label={t('settings.updates.channel')}>
            <Select
              value={settings.channel}
              onValueChange={(channel) => actions.setChannel(channel as UpdateChannel)}
              ariaLabel={t('settings.updates.channel')}
              disabled={busy || ['checking', 'downloading', 'ready'].includes(status)}
              options={[
                { value: 'stable', label: t('settings.updates.channelStable') },
                { value: 'beta', label: t('settings.updates.channelBeta') },
              ]}
            />
          </SettingsRow>
        </>
      )}
    </>
  )
}

/** The one thing to do in the updater's state, and the way by hand where it can't go on. */
function UpdateActions({ state, busy, actions }: AutoUpdate) {
  const { t } = useTranslation()
  const manually = officialSiteDomain && (
    <Button onClick={actions.openDownloadPage}>{t('updates.downloadManually')}</Button>
  )
  // UpdateSettings returns before rendering this component if there is no state, so the assertion
  // holds.
  switch (state!.status) {
    case 'unsupported':
      return manually
    case 'ready':
      // With staysDown set there is no restart to offer; the status text then carries the by-hand
      // wording.
      return state!.staysDown ? null : (
        <Button variant="primary" disabled={busy} onClick={actions.install}>
          {t('updates.restartNow')}
        </Button>
      )
    case 'downloading':
      // Cancelling isn't disabled while busy. The hook sends it past the lock of the other
      // commands, so it gets through even if the download command is still waiting for its answer.
      return <Button onClick={actions.cancel}>{t('updates.cancelDownload')}</Button>
    case 'available':
      return (
        <Button variant="primary" disabled={busy} onClick={actions.download}>
          {t('updates.downloadNow')}
        </Button>
      )
    case 'checking':
    case 'idle':
    case 'error': {
      // Busy is set at the click, before the updater has reported that it is checking, so the
      // button is locked without a gap.
      const checking = busy || state!.status === 'checking'
      return (
        <>
          {state!.status === 'error' && manually}
          <Button disabled={checking} onClick={actions.checkNow}>
            {t(checking ? 'updates.checking' : 'settings.updates.checkNow')}
          </Button>
        </>
      )
    }
  }
}
