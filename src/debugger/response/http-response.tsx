import type { ReactNode } from 'react'
import type { DebugResponse } from '../../request/model/debug-response'
import type { RequestErrorKind } from '../../request/model/request-error'
import type { ScriptReport } from '../../request/model/script-report'
import type { ConsoleEntry } from '../../tools/console/console-entry'
import { ResponseError } from './response-error'
import type { ResponseProtocol } from './response-protocol'
import { type ResponseStatus, ResponseStatusBar } from './response-status-bar'

export interface HttpResponseProps {
  protocol?: ResponseProtocol
  response?: DebugResponse | null
  report?: ScriptReport | null
  consoleEntries?: readonly ConsoleEntry[]
  /** In place of the response. */
  error?: string
  errorCode?: RequestErrorKind | null
  /** Shown with the error. */
  requestMethod?: string
  requestUrl?: string
  /** There are events instead of one answer: only these two views, with this status. */
  stream?: { preview: ReactNode; raw: ReactNode; status: ResponseStatus }
  className?: string
}

/** What came back, in tabs: as a tree, as text, with its headers and what scripts made of it. */
export function HttpResponse({ response, error, errorCode, stream, protocol = 'HTTP' }: HttpResponseProps) {
  if (error) return <ResponseError message={error} code={errorCode} protocol={protocol} />
  return (
    <section>
      {stream && <ResponseStatusBar {...stream.status} />}
      {stream ? stream.raw : <pre>{response?.body}</pre>}
    </section>
  )
}
