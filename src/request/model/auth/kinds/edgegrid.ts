import { type AuthCapability, httpProtocols } from '../auth-capability'

export const edgegrid: AuthCapability = {
  type: 'edgegrid',
  requiresDesktop: true,
  protocols: httpProtocols,
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'accessToken', secret: true },
        { key: 'clientToken', secret: true },
        { key: 'clientSecret', secret: true },
        { key: 'baseURL', placeholder: 'https://' },
      ],
    },
    {
      id: 'advanced',
      fields: [{ key: 'maxBodySize' }, { key: 'headersToSign' }, { key: 'nonce' }, { key: 'timestamp' }],
    },
  ],
}
