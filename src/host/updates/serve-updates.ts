import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { version } from '../../../package.json'
import { hasDisplay } from '../../../scripts/browser.mjs'
import { onOfficialSite } from '../../base/web-addresses'
import { flushWindows } from '../flush-windows'
import type { Host } from '../host'
import { ownInstallation } from '../installation'
import { Updater, type UpdateSource } from './updater'

const firstCheckMs = 10_000
const checkEveryMs = 6 * 3_600_000

export async function serveUpdates(host: Host): Promise<void> {
  const updater = new Updater({
    currentVersion: version,
    folder: host.folder,
    source: updateSource(),
    staysDown: staysDown(),
    announce: (state) => host.broadcast('auto-update:state-changed', state),
  })
  await updater.start()

  host.handle('auto-update:get-state', () => updater.state)
  host.handle('auto-update:check-now', () => updater.check())
  host.handle('auto-update:download', () => updater.download())
  host.handle('auto-update:cancel', () => updater.cancel())
  host.handle('auto-update:set-auto-check', ({ enabled }) => updater.choose({ autoCheckEnabled: enabled }))
  host.handle('auto-update:set-auto-download', ({ enabled }) =>
    updater.choose({ autoDownloadEnabled: enabled }),
  )
  host.handle('auto-update:set-channel', ({ channel }) => updater.choose({ channel }))
  host.handle('auto-update:skip-version', ({ version }) => updater.choose({ skipped: version }))
  const downloadPage = onOfficialSite('/download.html')
  host.handle('auto-update:open-download-page', async () =>
    downloadPage && (await host.shell.openExternal(downloadPage))
      ? { success: true }
      : { success: false, error: 'The download page could not be opened.' },
  )

  let restarts = false
  host.handle('auto-update:install', async () => {
    if (updater.state.status !== 'ready') return { success: false, error: 'No update has been downloaded.' }
    const [refusal] = await flushWindows(host)
    if (refusal) return { success: false, error: refusal.error }
    const state = await updater.install()
    if (state.error || state.staysDown) return state
    restarts = true
    // Not awaited: the program ends only once this request has its answer. The user may stay after all, and whoever quits
    // later wants no new start.
    void host.shell.close().finally(() => {
      restarts = false
    })
    return state
  })

  const check = () => {
    void updater.stayInUse()
    const { settings, error } = updater.state
    // What could not be put in place is told until somebody asks again.
    if (settings.autoCheckEnabled && error?.code !== 'install_failed') void updater.check()
  }
  const timers = [setTimeout(check, firstCheckMs), setInterval(check, checkEveryMs)]

  host.onShutdown(async () => {
    for (const timer of timers) clearTimeout(timer)
    // Only a program that has ended leaves its data folder to the next.
    if (restarts) process.once('exit', startAgain)
    await updater.end()
  })
}

/** A clone builds itself from its sources, which would undo any update. */
function updateSource(): UpdateSource | undefined {
  const { KORRINDAL_UPDATE_FEED: feed, KORRINDAL_UPDATE_KEY: publicKey } = process.env
  const installation = ownInstallation()
  return feed && publicKey && installation ? { feed, publicKey, ...installation } : undefined
}

/** A container ends with its first process, and a service takes all that it has started with it. */
const staysDown = () =>
  process.pid === 1 ||
  (process.ppid === 1 && ['/.dockerenv', '/run/.containerenv'].some((sign) => existsSync(sign))) ||
  (!hasDisplay() && process.env.INVOCATION_ID !== undefined)

const startAgain = () =>
  spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
    detached: true,
    stdio: 'ignore',
  }).unref()
