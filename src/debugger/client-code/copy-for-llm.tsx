/*
 * A button that copies the open request as Markdown and shows a check mark once that has worked.
 * The text is built only on a click, from the session as it is at that moment, and goes through
 * the filter for secrets before it is copied.
 */
import { Check, ClipboardCopy } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { errorText } from '../../base/error-text'
import { withoutSecretsOfPage } from '../../platform/secrets-of-page'
import { showErrorToast } from '../../ui-kit/app-toaster'
import { IconButton } from '../../ui-kit/icon-button'
import { useCopy } from '../../ui-kit/use-copy'
import type { DebugSession } from '../session/debug-session'
import type { SessionTarget } from '../session/session-target'

/** Copies what an assistant needs to know of the open request. */
export function CopyForLlm({ session, target }: { session: DebugSession; target: SessionTarget }) {
  const { t } = useTranslation()
  const { outcome, copy } = useCopy(1600)
  const isCopied = outcome === 'copied'

  // Catches its own errors, since the click handler drops the promise.
  async function write() {
    const problem = t('debug.copyLlmFailed')
    try {
      const { operationForLlm } = await import('./operation-for-llm')
      const text = operationForLlm(session, target)
      // Thrown before anything is copied, so the clipboard keeps what it had.
      if (text === undefined) throw new Error(problem)
      await copy(await withoutSecretsOfPage(text))
    } catch (error) {
      showErrorToast(problem, errorText(error), 'copy-for-llm')
    }
  }
  return (
    <IconButton
      icon={isCopied ? <Check /> : <ClipboardCopy />}
      label={t(isCopied ? 'debug.copyLlmCopied' : 'debug.copyLlm')}
      onClick={() => void write()}
    />
  )
}
