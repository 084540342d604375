import type { TextMap } from '../../bridge/answers'
import type { Leaving } from '../../request/model/credentials/credential-wish'
import { grpcUrl } from '../../request/model/credentials/grpc-url'

/** How each protocol names where its connection leads, and as whom. */
interface Opening {
  [member: string]: unknown
  headers?: TextMap
  metadata?: TextMap
}

/** What a connection takes along when it opens. A program of this machine has no address, and gets nothing. */
export const leavingWith = ({ url, endpoint, address, tls, headers, metadata }: Opening): Leaving => ({
  url: String(url ?? endpoint ?? (address ? grpcUrl(String(address), tls === true) : '')),
  header: Object.entries({ ...headers, ...metadata }).map(([key, value]) => ({ key, value: String(value) })),
})
