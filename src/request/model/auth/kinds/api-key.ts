import { type AuthCapability, allProtocols } from '../auth-capability'

export const apiKey: AuthCapability = {
  type: 'apikey',
  protocols: allProtocols,
  target: { mode: 'field', field: 'in', options: ['header', 'query', 'cookie'], denyQueryOn: ['grpc'] },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'key', placeholderKey: 'auth.ph.headerOrQueryName' },
        { key: 'value', secret: true, placeholderKey: 'auth.ph.enterKeyValue' },
      ],
    },
  ],
}
