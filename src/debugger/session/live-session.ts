/*
 * Keeps one debugging session alive around a Zustand store that holds the request being edited.
 * The session opens the request from its target and document, then attaches running, discovery,
 * dirty tracking, draft keeping, server choice and credentials to that store. A new document first
 * lands in the `found` store and reaches the request through `catchUp`, which waits while a
 * request runs or a connection is open. The helpers read `target`, `documented` and `described`
 * when called, so a move or a changed document takes effect without rebuilding them. Callers must
 * finish with `end`, which stops running work and removes the subscriptions.
 */
import { createStore, type StoreApi } from 'zustand'
import { inBraces } from '../../base/names-in-braces'
import { forgetDebugDraft, readDebugDraft } from '../../documents/requests/debug-drafts'
import { readNamedRequests } from '../../documents/requests/named-requests'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { credentialsOf } from '../../openapi/secrets/secrets-of-exchange'
import { sameValue } from '../../openapi/text/same-value'
import { rememberSecrets } from '../../platform/secrets-of-page'
import { clearJournal, readJournal } from '../../request/draft-journal'
import { userOf, withoutUser } from '../../request/model/address-user'
import { authKindsForProtocol, withAuthKind } from '../../request/model/auth/capability-table'
import { filledAuth } from '../../request/model/auth/documented-auth'
import { documentedRequests } from '../../request/model/documented-requests'
import { followDocument, followMembers, followMessages } from '../../request/model/follow-document'
import { hasScripts } from '../../request/model/has-scripts'
import { realAddress } from '../../request/model/real-address'
import { requestServers } from '../../request/model/request-servers'
import { isValidBaseUrl, relativeRequestPath, withMovedPath } from '../../request/model/request-url'
import { parameterKey } from '../../request/model/saved-debug-request'
import { placedParameters } from '../../request/model/sending/request-address'
import { chooseServer } from '../../request/model/sending/request-server'
import type { RequestState } from '../../request/model/sending/request-state'
import { collectValues } from '../../request/model/sending/request-values'
import { withUrlParameters } from '../../request/model/sending/url-parameters'
import { environmentsFor, type ServerRow } from '../../request/model/server-rows'
import { valueText } from '../../request/model/value-text'
import { isSecretVariable, substituteVariables, variableHome } from '../../request/model/variables'
import { keepReadingPlace } from '../response/reading-place'
import type { SessionActions } from './debug-session'
import { createDebugSessionStore } from './debug-session-store'
import { createDiscovery } from './discovery/discovery'
import { type DraftDirtyTracker, type DraftFields, trackDraft } from './draft-tracker'
import { followServer } from './follow-server'
import { followSettings, sharedSettings } from './follow-settings'
import { keepAuth } from './keep-auth'
import { keepDraft } from './keep-draft'
import { buildEditedOperation } from './model/build-operation'
import type { RunState } from './model/session-state'
import { describedRequest, documentedRequest, type Found, fieldsOfNamed, openRequest } from './open-request'
import { createPasting } from './paste-request'
import { requestContext } from './run/request-context'
import { createRunner } from './run/runner'
import { journalKeyOf, type SessionTarget } from './session-target'

/** A session with all that goes on in it, whether or not anybody looks. */
export interface LiveSession extends SessionActions {
  /** The operation as its document was last seen. */
  found: StoreApi<Found>
  tracker: DraftDirtyTracker
  servers: () => ServerRow[]
  baseUrl: () => string
  /** The document has changed. */
  follow: (found: Found) => void
  /** The operation stands elsewhere in its document now. */
  move: (target: SessionTarget) => void
  end: () => void
}

/**
 * Compares only the part of each document under `path`, so a change to another path leaves the
 * request alone. Identical objects skip the deep comparison.
 */
const saysTheSame = (before: OpenApiDocument, now: OpenApiDocument, path: string): boolean =>
  before === now || sameValue(documentPart(before, [path]), documentPart(now, [path]))

/** @param run of another session, which this one goes on with */
export function createLiveSession(
  firstTarget: SessionTarget,
  firstFound: Found,
  run?: RunState,
): LiveSession {
  let target = firstTarget
  const found = createStore(() => firstFound)
  // The store starts from `edited`, while the tracker and the draft keeper start from `saved`.
  const { protocol, saved, edited } = openRequest(target, firstFound)
  const store = createDebugSessionStore(edited, run)
  // Does nothing where `window.protocolApi` is absent. It runs once on opening and again when
  // scripts first appear in the request.
  const getReady = () => void window.protocolApi?.getReady(hasScripts(store.getState().scripts))
  getReady()
  /** The document that the request agrees with, and what it says of it. While a request runs, it stays as it is. */
  let followed = firstFound
  let documented = documentedRequest(target, firstFound)
  let described = describedRequest(target, firstFound)
  // `documented` is read at call time, so after `catchUp` the operation is built against the newer
  // description.
  const operationOf = (state: RequestState) =>
    buildEditedOperation(found.getState().op, protocol, state, sharedSettings(), documented)
  const build = () => operationOf(store.getState())
  const template = () => ('path' in target ? target.path : '')
  // `replace` stays private and serves `choose`; the rest goes out with the session. `servers` and
  // `environments` are wrapped in arrows because those constants are initialised only further
  // down, and naming them directly here would throw.
  const { replace, ...pasting } = createPasting(store, protocol, {
    template,
    servers: () => servers(),
    environments: () => environments(),
  })

  const environments = () => environmentsFor(target.documentId, useVariablesStore.getState())
  const servers = () => {
    // Blank or invalid documented addresses are dropped here and never offered as servers.
    const documented = found.getState().servers.filter(({ url }) => url.trim() && isValidBaseUrl(url))
    return requestServers(target.documentId, useVariablesStore.getState(), documented)
  }
  /** What {{baseUrl}} says. Of a request with an address of its own, where it would else go. */
  const baseUrl = () => {
    // The row named by the request's `serverId` wins, if it is still known. Otherwise the usual
    // choice applies, with the override deliberately passed as null, and with no server at all the
    // result is an empty string.
    const known = servers()
    const own = known.find(({ id }) => id === store.getState().serverId)
    const { activeServerId } = environments()
    const usual = () => chooseServer({ protocol, servers: known, activeServerId, serverOverrideId: null })
    return (own ?? usual())?.url ?? ''
  }

  const home = () => {
    const { servers, activeServerId } = environments()
    return variableHome(target.documentId, [store.getState().serverOverrideId, activeServerId], servers)
  }

  // Read once and handed to the helpers for good, so a later `move` has to stay within the same
  // document.
  const { documentId } = target
  const source = {
    documentId,
    store,
    protocol,
    parsed: found.getState,
    template,
    baseUrl,
    variableHome: home,
    // An arrow, because `server` is created after this object.
    wayHome: () => server.wayHome(),
  }
  const runner = createRunner(source)
  const { end: endDiscovery, ...discovery } = createDiscovery(source)
  const { tracker, end: endTracking } = trackDraft(store, saved, () => found.getState().doc)
  const place = { documentId, template, servers, environments }
  const server = followServer(store, protocol, place, tracker)
  // What it had chosen may be gone.
  server.sync()
  const endSettings = followSettings(store, tracker)
  /** One that follows its server may find it elsewhere when it is opened again. */
  const asKept = (state: RequestState) => {
    // A url under the current base is kept relative to it: if the path comes back as `/pets`, the
    // kept url is `{{baseUrl}}/pets`. Scratch requests, requests with a server override and urls
    // that come back unchanged are kept as typed. Only the copy changes, not the store.
    const path = relativeRequestPath(state.url, baseUrl())
    const follows = 'path' in target && state.serverOverrideId === null && path !== state.url
    return operationOf(follows ? { ...state, url: inBraces('baseUrl') + path } : state)
  }
  const draft = keepDraft({
    store,
    tracker,
    // Passed as a function because `move` replaces `target`, and later writes must go to the new
    // place.
    target: () => target,
    saved: asKept(saved),
    build: () => asKept(store.getState()),
  })
  const auth = keepAuth(store, () => target, found.getState)
  const isBusy = ({ running, connected }: Pick<RunState, 'running' | 'connected'>) => running || connected
  const unsubscribe = store.subscribe((state, before) => {
    // Picks up a document that arrived during the run. The state changes made by `catchUp` call
    // this listener again, but by then neither side is busy, so it does not loop.
    if (isBusy(before) && !isBusy(state)) catchUp()
    const { sent, result } = state
    // Needs a result on both sides: the first result and a cleared one have no reading place to
    // carry over.
    if (result && before.result && result !== before.result) keepReadingPlace(before.result, result)
    if (sent !== before.sent || result !== before.result) rememberSecrets(credentialsOf(sent, result))
    if (hasScripts(state.scripts) && !hasScripts(before.scripts)) getReady()
  })

  function catchUp() {
    const next = found.getState()
    // Returning while busy leaves `followed` untouched, so the difference is still there when the
    // run ends and the subscription calls again.
    if ('scratchId' in target || next === followed || isBusy(store.getState())) return
    // Must be worked out before `followed` is overwritten below, or the document would be compared
    // with itself.
    const hasChanged = !saysTheSame(followed.doc, next.doc, target.path)
    const [before, now] = [documented, documentedRequest(target, next)]
    followed = next
    documented = now
    // If the path says the same, or the operation is no longer described, the edited request stays
    // as it is.
    if (!hasChanged || !now) return
    const [was, is] = [described, describedRequest(target, next)]
    described = is
    // Credentials are not the document's.
    if (!tracker.check()) return openAnew()
    // Reached only with edits to preserve. It merges three sides: the fields, what the document
    // said before, and what it says now. `requestMethod` is called `method` for `followDocument`
    // and gets its own name back afterwards.
    const follow = ({ requestMethod, ...edited }: DraftFields) => {
      const { method, ...fields } = followDocument({ ...edited, method: requestMethod }, before, now)
      return {
        ...fields,
        protocolConfig: followMembers(edited.protocolConfig, was.protocolConfig, is.protocolConfig),
        messageGroups: followMessages(edited.messageGroups, was.messageGroups, is.messageGroups),
        requestMethod: method,
        parameters: withUrlParameters(fields.parameters, edited.url),
      }
    }
    // The same merge runs over the current fields and over the tracker's saved ones, so that what
    // the document changed does not count as somebody's edit.
    store.setState(follow(store.getState()))
    tracker.changeSaved(follow)
  }

  /** The line shows only what lies behind its server, so a user typed there goes where requests sign in. */
  function settleUser() {
    const { url, auth, values } = store.getState()
    const user = userOf(url)
    const canSignIn = authKindsForProtocol(protocol).some(({ type }) => type === 'basic')
    // Other credentials go out instead.
    const hasHeader = Object.entries(values).some(
      ([key, { value }]) => /^\["header","authorization"/i.test(key) && valueText(value),
    )
    const { scheme: _, ...own } = auth
    const isReplaced = own.type === 'basic' || filledAuth(auth).type === 'none'
    // Unless all four conditions hold, the url keeps its user and the credentials stay untouched.
    // For example, a filled-in kind other than basic is not overwritten.
    if (!user || !canSignIn || hasHeader || !isReplaced) return
    const basic = own.type === 'basic' ? own : withAuthKind(auth, 'basic')
    store.setState({ url: withoutUser(url), auth: { ...basic, ...user } })
  }

  /** As somebody finds it who opens it for the first time, or after it was saved. */
  function openAnew() {
    // `setState` merges, so leaving `auth` out keeps the present credentials. The tracker saves
    // only after the new fields are in the store, which makes them the state that later edits are
    // measured against.
    const { auth: _, ...request } = openRequest(target, found.getState()).edited
    store.setState(request)
    tracker.save()
    draft.restart()
  }
  // Killed soon after an edit or a save: what only the journal knows goes where it belongs.
  if (readJournal(journalKeyOf(target))) setTimeout(tracker.dirty ? draft.flush : draft.save)

  return {
    ...runner,
    ...discovery,
    documentId,
    store,
    protocol,
    variableHome: home,
    found,
    tracker,
    servers,
    baseUrl,
    buildOperation: build,
    requestValues: () =>
      collectValues(
        placedParameters(requestContext(source)),
        store.getState().values,
        i18n.t,
        found.getState().doc,
      ),
    knownValue(name, withSecrets = false) {
      const { variables, baseUrl } = requestContext(source)
      // Names are compared trimmed, and one secret hides every variable of that name. If `token`
      // is secret in one place and plain in another, both are left out unless `withSecrets` is
      // set.
      const secrets = new Set(variables.filter(isSecretVariable).map((variable) => variable.name.trim()))
      const open = variables.filter((variable) => withSecrets || !secrets.has(variable.name.trim()))
      try {
        return substituteVariables(inBraces(name), open, baseUrl)
      } catch {
        // A name that cannot be substituted gives undefined instead of an error.
        return undefined
      }
    },
    ...pasting,
    sendTo: server.sendTo,
    followSignIn: auth.follow,
    namedRequests() {
      if ('scratchId' in target) return []
      const saved = readNamedRequests(target.documentId, target)
      const documented = documentedRequests(found.getState().doc, target)
      // Saved requests come first and win over documented ones of the same name: saved A with
      // documented A and B gives the saved A, then B.
      return [...saved, ...documented.filter(({ name }) => !saved.some((other) => other.name === name))]
    },
    choose: (named) => replace(fieldsOfNamed(target, found.getState(), named, store.getState())),
    settleAddress() {
      // Comes first because it may rewrite the url and credentials; the state is read only
      // afterwards.
      settleUser()
      const { url, values, parameters } = store.getState()
      const real = realAddress(url, template(), baseUrl())
      if (!real) return
      // Values found in the typed address become enabled path parameters and replace earlier ones.
      // With `{ id: '7' }`, the path parameter `id` is set to 7.
      const typed = Object.entries(real.values).map(([name, value]) => [
        parameterKey('path', name),
        { value, enabled: true },
      ])
      // Set in one step, so no subscriber sees the new url without its values.
      store.setState({
        url: real.url,
        parameters: withUrlParameters(parameters, real.url),
        values: { ...values, ...Object.fromEntries(typed) },
      })
    },
    saveDebug: draft.save,
    flushDraft: draft.flush,
    follow(next) {
      // `true` replaces the state instead of merging it. This must precede the calls below, since
      // `catchUp` reads the document from this store.
      found.setState(next, true)
      server.sync()
      auth.sync()
      catchUp()
    },
    isOwn: () =>
      'path' in target &&
      (tracker.dirty || readDebugDraft(target.documentId, target.path, target.method) !== null),
    returnToDocument() {
      if ('scratchId' in target) return
      // The draft and the journal go before the request is opened again. Credentials survive, as
      // `openAnew` leaves them alone.
      forgetDebugDraft(target.documentId, target.path, target.method)
      clearJournal(journalKeyOf(target))
      openAnew()
    },
    move(next) {
      // The journal is cleared under the old key, so this has to happen before `target` changes.
      clearJournal(journalKeyOf(target))
      auth.move(next)
      if ('path' in target && 'path' in next) {
        // The url moves in both the store and the saved fields, so the move alone does not make
        // the request dirty.
        const [from, to] = [target.path, next.path]
        store.getState().setUrl((url) => withMovedPath(url, from, to))
        tracker.changeSaved(({ url }) => ({ url: withMovedPath(url, from, to) }))
      }
      // Set before the flush, so that the draft is written for the new place.
      target = next
      draft.flush()
    },
    end() {
      const { running, connected } = store.getState()
      // Stopped while the subscription is still in place, so a state change made at once is still
      // handled. The tracker ends after the draft keeper, which uses it.
      if (running || connected) runner.stop()
      endDiscovery()
      draft.end()
      server.end()
      endSettings()
      auth.end()
      endTracking()
      unsubscribe()
    },
  }
}
