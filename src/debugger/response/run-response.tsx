import { useContext } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { largestResponse } from '../../request/model/runner-settings'
import { SubmitRequest } from '../../request/submit-request'
import { type DebugSessionStore, useDebugSessionStore } from '../session/debug-session-store'
import { useWaiting } from '../session/use-waiting'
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
    useShallow(({ result, sent, scriptReport, consoleEntries, error, errorCode, lastCall }) => ({
      response: result,
      sent,
      report: scriptReport,
      consoleEntries,
      error,
      errorCode,
      requestMethod: lastCall.requestMethod,
      requestUrl: lastCall.url,
    })),
  )
  const isStopped = useDebugSessionStore(store, ({ state }) => state === 'Stopped')
  const waiting = useWaiting(store)
  const submit = useContext(SubmitRequest)
  const getRest = () => {
    const { settings, setSettings } = store.getState()
    // For this once: the request reads its settings as it begins.
    setSettings({ ...settings, maxResponseSize: largestResponse })
    submit?.()
    setSettings(settings)
  }
  const isLargest = (run.response?.size ?? 0) >= largestResponse
  return (
    <HttpResponse
      {...run}
      protocol={protocol}
      isStopped={isStopped}
      waiting={waiting}
      onGetRest={submit && !isLargest ? getRest : undefined}
    />
  )
}
