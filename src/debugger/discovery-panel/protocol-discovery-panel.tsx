/*
 * Shows a session's discovery problem above the view for its protocol: GrpcDefinition for "grpc",
 * McpCapabilities for anything else.
 */
import type { DebugSession } from '../session/debug-session'
import { useDebugSessionStore } from '../session/debug-session-store'
import { DiscoveryProblem } from './discovery-problem'
import { GrpcDefinition } from './grpc-definition'
import { McpCapabilities } from './mcp-capabilities'
import './discovery-panel.css'

/** What a gRPC or MCP server offers, and the way to ask it. */
export function ProtocolDiscoveryPanel({ session }: { session: DebugSession }) {
  // The selector yields one boolean, so a store change renders the panel anew only when it flips.
  const isBusy = useDebugSessionStore(session.store, ({ running, connected }) => running || connected)
  return (
    <div className="kr-discovery">
      <DiscoveryProblem store={session.store} />
      {session.protocol === 'grpc' ? (
        <GrpcDefinition session={session} disabled={isBusy} />
      ) : (
        <McpCapabilities session={session} />
      )}
    </div>
  )
}
