import { type AuthCapability, httpProtocols, userAndPassword } from '../auth-capability'

export const ntlm: AuthCapability = {
  type: 'ntlm',
  requiresDesktop: true,
  protocols: httpProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [...userAndPassword, { key: 'domain' }, { key: 'workstation' }],
    },
  ],
}
