import { methodBadge } from '../openapi/method'
import type { Protocol } from '../openapi/operation-protocol'
import { methodColors, protocolColors } from './protocol-colors'
import { ProtocolIcon } from './protocol-icon'
import './request-mark.css'

interface RequestMarkProps {
  protocol: Protocol
  method?: string
  /** Is read out, where nothing else tells two operations of a path apart. */
  spoken?: boolean
}

/** A small chip that tells requests apart: the method, or the icon of another protocol. */
export function RequestMark({ protocol, method = 'get', spoken }: RequestMarkProps) {
  const isHttp = protocol === 'http'
  const { color, soft } = isHttp ? methodColors(method) : protocolColors(protocol)
  const name = isHttp ? method.toUpperCase() : protocol.toUpperCase()
  return (
    <span
      className="kr-request-mark"
      style={{ color, background: soft }}
      title={name}
      {...(spoken ? { role: 'img', 'aria-label': name } : { 'aria-hidden': true })}
    >
      {isHttp ? methodBadge(method) : <ProtocolIcon protocol={protocol} size={13} />}
    </span>
  )
}
