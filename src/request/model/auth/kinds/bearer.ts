import { type AuthCapability, allProtocols } from '../auth-capability'

export const bearer: AuthCapability = {
  type: 'bearer',
  protocols: allProtocols,
  target: { mode: 'header' },
  groups: [{ id: 'basic', fields: [{ key: 'token', secret: true, placeholderKey: 'auth.ph.enterToken' }] }],
}
