import type { AuthCapability } from '../auth-capability'

export const oauth2: AuthCapability = {
  type: 'oauth2',
  requiresDesktop: true,
  protocols: ['http', 'sse', 'a2a', 'websocket', 'grpc', 'mcp'],
  defaults: { addTokenTo: 'header', headerPrefix: 'Bearer' },
  target: {
    mode: 'field',
    field: 'addTokenTo',
    inParameters: true,
    options: ['header', 'queryParams'],
    denyQueryOn: ['websocket', 'grpc', 'mcp'],
  },
  groups: [],
}
