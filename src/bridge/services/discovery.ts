import type { Opaque, TextMap } from '../answers'
import type { GrpcDefinitionOptions, GrpcMethodKind } from './session'
import type { TransportOptions } from './transport'

interface ServerOptions {
  /** For the whole discovery; 0 leaves it to the host. */
  timeoutMs?: number
  /** Resolved and authenticated already. */
  headers?: TextMap
  transport?: TransportOptions
  /** The other members of the operation's protocol configuration. */
  [member: string]: unknown
}

export type DiscoverOptions =
  | (ServerOptions & { protocol: 'graphql' | 'mcp'; endpoint: string })
  | (ServerOptions & { protocol: 'grpc' } & GrpcDefinitionOptions)

/** What a server offers. Every schema stands for itself, without references. */
export interface Discovery {
  /** GraphQL: the `__schema` object. */
  introspection?: { raw: Opaque }
  /** gRPC. */
  services?: GrpcService[]
  notes?: string[]
  /** MCP. */
  capabilities?: McpCapability[]
  serverInfo?: { name: string; version: string }
  protocolVersion?: string
  /** What a server refused while it answered the rest. */
  warnings?: string[]
}

export interface GrpcService {
  /** The full name. */
  name: string
  methods: GrpcMethod[]
}

export interface GrpcMethod {
  name: string
  kind: GrpcMethodKind
  /** False for a method whose messages are not fully defined: it can be seen but not called. */
  invocable: boolean
  requestSchema?: Opaque
  responseSchema?: Opaque
}

export interface McpCapability {
  kind: 'tool' | 'resource' | 'prompt'
  name: string
  title?: string
  description?: string
  uri?: string
  /** A resource with places to fill in. */
  uriTemplate?: string
  inputSchema?: Opaque
  outputSchema?: Opaque
}
