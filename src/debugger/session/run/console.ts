import { i18n } from '../../../locales/i18n'
import { isLocalFileError, type RequestErrorKind } from '../../../request/model/request-error'
import type { SentRequest } from '../../../request/model/sent-request'
import { explainConnectionError } from '../../../request/model/troubleshoot'
import {
  type ConsoleEntry,
  type ConsoleSource,
  consoleEntriesFromScript,
  consoleRequestErrorEntry,
} from '../../../tools/console/console-entry'
import { useConsoleStore } from '../../../tools/console/console-store'
import type { DebugSessionStore } from '../debug-session-store'

/** Tells the session, and the console of the whole application, why a run has failed. */
export function reportRunError(
  store: DebugSessionStore,
  message: string,
  code?: RequestErrorKind,
  sent: SentRequest | null = null,
): void {
  const text = explainConnectionError(message, i18n.t)
  store.setState({ result: null, sent, scriptReport: null })
  store.getState().setError(text, isLocalFileError(message) ? 'invalid_request' : (code ?? 'unknown'))
  print(store, [consoleRequestErrorEntry(text, sourceOf(store))])
}

export const printScriptOutput = (store: DebugSessionStore, output: unknown): void =>
  print(store, consoleEntriesFromScript(output, sourceOf(store)))

/** In place of what an earlier run has printed. */
function print(store: DebugSessionStore, entries: ConsoleEntry[]): void {
  store.getState().setConsoleEntries(entries)
  useConsoleStore.getState().enqueue(entries)
}

function sourceOf(store: DebugSessionStore): ConsoleSource {
  const { requestMethod, url } = store.getState()
  const { pathname, search } = URL.canParse(url) ? new URL(url) : { pathname: url, search: '' }
  return { method: requestMethod, path: pathname + search }
}
