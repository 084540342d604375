import { RepairFailedError } from '../../ai/model/chat-client'
import { plainModelText } from '../../ai/model/model-json'
import { errorText } from '../../base/error-text'
import { isRecord, isText } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { i18n } from '../../locales/i18n'

/** Why there is no design: a model that declines says so in its own words, where a parser would only miss its brackets. */
export function designFailureText(failure: unknown): string {
  const reply = failure instanceof RepairFailedError ? plainModelText(failure.raw) : ''
  const answer = tryJson(reply)
  if (!reply || (isRecord(answer) && answer.tables)) return errorText(failure)
  if (answer === undefined && /^[{[]/.test(reply)) return i18n.t('database.design.failed')
  // Many can answer with nothing but JSON, also to decline.
  const words = isRecord(answer) ? Object.values(answer).filter(isText).join('\n') : ''
  return i18n.t('database.design.noTables', { reply: words || reply })
}
