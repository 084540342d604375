import { errorText } from '../../../base/error-text'
import { fillBraces } from '../../../base/names-in-braces'
import { answerPart, type ProtocolSendAnswer } from '../../../bridge/services/protocol'
import type { SessionEvent } from '../../../bridge/services/session'
import { operationProtocol } from '../../../openapi/operation-protocol'
import { fillAnyJson } from '../../../request/model/fill-json'
import { generatedFor } from '../../../request/model/generated-values'
import { hasScripts } from '../../../request/model/has-scripts'
import { isHeldBack } from '../../../request/model/request-error'
import { largestResponse } from '../../../request/model/runner-settings'
import type { SentRequest } from '../../../request/model/sent-request'
import { fillAll, valuesOfScopes } from '../../../request/model/variables'
import { unlessAborted } from '../../abort-signals'
import { CredentialGuard } from '../../network/credential-guard'
import { failureText } from '../../network/failure-text'
import { RequestFailure } from '../../network/request-failure'
import { transportFrom } from '../../network/transport'
import { withUnusedProxy } from '../../network/unused-proxy'
import { SessionLog } from '../../sessions/session-log'
import type { Grant } from '../wish'
import { Cookies, cookiesAfter, cookiesOf } from './cookies'
import { credentialsFromScript, credentialsOf } from './credentials'
import { type Draft, draftOf, fillsVariables, headerRecord, operationOf } from './draft'
import { EventStream, HeardEnough } from './event-stream'
import { fillDraft } from './fill-draft'
import { GrowingAnswer } from './growing-answer'
import { bodyText, type Outgoing, outgoingOf } from './outgoing'
import type { RequestOrder } from './request-order'
import { responseOf } from './response-of'
import { scopesOf } from './scopes'
import { ScriptPermissions } from './script-permissions'
import type { ScriptContext, Scripts } from './scripts'
import { type Received, type SendRules, send } from './send'

const scriptFailed = 'The script before the request failed, so nothing was sent.'

/** The page offers to send such a request all the same. */
const heldBackCode = 'HELD_BACK'

/** A timer can't wait for ever. */
const longestTimer = 2 ** 31 - 1

/** Runs the script before, fills in the variables, signs, sends, and runs the script after. Never fails itself. */
export async function runRequest(
  order: RequestOrder,
  stopped: AbortSignal,
  onEvent: (event: SessionEvent) => void,
  grant: Grant,
): Promise<ProtocolSendAnswer> {
  const operation = operationOf(order)
  const protocol = operation ? operationProtocol(operation) : 'http'
  const limitMs = protocol === 'sse' ? (order.maxStreamMs ?? 60_000) : (order.timeoutMs ?? 30_000)
  const late = new AbortController()
  const mayEnd = protocol === 'sse' && order.endsStreams
  let clock: NodeJS.Timeout | undefined
  const startClock = () => {
    clearTimeout(clock)
    const end = () => late.abort(mayEnd ? new HeardEnough() : undefined)
    clock = setTimeout(end, limitMs > 0 ? limitMs : longestTimer)
  }
  startClock()
  let waiting = 0
  const ask: Grant = async (wish) => {
    // Whoever is asked may think about it.
    clearTimeout(clock)
    waiting++
    const isGranted = await unlessAborted(stopped, grant(wish))
    if (--waiting === 0) startClock()
    return isGranted
  }
  const guard = new CredentialGuard(order.home, ask)
  const signal = AbortSignal.any([stopped, late.signal])
  // The page shows the answer to a query as a whole.
  const log = new SessionLog(order.sessionId, onEvent, signal, order.maxEvents)
  const stream =
    protocol === 'graphql' ? undefined : new EventStream(log, mayEnd ? order.maxEvents : undefined)
  const { sessionId } = order
  const growing = new GrowingAnswer((data) =>
    onEvent({ sessionId, seq: -1, at: Date.now(), direction: 'in', kind: answerPart, data }),
  )
  const { keptCookies, home } = order
  const cookies = keptCookies || !home ? new Cookies(keptCookies) : cookiesOf(home.documentId)
  const permissions = new ScriptPermissions(order, guard, ask, cookies)
  const rules = {
    ...rulesOf(order, cookies),
    mayCarry: (request: Outgoing, isRedirected: boolean) =>
      guard.letPass(request, isRedirected ? 'redirect' : undefined),
  }
  const { before = '', after = '' } = order.scripts ?? {}
  let scripts: Scripts | undefined
  let request: SentRequest | undefined
  try {
    if (hasScripts({ before, after })) {
      // Its libraries take longer to load than most requests to answer.
      const loaded = await import('./scripts')
      await permissions.letRead(before + after)
      scripts = new loaded.Scripts(order, guard.foreign, signal, cookies, async (draft, auth) => {
        const watched = {
          ...rules,
          maxResponseSize: largestResponse,
          mayGo: (request: Outgoing) => permissions.letSpeak(request),
          mayCarry: (request: Outgoing) => guard.letPass(request, 'script'),
        }
        const outgoing = await outgoingOf(draft)
        const started = performance.now()
        const received = await send(outgoing, credentialsFromScript(auth), watched, signal)
        permissions.hears(received)
        return answerForScripts(received, rules, Math.round(performance.now() - started))
      })
    }
    const typed = draftOf(order)
    const draft =
      scripts && before.trim()
        ? await scripts.run('prerequest', before, typed, {
            cookies: await cookiesAfter(String(order.serverUrl), [], rules.cookies),
          })
        : typed
    if (scripts?.skipsRequest) throw new Error('The script before the request has called it off.')
    // Half signed or half filled in, it could do anything.
    const problem = scripts?.report.prerequest[0]?.error?.message
    if (problem) throw new RequestFailure(`${scriptFailed} ${problem}`, 'SCRIPT_FAILED')

    // The page has filled in queries itself.
    const isOpen = protocol !== 'graphql' && fillsVariables(order)
    const scopes = scripts?.scopes ?? scopesOf(order)
    const generated = isOpen ? await generatedFor([draft, order.auth, scopes]) : undefined
    const valueFor = valuesOfScopes(scopes, order.baseUrl, generated)
    const filled = isOpen ? fillAll(valueFor, (value) => fillDraft(draft, value, order.isAsItIs)) : draft
    const fill = {
      text: (text: string) => (isOpen ? fillBraces(text, valueFor) : text),
      json: (json: string) => (isOpen ? fillAnyJson(json, valueFor) : json),
    }
    const credentials = order.auth && (await credentialsOf(order.auth, fill, order.isAsItIs))

    const outgoing = await outgoingOf(filled)
    const isTurned = before.trim() !== '' && new URL(outgoing.url).origin !== order.serverUrl
    if (isTurned || order.knownHosts) await permissions.letSpeak(outgoing)
    const started = performance.now()
    const received = await send(outgoing, credentials, rules, signal, {
      stream,
      growing,
      onSend: (sent) => {
        request = sentRequest(sent, filled)
      },
    })
    const durationMs = Math.round(performance.now() - started)
    if (scripts && after.trim()) {
      permissions.hears(received)
      await scripts.run('test', after, filled, await answerForScripts(received, rules, durationMs))
      stopped.throwIfAborted()
    }
    const kept = await rules.cookies?.keptFor(received.url)
    return {
      success: true,
      warnings: received.warnings,
      events: log.events(),
      result: {
        request: request!,
        response: { ...responseOf(received, durationMs, order.takesUnread), ...(kept && { cookies: kept }) },
        ...(scripts && { scripts: scripts.report }),
        ...(order.keptCookies && { keptCookies: await cookies.all() }),
      },
    }
  } catch (error) {
    // The beginning is all there will be of it.
    growing.flush()
    if (growing.hasBegun && after.trim() && scripts?.report.test.length === 0) scripts.skipTests()
    const isLate = late.signal.aborted && !stopped.aborted
    const reason = isLate ? new RequestFailure(`Request timed out after ${limitMs} ms`, 'timeout') : error
    const code =
      reason instanceof RequestFailure ? reason.code : isHeldBack(reason) ? heldBackCode : undefined
    const said = code ? errorText(reason) : failureText(reason)
    const message = request ? await withUnusedProxy(said, request.url, rules.transport) : said
    const result = { error: { code, message }, request, scripts: scripts?.report }
    return { success: false, error: message, ...(code && { code }), result }
  } finally {
    clearTimeout(clock)
    growing.end()
    log.flush()
    scripts?.end()
  }
}

const sentRequest = ({ method, url, header, body }: Outgoing, draft: Draft): SentRequest => ({
  method,
  url,
  headers: headerRecord(header),
  ...(body && { body: bodyText(draft) }),
})

function rulesOf(
  { network, runner, scripts, maxResponseSize = 2 * 1024 * 1024 }: RequestOrder,
  cookies: Cookies,
): SendRules {
  const { followRedirects, maxRedirects, disableCookies } = runner?.requester ?? {}
  // Half an answer can't be tested.
  const isTested = Boolean(scripts?.after?.trim())
  return {
    transport: transportFrom(network, runner),
    maxResponseSize: isTested ? largestResponse : Math.min(maxResponseSize, largestResponse),
    followRedirects: followRedirects !== false,
    maxRedirects: maxRedirects ?? 10,
    ...(!disableCookies && { cookies }),
  }
}

async function answerForScripts(
  received: Received,
  { cookies }: SendRules,
  responseTime: number,
): Promise<ScriptContext> {
  const { status, statusText, header, body, url } = received
  const response = {
    code: status,
    status: statusText,
    header,
    stream: { type: 'Base64' as const, data: body.toString('base64') },
    responseTime,
  }
  return { response, cookies: await cookiesAfter(url, header, cookies) }
}
