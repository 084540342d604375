/*
 * Turns a copied request into changes of the session's fields and remembers how to undo the latest
 * change. Both paste and replace write through the same function, which takes a snapshot of the
 * store before and after. There is one step of undo: each new write puts its own in place of the
 * last. Pasting is limited to plain HTTP and event streams, and returns false for other protocols
 * without touching the store.
 */
import { i18n } from '../../locales/i18n'
import { said } from '../../locales/said'
import type { Protocol } from '../../openapi/operation-protocol'
import { withPasted } from '../../request/model/pasted-request'
import { chooseServer, serverOf } from '../../request/model/sending/request-server'
import type { environmentsFor, ServerRow } from '../../request/model/server-rows'
import { showErrorToast } from '../../ui-kit/app-toaster'
import type { SessionActions } from './debug-session'
import type { DebugSessionStore } from './debug-session-store'
import type { DebugSessionState } from './model/session-state'

interface Place {
  /** The path of its operation. */
  template: () => string
  servers: () => readonly ServerRow[]
  environments: () => ReturnType<typeof environmentsFor>
}

/** Puts what somebody has copied elsewhere into the fields of a request, and can take it out again. */
export function createPasting(
  store: DebugSessionStore,
  protocol: Protocol,
  { template, servers, environments }: Place,
): Pick<SessionActions, 'paste' | 'takeBack'> & { replace: (fields: Partial<DebugSessionState>) => void } {
  let takeBack = () => false
  const replace = (fields: Partial<DebugSessionState>) => {
    const before = store.getState()
    store.setState(fields)
    const names = Object.keys(fields) as (keyof DebugSessionState)[]
    const after = store.getState()
    takeBack = () => {
      // Used up by the first try, even by one that is then refused.
      takeBack = () => false
      const now = store.getState()
      // Refuses once one of the written fields has changed since, so that later typing isn't lost.
      // Fields that weren't written don't count and keep their newer values.
      if (names.some((name) => now[name] !== after[name])) return false
      store.setState(Object.fromEntries(names.map((name) => [name, before[name]])))
      return true
    }
  }
  return {
    replace,
    paste(pasted) {
      if (protocol !== 'http' && protocol !== 'sse') return false
      const before = store.getState()
      const { activeServerId } = environments()
      const choice = { protocol, servers: servers(), activeServerId }
      const usual = chooseServer({ ...choice, serverOverrideId: null })
      const chosen = chooseServer({ ...choice, serverOverrideId: before.serverOverrideId })
      // Tested against one server at a time, as the pasted address may lie on several of them.
      const liesOn = (server?: ServerRow) => server !== undefined && serverOf(pasted.url, [server]) === server
      replace({
        ...withPasted(before, pasted, template(), serverOf(pasted.url, servers())?.url),
        // Elsewhere it is the request's own, which no environment moves.
        serverOverrideId: liesOn(chosen) ? before.serverOverrideId : liesOn(usual) ? null : '',
      })
      if (pasted.lacksFile) showErrorToast(i18n.t('responseError.localFileUnavailable'))
      for (const warning of pasted.warnings ?? []) showErrorToast(said(warning))
      return true
    },
    // Looks the variable up when called, since every replace assigns a new function to it. Handing
    // out the variable itself would fix the first one, which only returns false.
    takeBack: () => takeBack(),
  }
}
