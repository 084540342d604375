/*
 * Pairs sign-in settings with verifiers that judge the requests made from them. The secrets on
 * both sides of a pair have to agree, so a change to one needs the same change in its judge. Token
 * sign-ins get their judges here, built from an owner and a signature check; the others come from
 * `./verifiers`. The RSA keys are made anew on each load of the module, so no signature can be
 * written down as a fixed expectation.
 */
import { createHmac, createVerify, generateKeyPairSync } from 'node:crypto'
import type { JsonObject } from '../../../base/record'
import * as verifiers from './verifiers'

type Verifier = ReturnType<typeof verifiers.header>

const ann = { username: 'ann', password: 'abc' }
const basic = `Basic ${Buffer.from('ann:abc').toString('base64')}`
/**
 * The two secrets, joined by an ampersand, are the key `a&abc` that the judge of `oauth1` gets
 * below.
 */
const consumer = { consumerKey: 'me', consumerSecret: 'a', token: 't', tokenSecret: 'abc' }

/** RFC 7519: what checks tokens elsewhere doesn't run in a page. */
const tokenOf =
  (owner: string, isSigned: (text: string, signature: string) => boolean): Verifier =>
  ({ authorization }) => {
    // Missing parts become empty texts. Empty claims make `JSON.parse` throw, which `guardedBy`
    // turns into a refusal.
    const [head, claims = '', signature = ''] = authorization.replace(/^Bearer /, '').split('.')
    const { sub } = JSON.parse(Buffer.from(claims, 'base64url').toString())
    // The signature covers both parts as they were sent, still encoded and joined by the dot;
    // encoding the parsed claims again could give other bytes.
    return sub === owner && isSigned(`${head}.${claims}`, signature)
  }
/**
 * The digest is written as base64url without padding, the form a token carries, so the texts can
 * be compared directly.
 */
const byHmac = (text: string, signature: string) =>
  signature === createHmac('sha256', 'abc').update(text).digest('base64url')
const rsa = generateKeyPairSync('rsa', { modulusLength: 2048 })
const byRsa = (text: string, signature: string) =>
  createVerify('RSA-SHA256').update(text).verify(rsa.publicKey, signature, 'base64url')
/**
 * PEM text, because the settings are JSON and can't hold a key object.
 */
const privateKey = rsa.privateKey.export({ type: 'pkcs8', format: 'pem' }).toString()

/** Ways to sign in, as people write them down, each with a judge who lets nobody else in. */
export const judgedSignIns: [JsonObject & { type: string }, Verifier][] = [
  [{ type: 'bearer', token: 'abc' }, verifiers.header('authorization', 'Bearer abc')],
  [{ type: 'basic', ...ann }, verifiers.header('authorization', basic)],
  [{ type: 'apikey', key: 'X-Key', value: 'abc' }, verifiers.header('x-key', 'abc')],
  [{ type: 'apikey', key: 'sid', value: 'abc', in: 'cookie' }, verifiers.header('cookie', 'sid=abc')],
  [{ type: 'digest', ...ann }, verifiers.digest('SHA-256', 'ann', 'abc')],
  [{ type: 'oauth1', ...consumer }, verifiers.oauth1('HMAC-SHA1', 'a&abc')],
  [{ type: 'jwt', secret: 'abc', payload: '{"sub": "ann"}' }, tokenOf('ann', byHmac)],
  [{ type: 'asap', kid: 'pets/1', iss: 'pets', aud: 'shop', sub: 'ann', privateKey }, tokenOf('ann', byRsa)],
  [{ type: 'hawk', authId: 'me', authKey: 'abc', includePayloadHash: true }, verifiers.hawk('me', 'abc')],
  [
    { type: 'aws4', accessKey: 'me', secretKey: 'abc' },
    verifiers.aws4('me', 'abc', 'us-east-1', 'execute-api'),
  ],
  [
    { type: 'ntlm', username: 'ann', password: 'password', domain: 'office' },
    verifiers.ntlm('ann', 'OFFICE', '8846f7eaee8fb117ad06bdd830b7586c'),
  ],
  [{ type: 'edgegrid', accessToken: 'a', clientToken: 'b', clientSecret: 'abc' }, verifiers.edgegrid('abc')],
]
