import type { Services } from '../../../bridge/services'
import type { ProtocolSendAnswer, ProtocolSendResult } from '../../../bridge/services/protocol'
import { useVariablesStore } from '../../../documents/variables/variables-store'
import { millisecondsText } from '../../../locales/written'
import { heldBack, requestError } from '../../../request/model/request-error'
import { httpOrder } from '../../../request/model/sending/http-order'
import type { RequestContext } from '../../../request/model/sending/request-context'
import { printScriptOutput } from './console'
import { linkToHost } from './host-link'
import type { Sending } from './sending'

/** Sends one request through the host, which runs its scripts, signs it and waits for the whole answer. */
export async function sendThroughHost(
  sending: Sending,
  { protocolApi, sessionApi }: Pick<Services, 'protocolApi' | 'sessionApi'>,
): Promise<void> {
  const { run, store, context, isCurrent } = sending
  const link = linkToHost(sending, sessionApi)
  const sent = protocolApi.send({
    ...httpOrder(sending.request, context, sending.parsed),
    home: sending.home,
    sessionId: link.id,
  })
  // A browser takes its time for the first number that it writes in a language: now nobody waits for it.
  globalThis.requestIdleCallback?.(() => millisecondsText(0))
  const answer = await sent
  if (!isCurrent()) return
  run.sent = answer.result.request
  run.report = answer.result.scripts
  if (run.signal.aborted) throw requestError('timeout', context.t('responseError.titleTimeout'))
  printScriptOutput(store, answer.result.scripts?.console)
  const { response, scripts } = resultOf(answer, context)

  for (const event of answer.events ?? []) link.take(event)
  if (scripts) {
    const { variables, variableHome, documentId } = context
    useVariablesStore.getState().applyScriptScopes(scripts, variables, variableHome, documentId)
  }
  store.setState({
    warnings: answer.warnings ?? [],
    scriptReport: scripts ?? null,
    result: response,
    sent: run.sent ?? null,
    // Together, or the page is drawn once more in between.
    running: false,
    state: scripts?.passed === false ? 'Failed' : 'Complete',
  })
}

/** What the host got, or its failure as an exception. */
function resultOf(answer: ProtocolSendAnswer, { t, request }: RequestContext): ProtocolSendResult['result'] {
  if (answer.success) return answer.result
  const { code, message } = answer.result.error
  switch (code) {
    case 'OAUTH_TOKEN_REQUIRED':
      throw requestError('sign_in', t('auth.oauth2.tokenRequired'))
    case 'AUTH_CONFIGURATION':
      throw requestError('sign_in', `${t('debug.errors.authConfiguration')}\n${message}`)
    case 'HELD_BACK':
      throw heldBack('invalid_request', message)
    case 'CREDENTIALS_KEPT':
      throw requestError('credentials_kept', message)
    case 'SCRIPT_FAILED':
      throw requestError('invalid_request', message)
    case 'maxResponseSize': {
      const bytes = request.settings.maxResponseSize
      throw requestError('response_size', t('debug.errors.responseSizeLimit', { bytes }))
    }
  }
  // Its kind is told from its words.
  throw new Error(message || t('debug.errors.requestFailed'))
}
