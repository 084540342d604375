import type { UpdateState } from '../../bridge/services/auto-update'

/** The words for what is happening; a quiet updater has none. */
export const statusKeys: Partial<Record<UpdateState['status'], string>> = {
  checking: 'updates.checking',
  available: 'updates.available',
  downloading: 'updates.downloading',
  ready: 'updates.ready',
  error: 'updates.failed',
}

export const failureKey = (state?: UpdateState) =>
  state?.error?.code === 'feed_unavailable' ? 'updates.feedUnavailable' : 'updates.failedDetail'
