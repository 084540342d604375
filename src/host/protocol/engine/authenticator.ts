import { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { Request, RequestAuth, Response } from 'postman-collection'
import authorizer, { type AuthFields, type AuthHandler } from 'postman-runtime/lib/authorizer'
import createAuthInterface from 'postman-runtime/lib/authorizer/auth-interface'
import { errorText } from '../../../base/error-text'
import { RequestFailure } from '../../network/request-failure'
import type { Credentials } from './credentials'
import type { Field } from './draft'
import { encodedForm, type Outgoing } from './outgoing'

const signsAddress = ['digest', 'oauth1', 'hawk', 'awsv4', 'edgegrid']

/** The signer of Hawk encodes these before it signs, so they go out encoded as well. */
const encodedByHawk = /['"<>\\^`{|}]/g

/** Signs the steps of one exchange. Some kinds need a server's challenge first. */
export class Authenticator {
  readonly #type: string
  readonly #handler: AuthHandler
  readonly #fields: AuthFields

  constructor({ type, fields }: Credentials) {
    const handler = authorizer.AuthLoader.getHandler(type)
    if (!handler) throw new RequestFailure(`Unknown authentication type: ${type}`, 'AUTH_CONFIGURATION')
    this.#type = type
    this.#handler = handler
    const parameters = Object.entries(fields).map(([key, value]) => ({ key, value }))
    this.#fields = createAuthInterface(new RequestAuth({ type, [type]: parameters }))
  }

  async sign(request: Outgoing): Promise<Outgoing> {
    const { method, header, form } = request
    // So write browsers, and so it is signed.
    const address = signsAddress.includes(this.#type)
      ? request.url.replace(/\?.*/s, (query) => query.replaceAll("'", '%27'))
      : request.url
    const url = this.#type === 'hawk' ? address.replace(encodedByHawk, percentOf) : address
    const signsForm = this.#type === 'oauth1' && form
    const signed = new Request({
      method,
      url,
      header,
      body: signsForm ? { mode: 'urlencoded', urlencoded: form } : readable(request.body),
    })
    const urlBefore = signed.url.toString()
    if (!(await this.#ask((done) => this.#handler.pre(this.#fields, done)))) return request
    await this.#ask((done) => this.#handler.sign(this.#fields, signed, done))
    const urlAfter = signed.url.toString()
    return {
      ...request,
      // Ours keeps every mark as it was written.
      url: urlAfter === urlBefore ? url : urlAfter,
      header: withoutReplaced(signed.headers.all()).map(plainField),
      ...(signsForm && encodedForm(signed.body!.urlencoded.all().map(plainField))),
    }
  }

  /** Whether the answer stands; if not, a request signed anew may fare better. */
  async accepts(status: number, header: Field[]): Promise<boolean> {
    const challenge = this.#type === 'digest' && digestChallenge(header, this.#fields)
    if (challenge) this.#fields.set('algorithm', challenge.algorithm)
    const response = new Response({ code: status, header: challenge ? [challenge.header] : header })
    return (await this.#ask((done) => this.#handler.post(this.#fields, response, done))) !== false
  }

  async #ask<T>(question: (done: (error: unknown, answer?: T) => void) => void): Promise<T | undefined> {
    try {
      return await promisify(question)()
    } catch (error) {
      throw new RequestFailure(errorText(error), 'AUTH_CONFIGURATION')
    }
  }
}

/** What the signer has added stands in place of what the user typed, in whatever letter case. */
function withoutReplaced<F extends { key: string; system?: boolean }>(header: F[]): F[] {
  const added = new Set(header.filter(({ system }) => system).map(({ key }) => key.toLowerCase()))
  return header.filter(({ key, system }) => system || !added.has(key.toLowerCase()))
}

const percentOf = (mark: string): string => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`

const plainField = ({ key, value }: { key: string; value: unknown }): Field => ({ key, value: String(value) })

/** A body in the form of which signers can compute the hash of its very bytes. */
const readable = (body: Blob | undefined) =>
  body && {
    mode: 'file',
    file: {
      content: {
        cloneReadStream: (done: (error: null, stream: Readable) => void) =>
          done(null, Readable.fromWeb(body.stream() as never)),
      },
    },
  }

const digestAlgorithms = ['MD5', 'MD5-sess', 'SHA-256', 'SHA-256-sess', 'SHA-512-256', 'SHA-512-256-sess']

/**
 * The first challenge that we can meet, or that fits the user's algorithm: a server names the one it likes best first.
 * Written as the library reads it, which knows no choices.
 */
function digestChallenge(header: readonly Field[], chosen: AuthFields) {
  const all = header.flatMap(({ key, value }) => (/^www-authenticate$/i.test(key) ? [value] : [])).join(', ')
  for (const challenge of all.split(/(?:^|,)\s*Digest\s+/i).slice(1)) {
    // What another kind of authentication says after it must not count.
    const field = (name: string) => {
      const [, quoted, bare] =
        new RegExp(`\\b${name}\\s*=\\s*(?:"([^"]*)"|([^\\s",]+))`, 'i').exec(challenge) ?? []
      return quoted ?? bare
    }
    const demanded = (field('algorithm') ?? 'MD5').toLowerCase()
    const algorithm = digestAlgorithms.find((known) => known.toLowerCase() === demanded)
    if (!algorithm || (chosen.get('algorithm') || algorithm) !== algorithm) continue
    const offered =
      field('qop')
        ?.toLowerCase()
        .split(/[\s,]+/) ?? []
    const qop = [chosen.get('qop'), 'auth', 'auth-int'].find((one) => offered.includes(String(one)))
    const fields = { realm: field('realm'), nonce: field('nonce'), opaque: field('opaque'), qop }
    const written = Object.entries(fields).flatMap(([name, value]) => (value ? [`${name}="${value}"`] : []))
    return { algorithm, header: { key: 'WWW-Authenticate', value: `Digest ${written.join(', ')}` } }
  }
  return undefined
}
