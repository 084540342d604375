import { Braces, Cable, Hexagon, type LucideIcon, Network, Plug, Radio } from 'lucide-react'
import type { Protocol } from '../../openapi/operation-protocol'

const marks: Record<Protocol, { icon: LucideIcon; color: string }> = {
  http: { icon: Braces, color: '--color-info' },
  sse: { icon: Radio, color: '--color-teal' },
  websocket: { icon: Cable, color: '--color-warning' },
  graphql: { icon: Hexagon, color: '--color-graphql' },
  grpc: { icon: Network, color: '--color-accent-blue' },
  a2a: { icon: Network, color: '--color-teal' },
  mcp: { icon: Plug, color: '--color-secret' },
}

export function ProtocolMark({ protocol }: { protocol: Protocol }) {
  const { icon: Icon, color } = marks[protocol]
  const name = protocol.toUpperCase()
  return (
    <span
      className="kre-oas-protocol-mark"
      role="img"
      title={name}
      aria-label={name}
      style={{ color: `var(${color})` }}
    >
      <Icon size={16} />
    </span>
  )
}
