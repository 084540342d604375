import type { JsonObject } from '../../base/record'
import type { Schema } from '../../openapi/document'
import type { GrpcCallKind } from './grpc-call-kind'

/** What a server says about itself when asked. Each protocol fills its own part. */
export interface DiscoveryResult {
  /** GraphQL: the `__schema` object of the introspection. */
  introspection?: { raw: JsonObject }

  /** gRPC. */
  services?: GrpcService[]
  /** gRPC: details for whoever wonders what is missing. */
  notes?: string[]

  /** MCP. */
  capabilities?: McpCapability[]
  serverInfo?: { name?: string; version?: string }
  protocolVersion?: string
  /** MCP: what could not be listed. */
  warnings?: string[]
}

export interface GrpcService {
  /** With its package. */
  name: string
  methods: GrpcMethod[]
}

export interface GrpcMethod {
  name: string
  kind: GrpcCallKind
  /** False: listed, but it can't be called. */
  invocable?: boolean
  /** Schemas hold all that they refer to. */
  requestSchema?: Schema
  responseSchema?: Schema
}

export interface McpCapability {
  kind: 'tool' | 'resource' | 'prompt'
  name?: string
  title?: string
  description?: string
  uri?: string
  /** Of a resource that has no one address. */
  uriTemplate?: string
  inputSchema?: Schema
  outputSchema?: Schema
}
