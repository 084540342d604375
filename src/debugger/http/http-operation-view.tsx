import { RequestResponse } from '../../request/request-response'
import type { DebugSession } from '../session/debug-session'
import { HttpRequestPane } from './http-request-pane'
import { HttpResponsePane } from './http-response-pane'

/** A request over HTTP with its answer, be that one response, a stream of events or an agent's. */
export const HttpOperationView = ({ session }: { session: DebugSession }) => (
  <RequestResponse
    request={<HttpRequestPane session={session} />}
    response={<HttpResponsePane session={session} />}
  />
)
