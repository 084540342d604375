import { unescapeHtml } from '../../base/escape-html'
import { fillBraces, inBraces } from '../../base/names-in-braces'
import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { uniqueName } from '../../base/unique-name'
import { isXmlMedia } from '../example-value/xml-text'
import { isCredential, openSignInFields } from '../secrets/credentials'
import { isNamedKey } from '../secrets/made-up'
import { nameBefore } from '../secrets/name-before'
import { holdsOnlyVariables } from '../secrets/stand-in'
import { withoutSecrets } from '../secrets/without-secrets'
import { decoded, textInCodes } from './read-address'
import { readLooseJson } from './read-json'
import type {
  SourceApi,
  SourceBody,
  SourceField,
  SourceRequest,
  SourceSignIn,
  SourceVariable,
} from './source-api'

/** What a sign-in shows of itself, in the words of collections. */
const openInSource = new Set([
  ...openSignInFields,
  ...[
    'key',
    'in',
    'grant_type',
    'authUrl',
    'accessTokenUrl',
    'refreshTokenUrl',
    'redirect_uri',
    'callBackUrl',
  ],
  ...[
    'clientId',
    'scope',
    'client_authentication',
    'tokenName',
    'tokenType',
    'useBrowser',
    'challengeAlgorithm',
  ],
])

/** "Bearer", "Token", "AWS4-HMAC-SHA256": the way in which the rest proves it. */
const schemeBefore = /^(?:basic|bearer|token|jwt|key|apikey)\s+/i

/**
 * The requests with a variable in place of each secret that somebody has typed into them: they go out as before, and
 * neither the document nor what is kept of them tells it.
 */
export class SecretsAsVariables {
  readonly variables: SourceVariable[]
  /** The names of those made here, by their values. */
  readonly #names = new Map<string, string>()
  readonly #owner: string

  constructor({ title, variables }: SourceApi) {
    this.variables = [...variables]
    // An environment may well have a "password" of its own.
    this.#owner =
      title
        .replace(/[^\p{L}\p{N}]+/gu, '-')
        .replace(/^-|-$/g, '')
        .toLowerCase() || 'import'
  }

  request(request: SourceRequest): SourceRequest {
    const { url, query, querystring, headers, body, auth } = request
    const login = /^([^/?#]*\/\/)([^/?#@]+)@/.exec(url)
    const hasOwn = auth || headers.some(({ name }) => /^authorization$/i.test(name))
    // Unlike in a query, a plus is one.
    const [user = '', ...password] = (login?.[2] ?? '').replaceAll('+', '%2B').split(':').map(decoded)
    const signIn = login &&
      !hasOwn && { type: 'basic', fields: { username: user, password: password.join(':') } }
    const proof =
      auth ?? (signIn ? { name: 'basicAuth', scheme: { type: 'http', scheme: 'basic' }, signIn } : auth)
    return {
      ...request,
      url: this.#within(login ? url.replace(login[0], login[1]!) : url),
      query: query.map((field) => this.#field(field)),
      ...(querystring !== undefined && { querystring: this.#query(querystring) }),
      headers: headers.map((field) =>
        /^cookie$/i.test(field.name) ? this.#cookies(field) : this.#field(field),
      ),
      ...(body && { body: this.#body(body, headers) }),
      ...(proof?.signIn ? { auth: { ...proof, signIn: this.#signIn(proof.signIn) } } : { auth: proof }),
    }
  }

  /** A variable's name in braces. */
  #variable(value: string, wanted = 'secret'): string {
    let name = this.#names.get(value)
    if (name === undefined) {
      const isTaken = (other: string) => this.variables.some((variable) => variable.name === other)
      name = uniqueName(`${this.#owner}.${wanted}`, isTaken)
      this.#names.set(value, name)
      this.variables.push({ name, value, secret: true })
    }
    return inBraces(name)
  }

  #field<Field extends SourceField>(field: Field): Field {
    const { name, value } = field
    if (!value || holdsOnlyVariables(value)) return field
    if (!isCredential(name, value) && !isNamedKey(name, value))
      return { ...field, value: this.#within(value) }
    const scheme = schemeBefore.exec(value)?.[0] ?? ''
    return { ...field, value: scheme + this.#variable(value.slice(scheme.length), name) }
  }

  /** Each is kept as a credential, whatever its name. */
  #cookies(field: SourceField): SourceField {
    const value = field.value.replace(/([^=;\s][^=;]*)=([^;]+)/g, (all, name: string, text: string) =>
      holdsOnlyVariables(text) ? all : `${name}=${this.#variable(text, name)}`,
    )
    return { ...field, value }
  }

  #query(text: string): string {
    return text.replace(/([^=&]+)=([^&]+)/g, (all, name: string, value: string) => {
      const before = { name: decoded(name), value: decoded(value) }
      if (textInCodes(value) === undefined) {
        // What a variable holds is encoded, unless it holds the whole pair.
        return isCredential(before.name, before.value) ? this.#variable(all, before.name) : all
      }
      const { value: after } = this.#field(before)
      return after === before.value ? all : `${name}=${after}`
    })
  }

  #body(body: SourceBody, headers: readonly SourceField[]): SourceBody {
    switch (body.kind) {
      case 'form':
        return { ...body, fields: body.fields.map((field) => this.#field(field)) }
      case 'text': {
        const declared = headers.find(({ name }) => /^content-type$/i.test(name))?.value
        const isXml = isXmlMedia(declared ?? body.mediaType ?? '')
        return { ...body, text: this.#within(body.text, isXml ? unescapeHtml : undefined) }
      }
      case 'graphql':
        return { ...body, text: this.#within(body.text) }
      case 'file':
        return body
    }
  }

  #signIn({ type, fields }: SourceSignIn): SourceSignIn {
    const open = Object.entries(fields).map(([name, value]) => {
      const isKept =
        typeof value !== 'string' || !value || holdsOnlyVariables(value) || openInSource.has(name)
      return [
        name,
        isKept ? value : this.#variable(value, name === 'value' ? String(fields.key ?? name) : name),
      ]
    })
    return { type, fields: Object.fromEntries(open) }
  }

  /**
   * A text that may hold secrets anywhere.
   *
   * @param meaning of what is written there
   */
  #within(text: string, meaning = isOpenStructure(text) ? textInJson : (written: string) => written): string {
    const written = new Map<string, string>()
    const open = withoutSecrets(text, [], (secret) => {
      const reference = this.#variable(meaning(secret), nameBefore(text, text.indexOf(secret)))
      written.set(reference, secret)
      return reference
    })
    if (open === text) return text
    // Where something went without a variable, all of it becomes one: what is sent stays the same.
    const restored = fillBraces(open, (_, reference) => written.get(reference))
    return restored === text ? open : this.#variable(text, 'text')
  }
}

const isOpenStructure = (text: string): boolean => {
  const value = readLooseJson(text)?.value
  return isRecord(value) || Array.isArray(value)
}

function textInJson(written: string): string {
  const value = tryJson(`"${written}"`)
  return typeof value === 'string' ? value : written
}
