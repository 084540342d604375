import './operation-ref.css'
import { RequestMark } from './request-mark'

/** An operation as people name it: "GET /pets". What has no method is shown as it stands. */
export function OperationRef({ value }: { value: string }) {
  const [, method, rest] = /^([\w!#$%&'*+.^`|~-]+)\s+(.+)$/s.exec(value) ?? []
  return (
    <span className="kr-operation-ref">
      {method && <RequestMark spoken protocol="http" method={method} />}
      <code>{rest ?? value}</code>
    </span>
  )
}
