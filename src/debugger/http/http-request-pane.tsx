/*
 * Draws the request half of an HTTP debug session and, when its protocol is 'a2a', adds the
 * agent's settings to it. Those settings are put together on each render: the address and config
 * come from the store, the method from the body, the card from the parsed document or the config.
 * A change goes back into that same store, or to the save callback if it is the card that changed.
 */
import { useDeferredValue, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { isRecord } from '../../base/record'
import { bodyForA2AMethod, sentA2AMethod, withCardOfEndpoint } from '../../request/model/a2a'
import { A2AConfiguration } from '../../tools/a2a/a2a-configuration'
import { SessionRequest } from '../request-pane/session-request'
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'

export interface HttpRequestPaneProps {
  session: DebugSession
  /** Given: an agent's card goes into the document at once. */
  onSaveAgentCard?: ((card: unknown) => void) | undefined
}

export function HttpRequestPane(props: HttpRequestPaneProps) {
  const { session } = props
  const { store, protocol } = session
  // The editors show its path alone, and typing it goes first.
  const url = useDeferredValue(useDebugSessionStore(store, (state) => state.url.split('?', 1)[0]))
  const binding = useDebugSessionStore(store, (state) => state.protocolConfig.binding)
  const isAgent = protocol === 'a2a'
  // An agent is reached by 'grpc' if its binding is 'GRPC'; any other session leaves the transport
  // undefined.
  return (
    <SessionRequest
      session={session}
      url={url}
      transportProtocol={isAgent && binding === 'GRPC' ? 'grpc' : undefined}
      protocolPanel={isAgent && <AgentSettings {...props} />}
    />
  )
}

function AgentSettings({ session: { store, parsed }, onSaveAgentCard }: HttpRequestPaneProps) {
  const { url, protocolConfig, running, setUrl } = useDebugSessionStore(
    store,
    useShallow(({ url, protocolConfig, running, setUrl }) => ({ url, protocolConfig, running, setUrl })),
  )
  // Deferred, so that typing in the body does not wait for the method to be read out of it.
  const body = useDeferredValue(useDebugSessionStore(store, (state) => state.body))
  const method = useMemo(() => sentA2AMethod(protocolConfig, body), [protocolConfig, body])
  const written = parsed.op['x-a2a']
  // With a save callback and a record under `x-a2a`, the document's card counts, even if that
  // record has none; otherwise the config's own does.
  const { agentCard } = onSaveAgentCard && isRecord(written) ? written : protocolConfig
  return (
    <A2AConfiguration
      config={withCardOfEndpoint({ ...protocolConfig, method, endpoint: url, agentCard })}
      readOnly={running}
      onChange={(config) => {
        const { callKind } = protocolConfig
        const { endpoint } = config
        // Compared by identity. A new card goes to the callback alone, and the store is left as it
        // is.
        if (onSaveAgentCard && config.agentCard !== agentCard) return onSaveAgentCard(config.agentCard)
        const isOther = config.method !== method || config.version !== protocolConfig.version
        // Body and config change in one step, so no subscriber sees the new method with the old
        // body. The body is taken from the store here, as the deferred one may lag behind, and
        // `callKind` is carried over from the stored config.
        store.setState(({ body }) => ({
          protocolConfig: { ...config, callKind },
          ...(isOther && { body: bodyForA2AMethod(protocolConfig, config, body) }),
        }))
        // An emptied or unchanged address leaves the session's URL alone.
        if (typeof endpoint === 'string' && endpoint && endpoint !== url) setUrl(endpoint)
      }}
      onExample={(body) => store.setState({ body, bodyType: 'application/json' })}
    />
  )
}
