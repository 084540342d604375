import { RepairFailedError } from '../../ai/model/chat-client'
import { plainModelText } from '../../ai/model/model-json'
import { errorText } from '../../base/error-text'
import { tryJson } from '../../base/try-json'
import { i18n } from '../../locales/i18n'

/** Why there is no design: a model that declines says so in its own words, where a parser would only miss its brackets. */
export function designFailureText(failure: unknown): string {
  const reply = failure instanceof RepairFailedError ? plainModelText(failure.raw) : ''
  if (!reply || tryJson(reply) !== undefined) return errorText(failure)
  return /^[{[]/.test(reply)
    ? i18n.t('database.design.failed')
    : i18n.t('database.design.noTables', { reply })
}
