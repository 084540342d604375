import type { Headers } from './request-headers'
import type { Payload } from './request-payload'

/** A request ready to go out. What the host resolves is in it as typed. */
export interface PreparedRequest {
  /** For gRPC an address, for a local process empty. */
  url: string
  method: string
  /** Those that the URL doesn't hold yet. */
  query: Record<string, unknown>
  headers: Headers
  cookies: Record<string, string>
  payload: Payload
}
