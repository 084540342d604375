/*
 * Sets the WebSocket request and response panes side by side. Both get the same session, so a
 * message chosen on the left decides the reply shown on the right.
 */
import { RequestResponse } from '../../../request/request-response'
import type { DebugSession } from '../../session/debug-session'
import { WebSocketRequestPane } from './websocket-request-pane'
import { WebSocketResponsePane } from './websocket-response-pane'

export const WebSocketOperationView = ({ session }: { session: DebugSession }) => (
  <RequestResponse
    request={<WebSocketRequestPane session={session} />}
    response={<WebSocketResponsePane session={session} />}
  />
)
