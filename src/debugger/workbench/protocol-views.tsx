/*
 * Maps each protocol to the component that shows an open request of it. They all put an operation
 * view into RequestShell, and differ in what they hand the shell for its bar: labels, a lock, a
 * method slot or a choice of transport. What the user sets there is written to the store of the
 * session and read back from it by selectors, so these components hold no state of their own.
 */
import type { ComponentType } from 'react'
import { useTranslation } from 'react-i18next'
import { textOf } from '../../base/record'
import type { Protocol } from '../../openapi/operation-protocol'
import { HttpOperationView } from '../http/http-operation-view'
import { GraphqlOperationView } from '../panes/graphql/graphql-operation-view'
import { GrpcMethodSlot } from '../panes/grpc/grpc-method-slot'
import { GrpcOperationView } from '../panes/grpc/grpc-operation-view'
import { McpOperationView } from '../panes/mcp/mcp-operation-view'
import { isAllowedProgram, useStdioPolicy } from '../panes/mcp/stdio-policy'
import { WebSocketOperationView } from '../panes/websocket/websocket-operation-view'
import { TlsLock } from '../request-bar/tls-lock'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { RequestShell } from './request-shell'
import type { ShellInfo } from './shell-info'

interface ProtocolViewProps {
  session: DebugSession
  shell: ShellInfo
}

/** An open request in its frame, whose address is followed by what else its protocol calls by. */
export const protocolViews: Record<Protocol, ComponentType<ProtocolViewProps>> = {
  http: framed(HttpOperationView),
  sse: framed(HttpOperationView),
  a2a: AgentView,
  graphql: framed(GraphqlOperationView),
  websocket: WebSocketView,
  grpc: GrpcView,
  mcp: McpView,
}

/**
 * Serves protocols that add nothing to the frame. It is called while the module loads, not in a
 * render: a component type made anew on each render would make React mount the request again and
 * lose its local state. Being a hoisted function declaration, it can be used in the record above.
 */
function framed(View: ComponentType<{ session: DebugSession }>) {
  return (props: ProtocolViewProps) => (
    <RequestShell {...props}>
      <View session={props.session} />
    </RequestShell>
  )
}

/**
 * Not built by framed, because that passes on just the session, and this view also needs the
 * callback for the agent card.
 */
function AgentView(props: ProtocolViewProps) {
  return (
    <RequestShell {...props}>
      <HttpOperationView session={props.session} onSaveAgentCard={props.shell.onSaveAgentCard} />
    </RequestShell>
  )
}

function WebSocketView(props: ProtocolViewProps) {
  const { store } = props.session
  // Read from the address, with no flag beside it. Leading spaces and upper case don't matter; an
  // address without a scheme counts as not secure.
  const isSecure = useDebugSessionStore(store, ({ url }) => /^\s*wss:\/\//i.test(url))
  // Swaps any scheme at the start, along with spaces before it. An address such as host/chat has
  // none and stays as it is, so isSecure stays false, too.
  const toggle = (secure: boolean) =>
    store.getState().setUrl((url) => url.replace(/^\s*[a-z]+:\/\//i, secure ? 'wss://' : 'ws://'))
  return (
    <RequestShell {...props} urlPrefix={<TlsLock secure={isSecure} onToggle={toggle} />}>
      <WebSocketOperationView session={props.session} />
    </RequestShell>
  )
}

function GrpcView(props: ProtocolViewProps) {
  const { t } = useTranslation()
  const { store } = props.session
  // Any other call kind, also a missing one, gets the label for a stream.
  const isUnary = useDebugSessionStore(store, ({ protocolConfig }) => protocolConfig.callKind === 'unary')
  // Here a flag in the configuration decides, not the address; a missing flag counts as not
  // secure.
  const isSecure = useDebugSessionStore(store, ({ protocolConfig }) => protocolConfig.tls === true)
  const toggle = (tls: boolean) => {
    // Flag and scheme change together, or the lock would contradict the address. An address like
    // host:50051 has no scheme to swap, so there the flag alone changes.
    store.getState().setProtocolConfig((config) => ({ ...config, tls }))
    store.getState().setUrl((url) => url.replace(/^\s*[a-z]+:\/\//i, tls ? 'https://' : 'http://'))
  }
  return (
    <RequestShell
      {...props}
      hideEnvironment
      sendLabel={t(isUnary ? 'debug.grpc.invoke' : 'debug.grpc.stream')}
      stopLabel={t('common.cancel')}
      urlPrefix={<TlsLock secure={isSecure} onToggle={toggle} />}
      urlSuffix={<GrpcMethodSlot session={props.session} />}
    >
      <GrpcOperationView session={props.session} />
    </RequestShell>
  )
}

function McpView(props: ProtocolViewProps) {
  const { t } = useTranslation()
  const { store } = props.session
  const policy = useStdioPolicy()
  const config = useDebugSessionStore(store, (state) => state.protocolConfig)
  // Any transport but stdio, also none, is treated as HTTP. A local program hides the environment,
  // takes the place of the address, and can be sent to just when the policy allows it.
  const isLocal = config.transport === 'stdio'
  return (
    <RequestShell
      {...props}
      hideEnvironment={isLocal}
      sendDisabled={isLocal && !isAllowedProgram(policy, config)}
      protocols={{
        label: isLocal ? 'STDIO' : 'HTTP',
        options: ['HTTP', 'STDIO'],
        // The label doubles as the stored value: STDIO becomes stdio, which isLocal compares with,
        // so labels may differ from the values in case alone. The spread keeps the other settings,
        // so a command is still there after a switch to HTTP and back.
        onChange: (label) =>
          store.setState({ protocolConfig: { ...config, transport: label.toLowerCase() } }),
      }}
      addressContent={
        isLocal && (
          <span className="kr-request-program">
            {t('debug.stdio.command')}: {textOf(config.command) || t('debug.stdio.choose')}
          </span>
        )
      }
    >
      <McpOperationView session={props.session} policy={policy} />
    </RequestShell>
  )
}
