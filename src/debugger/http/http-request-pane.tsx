import { useDeferredValue } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { A2AConfiguration } from '../../tools/a2a/a2a-configuration'
import { SessionRequest } from '../request-pane/session-request'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'

export function HttpRequestPane({ session }: { session: DebugSession }) {
  const { store, protocol } = session
  // The editors show its path alone, and typing it goes first.
  const url = useDeferredValue(useDebugSessionStore(store, (state) => state.url.split('?', 1)[0]))
  const binding = useDebugSessionStore(store, (state) => state.protocolConfig.binding)
  const isAgent = protocol === 'a2a'
  return (
    <SessionRequest
      session={session}
      url={url}
      transportProtocol={isAgent && binding === 'GRPC' ? 'grpc' : undefined}
      protocolPanel={isAgent && <AgentSettings session={session} />}
    />
  )
}

function AgentSettings({ session: { store } }: { session: DebugSession }) {
  const { url, protocolConfig, running, setUrl } = useDebugSessionStore(
    store,
    useShallow(({ url, protocolConfig, running, setUrl }) => ({ url, protocolConfig, running, setUrl })),
  )
  return (
    <A2AConfiguration
      config={{ ...protocolConfig, endpoint: url }}
      readOnly={running}
      onChange={(config) => {
        const { callKind } = protocolConfig
        const { endpoint } = config
        store.setState({ protocolConfig: { ...config, callKind } })
        if (typeof endpoint === 'string' && endpoint && endpoint !== url) setUrl(endpoint)
      }}
      onExample={(body) => store.setState({ body, bodyType: 'application/json' })}
    />
  )
}
