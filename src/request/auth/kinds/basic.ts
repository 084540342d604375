import { type AuthCapability, allProtocols } from '../auth-capability'

export const basic: AuthCapability = {
  type: 'basic',
  protocols: allProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'username', placeholderKey: 'auth.ph.enterUsername' },
        { key: 'password', secret: true, placeholderKey: 'auth.ph.enterPassword' },
      ],
    },
  ],
}
