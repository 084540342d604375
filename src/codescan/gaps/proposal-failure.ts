import { i18n } from '../../locales/i18n'
import type { ScanDiagnostic, ScanFailureReason } from '../model/records'

interface ProposalFailure {
  error?: string
  reason?: ScanFailureReason
  diagnostic?: ScanDiagnostic
}

/** Why a model has proposed nothing, and what helps. */
export function proposalFailure({ error, reason, diagnostic }: ProposalFailure): Error {
  const text = reason
    ? i18n.t([`codeScan.aiError_${reason}`, 'codeScan.aiError_error'])
    : error || i18n.t('codeScan.aiNothingFilled')
  return new Error(diagnostic ? `${text} [${diagnostic}]` : text)
}
