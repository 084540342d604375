import { type AuthCapability, allProtocols, userAndPassword } from '../auth-capability'

export const basic: AuthCapability = {
  type: 'basic',
  protocols: allProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: userAndPassword,
    },
  ],
}
