import { RepairFailedError } from '../../ai/model/chat-client'
import { newId } from '../../base/id'
import { isFilled, isRecord } from '../../base/record'
import { redactSecrets } from '../../request/model/redact-secrets'
import { classifyRequestError, type RequestErrorKind } from '../../request/model/request-error'
import type { Translate } from '../../request/model/translate'
import type { ChatMessage } from './chat-session'

const headings: Partial<Record<RequestErrorKind, string>> = {
  model_missing: 'modelMissing',
  network_error: 'modelConnection',
  timeout: 'modelConnection',
  model_connection: 'modelConnection',
  authentication: 'modelConnection',
  contract: 'contract',
}

const noModel = /configure an? (?:ai )?model|no model configured|model.*not configured/is

/** Whoever reads one of these can do something about it in the settings. */
const aboutSettings = /model|provider|api key|unauthor|401|403|quota|rate limit|not configured|configuration/i

/** What the assistant says when it has no answer. */
export function assistantErrorMessage(error: unknown, t: Translate, time = Date.now()): ChatMessage {
  const { message: own, code } = isRecord(error) ? error : {}
  const said = [own, error].find(isFilled) ?? t('aiChat.error.fallback')
  const message = redactSecrets(said)
  const kind = noModel.test(message) ? 'model_missing' : classifyRequestError({ code, message })
  // Such a message was written for the model, and tells few users whose fault it is.
  const heading =
    error instanceof RepairFailedError
      ? t('aiChat.errors.unusableReply')
      : headings[kind] && t(`responseError.${headings[kind]}`)
  const isForSettings =
    aboutSettings.test(message) || ['network_error', 'timeout', 'model_missing'].includes(kind)
  return {
    id: newId(),
    role: 'assistant',
    content: heading ? `${heading}\n\n${message}` : t('aiChat.error.prefix', { message }),
    cards: [],
    timestamp: time,
    ...(isForSettings && { actions: [{ id: 'open-ai-settings', label: t('aiChat.error.configure') }] }),
  }
}
