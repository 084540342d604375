import type { ComponentType } from 'react'
import type { Protocol } from '../../openapi/operation-protocol'
import { HttpOperationView } from '../http/http-operation-view'
import type { DebugSession } from '../session/debug-session'
import { RequestShell } from './request-shell'
import type { ShellInfo } from './shell-info'

interface ProtocolViewProps {
  session: DebugSession
  shell: ShellInfo
}

const HttpView = (props: ProtocolViewProps) => (
  <RequestShell {...props}>
    <HttpOperationView session={props.session} />
  </RequestShell>
)

export const protocolViews: Record<Protocol, ComponentType<ProtocolViewProps>> = {
  http: HttpView,
  sse: HttpView,
  a2a: HttpView,
  websocket: HttpView,
  graphql: HttpView,
  grpc: HttpView,
  mcp: HttpView,
}
