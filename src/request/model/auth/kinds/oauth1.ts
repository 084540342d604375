import { type AuthCapability, httpProtocols, named } from '../auth-capability'

export const oauth1: AuthCapability = {
  type: 'oauth1',
  requiresDesktop: true,
  protocols: httpProtocols,
  defaults: { signatureMethod: 'HMAC-SHA1', addParamsToHeader: true },
  target: { mode: 'header' },
  groups: [
    {
      id: 'basic',
      fields: [
        { key: 'consumerKey' },
        { key: 'consumerSecret', secret: true },
        { key: 'token', secret: true },
        { key: 'tokenSecret', secret: true },
        {
          key: 'signatureMethod',
          kind: 'select',
          options: named(
            'HMAC-SHA1',
            'HMAC-SHA256',
            'HMAC-SHA512',
            'RSA-SHA1',
            'RSA-SHA256',
            'RSA-SHA512',
            'PLAINTEXT',
          ),
        },
      ],
    },
    {
      id: 'advanced',
      fields: [
        { key: 'privateKey', secret: true, multiline: true },
        { key: 'callback' },
        { key: 'verifier' },
        { key: 'nonce' },
        { key: 'timestamp' },
        { key: 'version' },
        { key: 'realm' },
        { key: 'addParamsToHeader', kind: 'boolean' },
        { key: 'includeBodyHash', kind: 'boolean' },
      ],
    },
  ],
}
