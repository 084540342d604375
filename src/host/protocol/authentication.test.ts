import { createSecretKey, generateKeyPairSync } from 'node:crypto'
import { createSecureServer } from 'node:http2'
import type { Server } from 'node:https'
import { expect, test } from 'vitest'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { identity, listen, serve } from './test/servers'
import * as verifiers from './test/verifiers'

const engine = useEngine()

const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 })
const otherRsa = generateKeyPairSync('rsa', { modulusLength: 2048 })
const publicPem = rsa.publicKey.export({ type: 'spki', format: 'pem' }).toString()
/** Both forms that tools write. */
const pkcs8 = (key = rsa) => key.privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()
const pkcs1 = (key = rsa) => key.privateKey.export({ type: 'pkcs1', format: 'pem' }).toString()

const desktop = (type: AuthConfig['type'], parameters: AuthConfig['parameters']): AuthConfig => ({
  type,
  parameters,
})

/** A record that the server accepts, and one that it must refuse. */
const cases: [name: string, ReturnType<typeof verifiers.header>, AuthConfig, AuthConfig][] = [
  [
    'bearer',
    verifiers.header('authorization', 'Bearer abc'),
    { type: 'bearer', token: '{{secret}}' },
    { type: 'bearer', token: 'abd' },
  ],
  [
    'basic',
    verifiers.header('authorization', `Basic ${Buffer.from('zoë:pässword').toString('base64')}`),
    { type: 'basic', username: 'zoë', password: 'pässword' },
    { type: 'basic', username: 'zoë', password: 'password' },
  ],
  [
    'API key',
    verifiers.header('x-key', 'abc'),
    { type: 'apikey', key: 'X-Key', value: '{{secret}}' },
    { type: 'apikey', key: 'X-Key', value: 'abc', in: 'query' },
  ],
  [
    'API key in the address',
    verifiers.query('a key', 'zoë+b/c=&d'),
    { type: 'apikey', key: 'a key', value: 'zoë+b/c=&d', in: 'query' },
    { type: 'apikey', key: 'a key', value: 'zoë+b/c=&e', in: 'query' },
  ],
  [
    'OAuth 2.0 in the address',
    verifiers.query('access_token', 'ab+c=='),
    desktop('oauth2', { accessToken: 'ab+c==', addTokenTo: 'queryParams' }),
    desktop('oauth2', { accessToken: 'ab+c==' }),
  ],
  ...(['MD5', 'SHA-256'] as const).map((algorithm): (typeof cases)[number] => [
    `digest with ${algorithm}`,
    verifiers.digest(algorithm, 'ann', 'abc'),
    desktop('digest', { username: 'ann', password: '{{secret}}', algorithm: '' }),
    desktop('digest', { username: 'ann', password: 'abd' }),
  ]),
  [
    'digest with the algorithm that its user has chosen',
    verifiers.digest('SHA-256', 'ann', 'abc', 'MD5'),
    desktop('digest', { username: 'ann', password: 'abc', algorithm: 'SHA-256' }),
    desktop('digest', { username: 'ann', password: 'abc' }),
  ],
  [
    'OAuth 1.0 with HMAC',
    verifiers.oauth1('HMAC-SHA1', 'consumer secret&abc'.replace(' ', '%20')),
    desktop('oauth1', {
      consumerKey: 'me',
      consumerSecret: 'consumer secret',
      token: 't',
      tokenSecret: '{{secret}}',
    }),
    desktop('oauth1', { consumerKey: 'me', consumerSecret: 'another', token: 't', tokenSecret: 'abc' }),
  ],
  [
    'OAuth 1.0 with RSA',
    verifiers.oauth1('RSA-SHA1', publicPem),
    desktop('oauth1', { consumerKey: 'me', signatureMethod: 'RSA-SHA1', privateKey: pkcs1() }),
    desktop('oauth1', { consumerKey: 'me', signatureMethod: 'RSA-SHA1', privateKey: pkcs1(otherRsa) }),
  ],
  [
    'OAuth 2.0',
    verifiers.header('authorization', 'MAC abc'),
    desktop('oauth2', { accessToken: '{{secret}}', headerPrefix: 'MAC' }),
    desktop('oauth2', { accessToken: 'abc' }),
  ],
  [
    'JWT with a shared secret',
    verifiers.token(createSecretKey(Buffer.from('a secret')), { subject: 'ann' }),
    desktop('jwt', { secret: 'a secret', payload: '{"sub": "ann"}' }),
    desktop('jwt', { secret: 'another', payload: '{"sub": "ann"}' }),
  ],
  [
    'JWT with a key, in the query',
    verifiers.token(rsa.publicKey, {}),
    desktop('jwt', {
      algorithm: 'RS256',
      privateKey: pkcs1(),
      addTokenTo: 'queryParams',
      queryParamKey: 'jwt',
    }),
    desktop('jwt', { algorithm: 'RS256', privateKey: pkcs1(otherRsa) }),
  ],
  [
    'Hawk',
    verifiers.hawk('me', 'abc'),
    desktop('hawk', { authId: 'me', authKey: '{{secret}}', includePayloadHash: 'true', extraData: 'x' }),
    desktop('hawk', { authId: 'me', authKey: 'abd', includePayloadHash: true }),
  ],
  [
    'AWS Signature',
    verifiers.aws4('me', 'abc', 'eu-west-1', 'execute-api'),
    desktop('aws4', { accessKey: 'me', secretKey: '{{secret}}', region: 'eu-west-1', service: '' }),
    desktop('aws4', { accessKey: 'me', secretKey: 'abd', region: 'eu-west-1' }),
  ],
  [
    'NTLM',
    verifiers.ntlm('ann', 'OFFICE', '8846f7eaee8fb117ad06bdd830b7586c'),
    desktop('ntlm', { username: 'ann', password: 'password', domain: 'office' }),
    desktop('ntlm', { username: 'ann', password: 'passwort', domain: 'office' }),
  ],
  [
    'ASAP',
    verifiers.token(rsa.publicKey, { issuer: 'me', audience: 'pets', subject: 'me' }),
    desktop('asap', { kid: 'k', iss: 'me', aud: 'pets', privateKey: pkcs8() }),
    desktop('asap', { kid: 'k', iss: 'me', aud: 'pets', privateKey: pkcs8(otherRsa) }),
  ],
  [
    'EdgeGrid',
    verifiers.edgegrid('abc'),
    desktop('edgegrid', { accessToken: 'a', clientToken: 'c', clientSecret: '{{secret}}' }),
    desktop('edgegrid', { accessToken: 'a', clientToken: 'c', clientSecret: 'abd' }),
  ],
]

test.each(cases)('a server accepts %s, and refuses a wrong key', async (_, verify, right, wrong) => {
  const { send } = openProtocol(engine)
  const url = await serve(verifiers.guardedBy(verify))
  const status = async (auth: AuthConfig) => {
    const answer = await send(url, {
      auth,
      target: { path: '/pets/caf%C3%A9', method: 'POST' },
      values: {
        query: { b: 'x y', a: '1&2' },
        header: {
          AUTHORIZATION: 'typed by hand',
          'x-key': 'typed by hand',
          'Content-Type': 'application/x-www-form-urlencoded',
        },
        body: [
          ['name', 'Zoë & co'],
          ['name', "it's"],
        ],
      },
      variables: { secret: 'abc' },
    })
    return answer.result.response?.status ?? answer.error
  }
  expect(await status(right)).toBe(200)
  expect(await status(wrong)).toBe(401)
})

test('a token names who it was written for, and lives as long as was said', async () => {
  const { send } = openProtocol(engine)
  let given = ''
  const url = await serve(({ headers }, response) => {
    given = headers.authorization!
    response.end()
  })
  const claims = async (auth: AuthConfig, variables?: Record<string, string>) => {
    await send(url, { auth, ...(variables && { variables }) })
    return Buffer.from(given.split('.')[1]!, 'base64url').toString()
  }
  const payload = '{"sub": {{id}}, "name": "{{name}}"}'
  expect(
    await claims(desktop('jwt', { secret: 's', payload }), { id: '12345678901234567890', name: 'Zoë "Z"' }),
  ).toBe('{"sub": 12345678901234567890, "name": "Zoë \\"Z\\""}')
  const asap = { kid: 'k', iss: 'me', aud: 'pets', privateKey: pkcs8(), exp: '1h' }
  const { iat, exp } = JSON.parse(await claims(desktop('asap', asap)))
  expect(exp - iat).toBe(3600)
})

test('Hawk signs the address that is sent', async () => {
  const { send } = openProtocol(engine)
  const url = await serve(verifiers.guardedBy(verifiers.hawk('me', 'abc')))
  const auth = desktop('hawk', { authId: 'me', authKey: 'abc', includePayloadHash: true })
  for (const path of ["/people/O'Brien", '/pairs/1|2', '/a%20b^c']) {
    const target = { path, method: 'POST' }
    const values = { header: { 'Content-Type': 'text/plain' }, query: { q: "it's|" }, body: 'x' }
    expect((await send(url, { auth, target, values })).result.response?.status, path).toBe(200)
  }
})

test('NTLM speaks with a server that knows a newer HTTP', async () => {
  const { send } = openProtocol(engine)
  const guarded = verifiers.guardedBy(verifiers.ntlm('ann', '', '8846f7eaee8fb117ad06bdd830b7586c'))
  const server = createSecureServer({ ...identity, allowHTTP1: true }, guarded as never)
  const answer = await send(`https://${await listen(server as unknown as Server)}`, {
    auth: desktop('ntlm', { username: 'ann', password: 'password' }),
    runner: { requester: { strictSSL: false, protocolVersion: 'auto' } },
  })
  expect(answer.result.response?.status).toBe(200)
})

test.each([
  ['OAUTH_TOKEN_REQUIRED', desktop('oauth2', {})],
  [
    'OAUTH_TOKEN_REQUIRED',
    { ...desktop('oauth2', { accessToken: '' }), oauth2Token: { accessToken: 'old' } },
  ],
  ['AUTH_CONFIGURATION', { type: 'basic' } as AuthConfig],
  ['AUTH_CONFIGURATION', { type: 'bearer', token: ' ' } as AuthConfig],
  [
    'AUTH_CONFIGURATION',
    desktop('asap', { kid: 'k', iss: 'me', aud: 'x', privateKey: pkcs8(), exp: 'soon' }),
  ],
  ['AUTH_CONFIGURATION', { type: 'apikey', key: ' ' } as AuthConfig],
  ['AUTH_CONFIGURATION', desktop('hawk', { authId: 'me' })],
  ['AUTH_CONFIGURATION', desktop('oauth1', { consumerKey: 'me', signatureMethod: 'RSA-SHA1' })],
  ['AUTH_CONFIGURATION', desktop('jwt', { secret: 'x', payload: '{' })],
  ['AUTH_CONFIGURATION', desktop('asap', { kid: 'k', iss: 'me', aud: 'x', privateKey: 'no key' })],
])('%s is the answer to unusable fields, and nothing goes out', async (code, auth) => {
  const { send } = openProtocol(engine)
  let count = 0
  const url = await serve((_, response) => response.end(String(count++)))
  expect(await send(url, { auth })).toMatchObject({ success: false, code, result: { error: { code } } })
  expect(count).toBe(0)
})
