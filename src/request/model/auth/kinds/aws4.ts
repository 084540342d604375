import { type AuthCapability, httpProtocols } from '../auth-capability'

export const aws4: AuthCapability = {
  type: 'aws4',
  requiresDesktop: true,
  protocols: httpProtocols,
  defaults: { region: 'us-east-1', service: 'execute-api' },
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'accessKey' },
        { key: 'secretKey', secret: true },
        { key: 'region', placeholder: 'us-east-1' },
        { key: 'service', placeholder: 'execute-api' },
        { key: 'sessionToken', secret: true },
      ],
    },
    { id: 'advanced', fields: [{ key: 'addAuthDataToQuery', kind: 'boolean' }] },
  ],
}
