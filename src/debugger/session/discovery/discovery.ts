/*
 * Asks the server of a session what it offers and keeps the result, the loading flag and the error
 * in the session's store. Questions go through the desktop bridge or, for GraphQL without one,
 * directly by introspection. One controller, `asking`, marks the current question, and a late
 * answer to an earlier one is dropped. A subscription to the store discards findings as soon as an
 * edit points to another server, way or user. Changes to the configuration must therefore come
 * before `discover`, since afterwards they would abort it.
 */
import { errorText } from '../../../base/error-text'
import type { JsonObject } from '../../../base/record'
import { tryJson } from '../../../base/try-json'
import { granted } from '../../../bridge/answers'
import { whileSending } from '../../../documents/credentials/credential-questions'
import { i18n } from '../../../locales/i18n'
import { isCredentialHeader } from '../../../openapi/secrets/credential-header'
import type { DiscoveryResult } from '../../../request/model/discovery-result'
import { classifyRequestError, requestError } from '../../../request/model/request-error'
import { discoveryConnection } from '../../../request/model/sending/discovery-connection'
import type { RequestContext } from '../../../request/model/sending/request-context'
import { connectionErrorKey } from '../../../request/model/troubleshoot'
import { valueText } from '../../../request/model/value-text'
import { hasFreshToken } from '../../../request/refresh-token'
import { showErrorToast } from '../../../ui-kit/app-toaster'
import type { DebugSessionState } from '../model/session-state'
import { homeOfRequest, letPass } from '../run/credentials'
import { type RequestSource, readyToSend, requestContext } from '../run/request-context'
import { introspect } from './introspect'

/** Asks a server what it offers. What came of it stands in the session's store. */
export interface Discovery {
  /** @param overrides members of the protocol's configuration, for this time only */
  discover: (overrides?: JsonObject) => Promise<void>
  /** gRPC: asks the server itself, whatever its services were read from before. */
  discoverReflection: () => Promise<void>
  /** gRPC: lets the user pick .proto files, or a folder of them. */
  importProto: (directory?: boolean) => Promise<void>
}

/** What was found belongs to one server, asked in one way by one user. */
const wayFields = ['reflection', 'protoPaths', 'tls', 'transport', 'command', 'args', 'cwd', 'env']

/**
 * An auth with a fresh token does not count as another user, so such a change neither drops the
 * findings nor aborts a running question. The fields of the configuration are compared by
 * identity: a new array with equal paths counts as a change.
 */
const asksAnother = (state: DebugSessionState, before: DebugSessionState): boolean =>
  state.url !== before.url ||
  state.headersText !== before.headersText ||
  (state.values !== before.values && headerRows(state) !== headerRows(before)) ||
  (state.auth !== before.auth && !hasFreshToken(state.auth)) ||
  wayFields.some((field) => state.protocolConfig[field] !== before.protocolConfig[field])

/** Those that say who asks. */
const headerRows = ({ values }: DebugSessionState): string =>
  JSON.stringify(
    Object.entries(values).filter(([key, { value, enabled }]) => {
      // Keys are JSON pairs of place and name, such as ["header","X-Old"].
      const [place, name] = tryJson(key) as string[]
      const text = valueText(value)
      return place === 'header' && enabled && text !== '' && isCredentialHeader(name!, text)
    }),
  )

export function createDiscovery(source: RequestSource): Discovery & { end: () => void } {
  const { t } = i18n
  const { store } = source
  let asking: AbortController | undefined

  // Clearing `asking` makes the running question unwanted, so its own `finally` will not reset the
  // loading flag; this function has to. When there is nothing to clear it leaves the store alone
  // and spares its subscribers.
  function forget() {
    asking?.abort()
    asking = undefined
    const { discovery, discoveryLoading, discoveryError } = store.getState()
    if (!discovery && !discoveryLoading && !discoveryError) return
    store.setState({ discovery: null, discoveryLoading: false, discoveryError: null })
  }

  function fail(message: string, toastId: string) {
    const sentence = explain(message)
    // With a known cause the user reads the explanation and the raw message is kept as details.
    // Otherwise the raw message stands alone.
    const discoveryError = sentence ? { message: sentence, details: message } : { message }
    store.setState({ discoveryError })
    showErrorToast(t('debug.discovery.discoveryFailed'), discoveryError.message, toastId)
  }

  function explain(message: string): string | undefined {
    if (/ECONNREFUSED|ENOTFOUND|EAI_AGAIN|No connection established/i.test(message))
      return t('debug.discovery.connectionFailed')
    const key = connectionErrorKey(message)
    return key && t(key)
  }

  async function discover(overrides: JsonObject = {}) {
    asking?.abort()
    const own = new AbortController()
    asking = own
    const { timeoutMs } = store.getState().settings
    // A timeout of 0 means no limit.
    const timer = timeoutMs > 0 ? setTimeout(() => own.abort(), timeoutMs) : undefined
    // Compares identity instead of looking at the signal, because a timeout also aborts, yet its
    // error still has to be shown.
    const isWanted = () => asking === own
    store.setState({ discoveryLoading: true, discoveryError: null })
    // While the user considers a question about credentials, the timeout must not strike. The
    // timer is stopped for good and not started again after the answer.
    const stopListening = whileSending({ documentId: source.documentId, onAsked: () => clearTimeout(timer) })
    try {
      const context = await readyToSend(requestContext(source), store, isWanted)
      if (!context) return
      // The host can't be told to stop: its late answer finds nobody waiting.
      const asked = ask(context, overrides, own.signal, source)
      const discovery = await Promise.race([asked, aborted(own.signal)])
      if (isWanted()) store.setState({ discovery })
    } catch (error) {
      // Nothing is reported for a question that was replaced, nor when the user has decided to
      // keep the credentials: that is a choice, not a failure.
      if (!isWanted() || classifyRequestError(error) === 'credentials_kept') return
      // A question that is still wanted can only have been aborted by its timer, since the other
      // places that abort also replace or clear `asking`.
      const message = own.signal.aborted ? t('debug.errors.connectionCancelled') : errorText(error)
      fail(message || t('debug.discovery.discoveryFailed'), 'protocol-discovery')
    } finally {
      clearTimeout(timer)
      stopListening()
      // If a newer question has taken over, the loading flag belongs to it and must stay.
      if (isWanted()) store.setState({ discoveryLoading: false })
    }
  }

  async function importProto(directory = false) {
    try {
      const title = t(directory ? 'debug.discovery.selectProtoDir' : 'debug.discovery.selectProtoFiles')
      const answer = await window.protocolApi?.selectProto?.(directory, title)
      if (!answer) throw new Error(t('debug.discovery.restartDesktopProto'))
      // Closing the dialog is no error and leaves configuration and findings as they were.
      if (answer.canceled) return
      if (!answer.success) throw new Error(answer.error)
      const { protoPaths, includeDirs } = answer
      store
        .getState()
        .setProtocolConfig((config) => ({ ...config, reflection: false, protoPaths, includeDirs }))
      await discover()
    } catch (error) {
      fail(errorText(error), 'protocol-import')
    }
  }

  const unsubscribe = store.subscribe((state, before) => {
    if (asksAnother(state, before)) forget()
  })
  return {
    discover,
    discoverReflection() {
      const { protocolConfig, setProtocolConfig } = store.getState()
      // Setting the field makes the subscription forget earlier findings, so it is done before
      // asking and only when it changes something.
      if (protocolConfig.reflection !== true) setProtocolConfig((config) => ({ ...config, reflection: true }))
      return discover()
    },
    importProto,
    end: () => {
      unsubscribe()
      forget()
    },
  }
}

/**
 * Never resolves. In the race it can only end the wait, by failing with the signal's reason.
 */
const aborted = (signal: AbortSignal) =>
  new Promise<never>((_, reject) =>
    signal.addEventListener('abort', () => reject(signal.reason), { once: true }),
  )

async function ask(
  context: RequestContext,
  overrides: JsonObject,
  signal: AbortSignal,
  source: RequestSource,
): Promise<DiscoveryResult> {
  const { protocol, request, t } = context
  const { url, headers } = discoveryConnection(context)
  const home = await homeOfRequest(source, context, headers)
  const { protocolApi } = window
  if (!protocolApi) {
    if (protocol !== 'graphql') throw new Error(t('debug.discovery.desktopRequired'))
    // Must come before the introspection, so that no header leaves before it has been let pass. On
    // the other way the host is given `home` along with the request.
    await letPass({ url }, headers, home)
    return introspect(url, headers, signal, t)
  }
  const { messages: _, ...config } = request.protocolConfig
  const { timeoutMs } = request.settings
  // The order decides: overrides win over the saved configuration, but can't replace timeout,
  // headers or home.
  const way = { ...config, ...overrides, timeoutMs, headers, home }
  const answer = await protocolApi.discover(
    protocol === 'grpc'
      ? { ...way, protocol, address: url, metadata: headers }
      : { ...way, protocol: protocol === 'mcp' ? protocol : 'graphql', endpoint: url },
  )
  // Gives the refusal the kind that `discover` looks for, so that it ends quietly instead of with
  // a toast.
  if (answer.code === 'CREDENTIALS_KEPT') throw requestError('credentials_kept', answer.error)
  return granted(answer).discovery
}
