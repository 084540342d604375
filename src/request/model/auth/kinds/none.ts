import { type AuthCapability, allProtocols } from '../auth-capability'

export const none: AuthCapability = {
  type: 'none',
  protocols: allProtocols,
  target: { mode: 'header' },
  groups: [],
}
