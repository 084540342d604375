import type { ServiceFailure } from '../../ai/model/service-failure'
import { i18n } from '../../locales/i18n'
import { InvalidReview } from '../model/read-findings'

/** The HTTP status that a failure came with. */
export function statusOf(error: unknown): number | undefined {
  const { status } = Object(error) as Partial<ServiceFailure>
  return typeof status === 'number' ? status : undefined
}

/**
 * A failure of the model in the words of the review. It keeps its status.
 *
 * @param refused the text for all that is neither an empty allowance nor a fault of the service
 */
export function reviewFailure(error: unknown, refused = 'qualityErrors.reviewFailed'): unknown {
  if (error instanceof InvalidReview) return new Error(i18n.t('qualityErrors.invalidReview'))
  const status = statusOf(error)
  if (status === undefined || (error as ServiceFailure).isExplained) return error
  return Object.assign(new Error(i18n.t(textFor(status, refused), { status })), { status })
}

function textFor(status: number, refused: string): string {
  if (status === 402) return 'qualityErrors.quotaExhausted'
  return status >= 500 ? 'qualityErrors.upstreamUnavailable' : refused
}
