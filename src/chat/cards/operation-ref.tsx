import { RequestMark } from '../../request/request-mark'
import './operation-ref.css'

/** An operation as cards name it: "GET /pets". What has no method is shown as it stands. */
export function OperationRef({ value }: { value: string }) {
  const [, method, rest] = /^([\w!#$%&'*+.^`|~-]+)\s+(.+)$/s.exec(value) ?? []
  return (
    <span className="kr-card-ref">
      {method && <RequestMark protocol="http" method={method} />}
      <code>{rest ?? value}</code>
    </span>
  )
}
