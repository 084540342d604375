import { officialSiteDomain } from '../../base/web-addresses'
import type { UpdateState } from '../../bridge/services/auto-update'

/** The words for what is happening; a quiet updater has none. */
export const statusKeys: Partial<Record<UpdateState['status'], string>> = {
  checking: 'updates.checking',
  available: 'updates.available',
  downloading: 'updates.downloading',
  ready: 'updates.ready',
  error: 'updates.failed',
}

/** What names the way by hand needs a site to download from. */
const withoutSite = officialSiteDomain ? '' : 'NoSite'
export const unsupportedKey = `updates.unsupportedDetail${withoutSite}`

const failureKeys: Record<string, string> = {
  feed_unavailable: `updates.feedUnavailable${withoutSite}`,
  not_genuine: 'updates.notGenuine',
  damaged: 'updates.damaged',
  download_failed: 'updates.downloadFailed',
  install_failed: 'updates.installFailed',
}
export const failureKey = (state?: UpdateState) =>
  failureKeys[state?.error?.code ?? ''] ?? 'updates.failedDetail'
