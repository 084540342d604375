import type { RequestErrorKind } from '../../request/model/request-error'
import type { FailedRequest } from '../../request/model/troubleshoot'
import type { ResponseProtocol } from './response-protocol'

export interface ResponseErrorProps extends Omit<FailedRequest, 'code' | 'protocol'> {
  protocol?: ResponseProtocol
  code?: RequestErrorKind | null
  className?: string
}

/** Stands where the response would be when a run has failed: why, and what can be done about it. */
export function ResponseError({ message }: ResponseErrorProps) {
  return <p role="alert">{message}</p>
}
