/*
 * Turns the open request into Markdown, passes it through the filter for the page's secrets and
 * copies the result. Success and failure each end in a toast with the same id, and no error
 * reaches the caller.
 */
import { errorText } from '../../base/error-text'
import { withoutSecretsOfPage } from '../../platform/secrets-of-page'
import type { Translate } from '../../request/model/translate'
import { appToaster, showErrorToast } from '../../ui-kit/app-toaster'
import { copyText } from '../../ui-kit/copy-text'
import type { DebugSession } from '../session/debug-session'
import type { SessionTarget } from '../session/session-target'

/** Copies what an assistant needs to know of the open request, and says how it went. */
export async function copyForLlm(session: DebugSession, target: SessionTarget, t: Translate): Promise<void> {
  const problem = t('debug.copyLlmFailed')
  try {
    const { operationForLlm } = await import('./operation-for-llm')
    const text = operationForLlm(session, target)
    // A request that can't be described and a copy that didn't work take the same way out, through
    // the catch below.
    if (text === undefined || !(await copyText(await withoutSecretsOfPage(text)))) throw new Error(problem)
    appToaster.create({
      id: 'copy-for-llm',
      type: 'success',
      title: t('debug.copyLlmCopied'),
      duration: 2000,
    })
  } catch (error) {
    showErrorToast(problem, errorText(error), 'copy-for-llm')
  }
}
