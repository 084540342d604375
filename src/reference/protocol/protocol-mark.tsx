/*
 * Shows the icon of a protocol with its name in capitals as tooltip and accessible label, such as
 * "GRPC" for 'grpc'.
 */
import type { Protocol } from '../../openapi/operation-protocol'
import { ProtocolIcon } from '../../request/protocol-icon'

export function ProtocolMark({ protocol }: { protocol: Protocol }) {
  const name = protocol.toUpperCase()
  return (
    <span className="kre-oas-protocol-mark" role="img" title={name} aria-label={name}>
      <ProtocolIcon protocol={protocol} size={16} />
    </span>
  )
}
