import { createStore, type StoreApi } from 'zustand'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { i18n } from '../../locales/i18n'
import type { OpenApiDocument } from '../../openapi/document'
import { documentPart } from '../../openapi/document-part'
import { sameValue } from '../../openapi/text/same-value'
import { storeAuth } from '../../request/auth-storage'
import { clearJournal, readJournal } from '../../request/draft-journal'
import { isValidBaseUrl } from '../../request/model/request-url'
import type { RequestState } from '../../request/model/sending/request-state'
import { collectValues } from '../../request/model/sending/request-values'
import type { ServerRow } from '../../request/model/server-rows'
import type { SessionActions } from './debug-session'
import { createDebugSessionStore } from './debug-session-store'
import { createDiscovery } from './discovery/discovery'
import { type DraftDirtyTracker, trackDraft } from './draft-tracker'
import { followServer } from './follow-server'
import { keepDraft } from './keep-draft'
import { buildEditedOperation } from './model/build-operation'
import { type Found, openRequest } from './open-request'
import { createRunner } from './run/runner'
import { authKeyOf, type SessionTarget, sessionKeyOf } from './session-target'

/** A session with all that goes on in it, whether or not anybody looks. */
export interface LiveSession extends SessionActions {
  /** The operation as its document was last seen. */
  found: StoreApi<Found>
  tracker: DraftDirtyTracker
  servers: () => ServerRow[]
  /** The document has changed. */
  follow: (found: Found) => void
  /** The operation stands elsewhere in its document now. */
  move: (target: SessionTarget) => void
  end: () => void
}

const saysTheSame = (before: OpenApiDocument, now: OpenApiDocument, path: string): boolean =>
  before === now || sameValue(documentPart(before, [path]), documentPart(now, [path]))

export function createLiveSession(firstTarget: SessionTarget, firstFound: Found): LiveSession {
  let target = firstTarget
  const found = createStore(() => firstFound)
  const { protocol, saved, edited } = openRequest(target, firstFound)
  const store = createDebugSessionStore(edited)
  const operationOf = (state: RequestState) => buildEditedOperation(found.getState().op, protocol, state)
  const build = () => operationOf(store.getState())

  const servers = () =>
    [...useVariablesStore.getState().servers, ...found.getState().servers].filter(
      ({ url }) => url.trim() && isValidBaseUrl(url),
    )
  const baseUrl = () => servers().find(({ id }) => id === store.getState().serverId)?.url ?? ''

  const source = { store, protocol, parsed: found.getState, baseUrl }
  const runner = createRunner(source)
  const { end: endDiscovery, ...discovery } = createDiscovery(source)
  const { tracker, end: endTracking } = trackDraft(store, saved)
  const server = followServer(store, protocol, servers, tracker)
  const draft = keepDraft({ store, tracker, target: () => target, saved: operationOf(saved), build })
  const unsubscribe = store.subscribe((state, before) => {
    if (state.auth !== before.auth) storeAuth(authKeyOf(target), state.auth)
  })
  // Killed soon after an edit or a save: what only the journal knows goes where it belongs.
  if (readJournal(sessionKeyOf(target))) setTimeout(tracker.dirty ? draft.flush : draft.save)

  return {
    ...runner,
    ...discovery,
    store,
    protocol,
    found,
    tracker,
    servers,
    buildOperation: build,
    requestValues: () => {
      const { parameters, values } = store.getState()
      return collectValues(parameters, values, i18n.t, found.getState().doc)
    },
    saveDebug: draft.save,
    flushDraft: draft.flush,
    follow(next) {
      const before = found.getState()
      found.setState(next)
      server.sync()
      const { running, connected } = store.getState()
      if ('scratchId' in target || running || connected || tracker.check()) return
      if (saysTheSame(before.doc, next.doc, target.path)) return
      // Nobody has edited the request: it is what its document says now. Credentials are not the document's.
      const { auth: _, ...request } = openRequest(target, next).edited
      store.setState(request)
      tracker.save()
      draft.restart()
    },
    move(next) {
      clearJournal(sessionKeyOf(target))
      target = next
      storeAuth(authKeyOf(target), store.getState().auth)
      draft.flush()
    },
    end() {
      const { running, connected } = store.getState()
      if (running || connected) runner.stop()
      endDiscovery()
      draft.end()
      server.end()
      endTracking()
      unsubscribe()
    },
  }
}
