import { RequestResponse } from '../../request/request-response'
import { HttpRequestPane, type HttpRequestPaneProps } from './http-request-pane'
import { HttpResponsePane } from './http-response-pane'

/** A request over HTTP with its answer, be that one response, a stream of events or an agent's. */
export const HttpOperationView = (props: HttpRequestPaneProps) => (
  <RequestResponse
    request={<HttpRequestPane {...props} />}
    response={<HttpResponsePane session={props.session} />}
  />
)
