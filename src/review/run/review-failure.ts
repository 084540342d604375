import type { ServiceFailure } from '../../ai/model/service-failure'
import { i18n } from '../../locales/i18n'
import { InvalidReview } from '../model/read-findings'

/** The HTTP status that a failure came with. */
export function statusOf(error: unknown): number | undefined {
  const { status } = Object(error) as Partial<ServiceFailure>
  return typeof status === 'number' ? status : undefined
}

/** Keys of what is said where the service itself has not failed. */
export interface RefusalTexts {
  exhausted?: string
  refused?: string
}

/** A failure of the model in the words of the review. It keeps its status. */
export function reviewFailure(error: unknown, texts: RefusalTexts = {}): unknown {
  if (error instanceof InvalidReview) return new Error(i18n.t('qualityErrors.invalidReview'))
  const status = statusOf(error)
  if (status === undefined || (error as ServiceFailure).isExplained) return error
  return Object.assign(new Error(i18n.t(textFor(status, texts), { status })), { status })
}

function textFor(
  status: number,
  { exhausted = 'qualityErrors.quotaExhausted', refused = 'qualityErrors.reviewFailed' }: RefusalTexts,
): string {
  if (status === 402) return exhausted
  return status >= 500 ? 'qualityErrors.upstreamUnavailable' : refused
}
