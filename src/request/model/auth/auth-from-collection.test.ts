import { expect, test } from 'vitest'
import { authFromCollection } from './auth-from-collection'

test.each<[string, object, object]>([
  ['bearer', { token: '{{token}}' }, { token: '{{token}}' }],
  ['basic', { username: 'ann', password: 'w0rd' }, { username: 'ann', password: 'w0rd' }],
  ['apikey', { value: 'k' }, { key: 'Authorization', value: 'k', in: 'header' }],
  ['apikey', { key: 'code', value: 'k', in: 'query' }, { key: 'code', value: 'k', in: 'query' }],
  [
    'oauth2',
    {
      grant_type: 'password_credentials',
      accessTokenUrl: 'https://id.test/token',
      clientSecret: 's',
      username: 'ann',
      client_authentication: 'header',
      headerPrefix: ' ',
    },
    {
      parameters: { addTokenTo: 'header', headerPrefix: 'Bearer' },
      oauth2: expect.objectContaining({
        grantType: 'password',
        tokenUrl: 'https://id.test/token',
        clientSecret: 's',
        username: 'ann',
        clientAuthentication: 'basic',
      }),
    },
  ],
  [
    'awsv4',
    { accessKey: 'a', secretKey: 's', region: '', service: null },
    {
      type: 'aws4',
      parameters: { accessKey: 'a', secretKey: 's', region: 'us-east-1', service: 'execute-api' },
    },
  ],
  ['somethingNew', { key: 'k' }, { type: 'none' }],
])('the %s sign-in %j of a collection signs in here as well', (type, fields, expected) => {
  expect(authFromCollection({ type, fields: fields as never })).toEqual({ type, ...expected })
})
