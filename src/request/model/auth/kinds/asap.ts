import { type AuthCapability, httpProtocols } from '../auth-capability'

export const asap: AuthCapability = {
  type: 'asap',
  requiresDesktop: true,
  protocols: httpProtocols,
  defaults: { alg: 'RS256' },
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'alg', placeholder: 'RS256' },
        { key: 'kid' },
        { key: 'iss' },
        { key: 'aud' },
        { key: 'sub' },
        { key: 'exp' },
        { key: 'privateKey', secret: true, multiline: true },
      ],
    },
    { id: 'advanced', fields: [{ key: 'claims', multiline: true, placeholder: '{}' }] },
  ],
}
