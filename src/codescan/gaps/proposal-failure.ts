import { i18n } from '../../locales/i18n'
import type { ScanDiagnostic, ScanFailureReason } from '../model/records'

interface Refusal {
  error?: string
  reason?: ScanFailureReason
  diagnostic?: ScanDiagnostic
}

/** A service that fails like this does so whatever it is asked. */
export class ServiceFailure extends Error {
  override name = 'ServiceFailure'
  constructor(
    message: string,
    /** Before the next question, each time that this comes again; behind the last of them nobody asks any more. */
    readonly pausesMs: readonly number[],
  ) {
    super(message)
  }
}

const atOnce = [0, 0]
/** A line that breaks for a minute shall cost no night's work. */
const patiently = [0, 10_000, 60_000]

const pausesFor: Partial<Record<ScanFailureReason, readonly number[]>> = {
  auth: atOnce,
  credits: atOnce,
  config: atOnce,
  rate: patiently,
  upstream: patiently,
  network: patiently,
}

/** Why a model has proposed nothing, and what helps. */
export function proposalFailure({ error, reason, diagnostic }: Refusal): Error {
  const text = reason
    ? i18n.t([`codeScan.aiError_${reason}`, 'codeScan.aiError_error'])
    : error || i18n.t('codeScan.aiNothingFilled')
  const message = diagnostic ? `${text} [${diagnostic}]` : text
  const pausesMs = reason && pausesFor[reason]
  return pausesMs ? new ServiceFailure(message, pausesMs) : new Error(message)
}
