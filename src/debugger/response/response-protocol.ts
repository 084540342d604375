/** As a response names the protocol that it came by. */
export type ResponseProtocol = 'HTTP' | 'A2A' | 'MCP' | 'GraphQL' | 'gRPC' | 'WebSocket'
