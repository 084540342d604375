import { type AuthCapability, httpProtocols, named, userAndPassword } from '../auth-capability'

export const digest: AuthCapability = {
  type: 'digest',
  requiresDesktop: true,
  protocols: httpProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [...userAndPassword, { key: 'realm', placeholderKey: 'auth.ph.optionalRealm' }],
    },
    {
      id: 'advanced',
      fields: [
        {
          key: 'algorithm',
          kind: 'select',
          options: [
            { value: '', labelKey: 'auth.algorithmAuto' },
            ...named('MD5', 'MD5-sess', 'SHA-256', 'SHA-256-sess', 'SHA-512-256', 'SHA-512-256-sess'),
          ],
        },
        { key: 'nonce' },
        { key: 'nonceCount' },
        { key: 'clientNonce' },
        { key: 'opaque' },
        { key: 'qop', placeholder: 'auth' },
      ],
    },
  ],
}
