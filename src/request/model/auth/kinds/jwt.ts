import { type AuthCapability, httpProtocols, named } from '../auth-capability'

export const jwt: AuthCapability = {
  type: 'jwt',
  requiresDesktop: true,
  protocols: httpProtocols,
  defaults: { algorithm: 'HS256', payload: '{}', addTokenTo: 'header' },
  target: { mode: 'field', field: 'addTokenTo', inParameters: true, options: ['header', 'queryParam'] },
  groups: [
    {
      id: 'basic',
      fields: [
        {
          key: 'algorithm',
          kind: 'select',
          options: named(
            ...['HS256', 'HS384', 'HS512', 'RS256', 'RS384', 'RS512'],
            ...['PS256', 'PS384', 'PS512', 'ES256', 'ES384', 'ES512'],
          ),
        },
        { key: 'secret', secret: true },
        { key: 'payload', multiline: true, placeholder: '{}' },
      ],
    },
    {
      id: 'advanced',
      fields: [
        { key: 'privateKey', secret: true, multiline: true },
        { key: 'header', multiline: true },
        { key: 'isSecretBase64Encoded', kind: 'boolean' },
        { key: 'headerPrefix', placeholder: 'Bearer' },
        { key: 'queryParamKey', placeholderKey: 'auth.ph.parameterName' },
      ],
    },
  ],
}
