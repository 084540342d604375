import { createPublicKey, generateKeyPairSync, verify } from 'node:crypto'
import { jwtVerify } from 'jose'
import { expect, test } from 'vitest'
import { signedToken } from './json-web-token'

const partOf = (token: string, place: number) => Buffer.from(token.split('.')[place]!, 'base64url').toString()

test('a token says what was typed, digit by digit, and who knows the secret can tell', async () => {
  // Read and written anew, the id would be that of somebody else.
  const payload = '{ "sub": 9007199254740993 }'
  const secret = Buffer.from('a secret that is long enough for this')
  const typed = { algorithm: 'HS256', payload: ` ${payload}\n`, header: '{"kid": "1", "alg": "none"}' }
  const token = await signedToken({ ...typed, secret: secret.toString() })
  expect(partOf(token, 1)).toBe(payload)
  expect((await jwtVerify(token, secret)).protectedHeader).toEqual({ kid: '1', alg: 'HS256' })
  const encoded = { ...typed, secret: secret.toString('base64'), isSecretBase64Encoded: true }
  expect(await signedToken(encoded)).toBe(token)
})

test('a token may be signed with a key, and holds an object', async () => {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  const key = privateKey.export({ type: 'pkcs8', format: 'pem' })
  const token = await signedToken({ algorithm: 'RS256', privateKey: `\n${key}`, payload: '' })
  const [head, body, signature] = token.split('.') as [string, string, string]
  expect(partOf(token, 1)).toBe('{}')
  expect(
    verify(
      'sha256',
      Buffer.from(`${head}.${body}`),
      createPublicKey(publicKey.export({ type: 'spki', format: 'pem' })),
      Buffer.from(signature, 'base64url'),
    ),
  ).toBe(true)
  await expect(signedToken({ algorithm: 'HS256', secret: 's', payload: '[1]' })).rejects.toThrow(
    'The payload of a token is a JSON object.',
  )
})
