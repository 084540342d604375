import { type AuthCapability, httpProtocols, named } from '../auth-capability'

export const hawk: AuthCapability = {
  type: 'hawk',
  requiresDesktop: true,
  protocols: httpProtocols,
  defaults: { algorithm: 'sha256' },
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'authId' },
        { key: 'authKey', secret: true },
        { key: 'algorithm', kind: 'select', options: named('sha256', 'sha1') },
      ],
    },
    {
      id: 'advanced',
      fields: [
        { key: 'nonce' },
        { key: 'timestamp' },
        { key: 'extraData' },
        { key: 'app' },
        { key: 'delegation' },
        { key: 'user' },
        { key: 'includePayloadHash', kind: 'boolean' },
      ],
    },
  ],
}
