import { useAiBackend } from '../ai/ai-backend'
import { assistantErrorMessage } from '../chat/model/assistant-error'
import { i18n } from '../locales/i18n'
import { said } from '../locales/said'

/** What the conversation says of a failure. Whoever connected a model of their own has no account to look at. */
export function failureMessage(error: unknown) {
  const { content, actions } = assistantErrorMessage(error, i18n.t)
  const hasAccount = useAiBackend.getState().backend?.kind === 'service'
  const label = i18n.t('aiModel.title')
  return {
    content: said(content),
    actions: hasAccount ? actions : actions?.map((action) => ({ ...action, label })),
  }
}
