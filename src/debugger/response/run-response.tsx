import { useShallow } from 'zustand/react/shallow'
import { type DebugSessionStore, useDebugSessionStore } from '../session/debug-session-store'
import { HttpResponse } from './http-response'
import type { ResponseProtocol } from './response-protocol'

export interface RunResponseProps {
  store: DebugSessionStore
  protocol: ResponseProtocol
}

/** The one answer to the last request, or why there is none. */
export function RunResponse({ store, protocol }: RunResponseProps) {
  const run = useDebugSessionStore(
    store,
    useShallow(({ result, sent, scriptReport, consoleEntries, error, errorCode, requestMethod, url }) => ({
      response: result,
      sent,
      report: scriptReport,
      consoleEntries,
      error,
      errorCode,
      requestMethod,
      requestUrl: url,
    })),
  )
  return <HttpResponse {...run} protocol={protocol} />
}
