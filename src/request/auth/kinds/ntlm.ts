import { type AuthCapability, httpProtocols } from '../auth-capability'

export const ntlm: AuthCapability = {
  type: 'ntlm',
  requiresDesktop: true,
  protocols: httpProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'username', placeholderKey: 'auth.ph.enterUsername' },
        { key: 'password', secret: true, placeholderKey: 'auth.ph.enterPassword' },
        { key: 'domain' },
        { key: 'workstation' },
      ],
    },
  ],
}
