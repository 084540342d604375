import { methodBadge } from '../openapi/method'
import type { Protocol } from '../openapi/operation-protocol'
import { methodColors, protocolColors } from './protocol-colors'
import { ProtocolIcon } from './protocol-icon'
import './request-mark.css'

/** A small chip that tells requests apart: the method, or the icon of another protocol. */
export function RequestMark({ protocol, method = 'get' }: { protocol: Protocol; method?: string }) {
  const isHttp = protocol === 'http'
  const { color, soft } = isHttp ? methodColors(method) : protocolColors(protocol)
  return (
    <span
      className="kr-request-mark"
      style={{ color, background: soft }}
      title={isHttp ? method.toUpperCase() : protocol.toUpperCase()}
      aria-hidden="true"
    >
      {isHttp ? methodBadge(method) : <ProtocolIcon protocol={protocol} size={13} />}
    </span>
  )
}
