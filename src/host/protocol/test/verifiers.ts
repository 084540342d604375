/*
 * Judges whether requests are signed properly. `guardedBy` reads the whole body, hands it with the
 * request to a verifier and turns the verdict into a response. The signature verifiers work out
 * what the secret should give for this request and compare it with what was sent, while `header`
 * and `query` compare plain values. Only `ntlm` remembers anything between requests, so its steps
 * need the same verifier and the same connection.
 */
import { createHash, createHmac, createVerify, type KeyObject } from 'node:crypto'
import type { IncomingMessage, RequestListener } from 'node:http'
import type { Socket } from 'node:net'
import { type JWTVerifyOptions, jwtVerify } from 'jose'
import { bodyOf } from './servers'

// How servers check signatures, written from the standards: they share nothing with what signs.

interface Signed {
  request: IncomingMessage
  method: string
  /** As it stood in the request line. */
  url: string
  /**
   * Empty if the header is missing, so verifiers can search it without a check.
   */
  authorization: string
  /**
   * The bytes as they came, because body hashes are taken over them.
   */
  body: Buffer
}

/** True and false are answers; a text is a challenge. */
type Verifier = (signed: Signed) => boolean | string | Promise<boolean | string>

/** Answers 200 to a request that the verifier accepts, else 401. */
export const guardedBy =
  (verify: Verifier): RequestListener =>
  async (request, response) => {
    const { method = '', url = '', headers } = request
    // Read before the verdict, since the stream can be read only once and some signatures cover
    // the body.
    const body = await bodyOf(request)
    const signed = { request, method, url, authorization: headers.authorization ?? '', body }
    // Starting from a promise sends a verifier's direct throw to the same `catch` as a rejection.
    // So verifiers may take a header for granted: if it is missing or malformed, the failure
    // becomes a 401.
    const verdict = await Promise.resolve(signed)
      .then(verify)
      .catch(() => false)
    if (verdict === true) return void response.end('welcome')
    response
      .writeHead(401, typeof verdict === 'string' ? { 'WWW-Authenticate': verdict } : {})
      .end('who are you?')
  }

const hash = (algorithm: string, data: string | Buffer, encoding: 'hex' | 'base64' = 'hex') =>
  createHash(algorithm).update(data).digest(encoding)
const hmac = (algorithm: string, key: string | Buffer, data: string | Buffer) =>
  createHmac(algorithm, key).update(data).digest()
/**
 * `encodeURIComponent` leaves these five marks alone, but the signatures want them escaped: `a!b*`
 * becomes `a%21b%2A`.
 */
const percent = (text: string) =>
  encodeURIComponent(text).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)

/** `name="value"` and `name=value`, separated by commas or semicolons. */
const fieldsOf = (header: string) =>
  Object.fromEntries(
    [...header.matchAll(/([\w-]+)=(?:"([^"]*)"|([^",;\s]+))/g)].map(([, name, quoted, bare]) => [
      name!,
      quoted ?? bare!,
    ]),
  )

/**
 * Give the name in lower case, as Node keeps the names of incoming headers.
 */
export const header =
  (name: string, value: string): Verifier =>
  ({ request }) =>
    request.headers[name] === value

export const query =
  (name: string, value: string): Verifier =>
  ({ url }) =>
    new URLSearchParams(url.split('?')[1]).get(name) === value

/** RFC 7616. The server would like another algorithm better. */
export const digest =
  (algorithm: 'MD5' | 'SHA-256', username: string, password: string, better = 'SHA-1'): Verifier =>
  ({ method, url, authorization }) => {
    // Both kinds of protection are on offer, but the check below counts with `auth` only.
    const choice = (name: string, nonce: string) =>
      `Digest realm="pets", qop="auth-int, auth", nonce="${nonce}", opaque="xyz", algorithm=${name}`
    // Two Digest offers between two Basic ones. The first has the nonce `no`, which is refused
    // below, so a client passes only if it finds the second.
    const challenge = `Basic realm="a", ${choice(better, 'no')}, ${choice(algorithm, 'abc')}, Basic realm="b"`
    if (!authorization.startsWith('Digest ')) return challenge
    const { nonce, nc, cnonce, response, opaque, uri, username: user } = fieldsOf(authorization)
    // Node gets `SHA256` for `SHA-256`; `MD5` has no hyphen and stays.
    const digestOf = (text: string) => hash(algorithm.replace('-', ''), text)
    const secret = digestOf(`${username}:pets:${password}`)
    // `nc` and `cnonce` are the client's choice and come from its header; the realm, nonce, method
    // and address are the server's own view.
    const wanted = digestOf(`${secret}:abc:${nc}:${cnonce}:auth:${digestOf(`${method}:${url}`)}`)
    return (
      (uri === url && user === username && nonce === 'abc' && opaque === 'xyz' && response === wanted) ||
      challenge
    )
  }

/** RFC 5849. `key` is the shared secret, or the public key for RSA. */
export const oauth1 =
  (method: 'HMAC-SHA1' | 'HMAC-SHA256' | 'RSA-SHA1', key: string): Verifier =>
  ({ request, method: verb, url, authorization, body }) => {
    const { pathname, searchParams, host } = new URL(url, `http://${request.headers.host}`)
    // The signature can't cover itself, and the standard leaves out the realm.
    const { oauth_signature: signature = '', realm: _, ...given } = fieldsOf(authorization)
    const form = request.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
    // Parameters come from the header, the query and a form body. All are decoded first and then
    // escaped alike, because the order goes by escaped name and, for equal names, by escaped
    // value.
    const parameters = [
      ...Object.entries(given).map(([name, value]) => [name, decodeURIComponent(value)] as const),
      ...searchParams,
      ...new URLSearchParams(form ? body.toString() : ''),
    ]
      .map(([name, value]) => [percent(name), percent(value)])
      .sort(([a, x], [b, y]) => (a! < b! ? -1 : a! > b! ? 1 : x! < y! ? -1 : 1))
      .map((pair) => pair.join('='))
      .join('&')
    // The parameters are escaped a second time here, so `a=1&b=2` goes in as `a%3D1%26b%3D2`.
    const base = [verb, `http://${host}${pathname}`, parameters].map(percent).join('&')
    const decoded = decodeURIComponent(signature)
    if (given.oauth_signature_method !== method) return false
    // For HMAC, `slice(5)` leaves the hash's name: `HMAC-SHA1` gives `SHA1`.
    return method === 'RSA-SHA1'
      ? createVerify('RSA-SHA1').update(base).verify(key, decoded, 'base64')
      : decoded === hmac(method.slice(5), key, base).toString('base64')
  }

/** AWS Signature, version 4. */
export const aws4 =
  (accessKey: string, secretKey: string, region: string, service: string): Verifier =>
  ({ request, method, url, authorization, body }) => {
    const { Credential, Signature } = fieldsOf(authorization)
    const [path, query = ''] = url.split('?')
    // Read apart, because `fieldsOf` ends a bare value at a semicolon: of `host;x-amz-date` it
    // would keep only `host`.
    const names = authorization.match(/SignedHeaders=([^,]+)/)![1]!
    // The order of the lines is part of the signature. Segments are escaped as they stand in the
    // address, so `%20` becomes `%2520`, while slashes stay. The empty entry makes the blank line
    // after the headers.
    const canonical = [
      method,
      path!.split('/').map(percent).join('/'),
      query.split('&').sort().join('&'),
      ...names.split(';').map((name) => `${name}:${String(request.headers[name]).trim()}`),
      '',
      names,
      hash('sha256', body),
    ].join('\n')
    const time = String(request.headers['x-amz-date'])
    const scope = `${time.slice(0, 8)}/${region}/${service}/aws4_request`
    // Each part of the scope is signed with the result of the one before: day, region, service,
    // then the closing word. The key therefore fits only this scope.
    const key = scope
      .split('/')
      .reduce<string | Buffer>((key, part) => hmac('sha256', key, part), `AWS4${secretKey}`)
    const text = ['AWS4-HMAC-SHA256', time, scope, hash('sha256', canonical)].join('\n')
    return Credential === `${accessKey}/${scope}` && Signature === hmac('sha256', key, text).toString('hex')
  }

/** Hawk 1.1, the body's hash included. */
export const hawk =
  (id: string, key: string): Verifier =>
  ({ request, method, url, authorization, body }) => {
    const { ts, nonce, mac, ext = '', hash: given, ...rest } = fieldsOf(authorization)
    const type = request.headers['content-type']?.split(';')[0] ?? ''
    // Only the bare type counts: `text/plain; charset=utf-8` goes in as `text/plain`. An empty
    // body has a hash too, so a request that leaves it out is refused.
    const payload = hash('sha256', `hawk.1.payload\n${type}\n${body}\n`, 'base64')
    const [host, port] = request.headers.host!.split(':')
    // The last empty entry gives the text its closing line break, which is signed as well.
    const text = ['hawk.1.header', ts, nonce, method, url, host, port, given ?? '', ext, ''].join('\n')
    return rest.id === id && given === payload && mac === hmac('sha256', key, text).toString('base64')
  }

/** Akamai EdgeGrid, with its signature over a posted body. */
export const edgegrid =
  (clientSecret: string): Verifier =>
  ({ request, method, url, authorization, body }) => {
    const { timestamp = '', signature } = fieldsOf(authorization)
    // The header signs itself up to its signature, the semicolon before it included.
    const unsigned = authorization.slice(0, authorization.indexOf('signature='))
    const content = method === 'POST' ? hash('sha256', body, 'base64') : ''
    // The scheme is fixed, so this verifier belongs behind a plain HTTP server.
    const text = [method, 'http', request.headers.host, url, '', content, unsigned].join('\t')
    // The base64 text itself is the next key, not the bytes it stands for.
    const key = hmac('sha256', clientSecret, timestamp).toString('base64')
    return signature === hmac('sha256', key, text).toString('base64')
  }

/** A signed token after `Bearer`, or in the query. */
export const token =
  (key: KeyObject, options: JWTVerifyOptions): Verifier =>
  async ({ request, url, authorization }) => {
    const inQuery = new URL(url, `http://${request.headers.host}`).searchParams.get('jwt')
    const given = inQuery ?? authorization.replace(/^Bearer /, '')
    // Throws on a bad signature or a claim that breaks the options, so `true` is reached only by a
    // valid token.
    await jwtVerify(given, key, options)
    return true
  }

/** NTLM version 2, three steps on one connection. `ntHash` is the MD4 hash of the password. */
export function ntlm(username: string, domain: string, ntHash: string): Verifier {
  const challenge = Buffer.from('0123456789abcdef', 'hex')
  // Weak, so that closed connections can be forgotten.
  const challenged = new WeakSet<Socket>()
  return ({ request, authorization }) => {
    const message = Buffer.from(authorization.replace(/^NTLM /, ''), 'base64')
    // The kind is a number at byte 8. A missing header or a short message gives 0 and so leads to
    // the bare `NTLM` that starts the exchange.
    const kind = message.length > 12 ? message.readUInt32LE(8) : 0
    if (kind === 1) {
      challenged.add(request.socket)
      const info = Buffer.from('00000000', 'hex')
      // The fixed part is 48 bytes long, so `info` begins at 48, as the field at byte 44 says. The
      // challenge fills bytes 24 to 31.
      const head = Buffer.alloc(48)
      head.write('NTLMSSP\0')
      head.writeUInt32LE(2, 8)
      head.writeUInt32LE(48, 16)
      head.writeUInt32LE(0x00880205, 20)
      challenge.copy(head, 24)
      head.writeUInt16LE(info.length, 40)
      head.writeUInt16LE(info.length, 42)
      head.writeUInt32LE(48, 44)
      return `NTLM ${Buffer.concat([head, info]).toString('base64')}`
    }
    // `delete` is true only for a connection that was challenged, so each challenge is good for
    // one answer on its own connection.
    if (kind !== 3 || !challenged.delete(request.socket)) return 'NTLM'
    // The response's length stands at byte 20 and its offset at byte 24.
    const response = message.subarray(message.readUInt32LE(24)).subarray(0, message.readUInt16LE(20))
    // Only the name is put in capitals here; the domain has to be given just as the client signs
    // it.
    const owner = Buffer.from(username.toUpperCase() + domain, 'utf16le')
    const key = hmac('md5', Buffer.from(ntHash, 'hex'), owner)
    // The response is a proof of 16 bytes followed by the client's own data. The proof covers the
    // challenge and that data.
    const proof = hmac('md5', key, Buffer.concat([challenge, response.subarray(16)]))
    return proof.equals(response.subarray(0, 16)) || 'NTLM'
  }
}
