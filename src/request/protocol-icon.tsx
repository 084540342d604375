import { classNames } from '../ui-kit/class-names'
import { ArrowLeftRight, Blocks, Globe, type Icon, Radio, Waypoints, Workflow } from '../ui-kit/icons'
import { protocolColors } from './protocol-colors'
import './protocol-icon.css'

const glyphs: Record<string, Icon> = {
  sse: Radio,
  websocket: ArrowLeftRight,
  graphql: Waypoints,
  grpc: Workflow,
  a2a: Workflow,
  mcp: Blocks,
}

export interface ProtocolIconProps {
  protocol: string
  size?: number
  className?: string
}

export function ProtocolIcon({ protocol, size = 14, className }: ProtocolIconProps) {
  const Glyph = (Object.hasOwn(glyphs, protocol) && glyphs[protocol]) || Globe
  return (
    <span
      className={classNames('kr-protocol-icon', className)}
      style={{ color: protocolColors(protocol).color }}
      aria-hidden="true"
    >
      <Glyph size={size} />
    </span>
  )
}

export const renderProtocolIcon = (protocol: string) => <ProtocolIcon protocol={protocol} />
