import type { CredentialHome } from '../../request/model/credentials/credential-home'
import type { TextMap } from '../answers'
import type { GrpcDefinitionOptions } from './session'

interface ServerOptions {
  /** Whose credentials it takes along. */
  home?: CredentialHome
  /** For the whole discovery; 0 leaves it to the host. */
  timeoutMs?: number
  /** Resolved and authenticated already. */
  headers?: TextMap
  /** The other members of the operation's protocol configuration. */
  [member: string]: unknown
}

export type DiscoverOptions =
  | (ServerOptions & { protocol: 'graphql' | 'mcp'; endpoint: string })
  | (ServerOptions & { protocol: 'grpc' } & GrpcDefinitionOptions)
