import { isCredentialHeader } from '../../../openapi/secrets/credential-header'
import { RequestFailure } from '../../network/request-failure'
import type { Transport } from '../../network/transport'
import type { Authenticator } from './authenticator'
import { Connections } from './connections'
import type { Cookies } from './cookies'
import type { Credentials } from './credentials'
import { type Field, headerOf } from './draft'
import { HeardEnough } from './event-stream'
import { exchange, type ResponseHead } from './exchange'
import type { GrowingAnswer } from './growing-answer'
import type { Outgoing } from './outgoing'
import { knownEncodings } from './unpack-body'
import { wayTo } from './way'

export interface SendRules {
  transport: Transport
  maxResponseSize: number
  followRedirects: boolean
  maxRedirects: number
  /** Absent where nobody wants any. */
  cookies?: Cookies
  /** Fails for a request that may not go where it would, also when a redirect leads it there. */
  mayGo?: (request: Outgoing) => Promise<void>
  /** The same for what it carries once it is signed. */
  mayCarry?: (request: Outgoing, isRedirected: boolean) => Promise<void>
}

export interface Received extends ResponseHead {
  /** The server's that answered in the end. */
  url: string
  /** Absent unless redirects were followed. */
  redirectedFrom?: string
  body: Buffer
  /** Why the body can't be unpacked as its headers say. */
  damage?: string
  warnings: string[]
}

interface Listener {
  /** Hears an event stream while it runs. */
  stream?: { onData(chunk: Buffer): void } | undefined
  /** Sees any other answer while it comes. */
  growing?: GrowingAnswer | undefined
  /** Gets each request just before it goes out. */
  onSend?: (request: Outgoing) => void
}

/** How often a request is signed anew: NTLM speaks in three steps. */
const mostSignatures = 3

const shared = new Connections()

/** Sends a request and reads the answer, over redirects if so wished. Any status is an answer. */
export async function send(
  first: Outgoing,
  credentials: Credentials | undefined,
  rules: SendRules,
  signal: AbortSignal,
  { stream, growing, onSend }: Listener = {},
): Promise<Received> {
  const authenticator = credentials && new (await import('./authenticator')).Authenticator(credentials)
  // NTLM vouches for a connection, not for a request: nobody else may use it, and HTTP/2 has no such lines.
  const isNtlm = credentials?.type === 'ntlm'
  const connections = isNtlm ? new Connections({ maxSockets: 1 }) : shared
  const transport: Transport = isNtlm ? { ...rules.transport, protocolVersion: 'http1' } : rules.transport
  const { origin } = new URL(first.url)
  const warnings = new Set<string>()
  try {
    let request = first
    for (let redirects = 0; ; redirects++) {
      await rules.mayGo?.(request)
      const isHome = new URL(request.url).origin === origin
      const answer = await answerTo(request, isHome ? authenticator : undefined, redirects > 0)
      const next = rules.followRedirects ? redirected(request, answer) : undefined
      if (!next) {
        const redirectedFrom = redirects > 0 ? first.url : undefined
        return { ...answer, url: request.url, redirectedFrom, warnings: [...warnings] }
      }
      if (redirects >= rules.maxRedirects) {
        throw new RequestFailure(`Exceeded maxRedirects (${rules.maxRedirects})`, 'redirect_limit')
      }
      request = next
    }
  } finally {
    if (connections !== shared) connections.close()
  }

  async function answerTo(request: Outgoing, signer: Authenticator | undefined, isRedirected: boolean) {
    const way = await wayTo(new URL(request.url), transport)
    if (way.warning) warnings.add(way.warning)
    for (let signatures = 1; ; signatures++) {
      const signed = signer ? await signer.sign(request) : request
      await rules.mayCarry?.(signed, isRedirected)
      const header = (await rules.cookies?.addTo(signed.url, signed.header)) ?? signed.header
      const reader = new Reader(rules.maxResponseSize, { stream, growing }, (warning) =>
        warnings.add(warning),
      )
      const outgoing = { ...signed, header: withDefaults(header) }
      onSend?.(outgoing)
      await exchange(outgoing, way, connections, signal, reader).catch((reason) => {
        if (!(reason instanceof HeardEnough && reader.head.status)) throw reason
      })
      await rules.cookies?.keep(signed.url, reader.head.header)
      const { status, header: received } = reader.head
      if (!signer || signatures === mostSignatures || (await signer.accepts(status, received))) {
        return { ...reader.head, body: reader.body, ...(reader.damage && { damage: reader.damage }) }
      }
    }
  }
}

class Reader {
  head: ResponseHead = { status: 0, statusText: '', header: [] }
  damage: string | undefined
  #isStream = false
  #size = 0
  readonly #chunks: Buffer[] = []

  constructor(
    private readonly maxSize: number,
    private readonly listener: Pick<Listener, 'stream' | 'growing'>,
    readonly onWarning: (warning: string) => void,
  ) {}

  get body(): Buffer {
    return Buffer.concat(this.#chunks)
  }

  onHead(head: ResponseHead): void {
    this.head = head
    const type = headerOf(head.header, 'content-type')?.value ?? ''
    this.#isStream = /^\s*text\/event-stream\b/i.test(type)
  }

  onDamage(problem: string): void {
    this.damage = problem
    this.onWarning(problem)
  }

  onData(chunk: Buffer): void {
    const { stream, growing } = this.listener
    const isHeard = this.#isStream && stream
    const room = this.maxSize - this.#size
    this.#size += chunk.length
    if (!isHeard && room > 0) growing?.onData(this.head, chunk.subarray(0, room))
    if (this.#size <= this.maxSize) this.#chunks.push(chunk)
    // Of a stream the beginning is kept; its events have been handed on.
    else if (!isHeard) {
      throw new RequestFailure('Maximum response size reached', 'maxResponseSize')
    }
    // Last, as it may have heard enough.
    if (isHeard) stream.onData(chunk)
  }
}

/** One that goes out by itself stays away when it is given without a value. */
function withDefaults(header: Field[]): Field[] {
  const defaults = [
    { key: 'Accept', value: '*/*' },
    { key: 'User-Agent', value: 'Korrindal' },
    { key: 'Accept-Encoding', value: knownEncodings },
  ]
  const isTakenAway = ({ key, value }: Field) =>
    !value.trim() && (/^content-type$/i.test(key) || headerOf(defaults, key.toLowerCase()) !== undefined)
  return [
    ...defaults.filter(({ key }) => !headerOf(header, key.toLowerCase())),
    ...header.filter((field) => !isTakenAway(field)),
  ]
}

const aboutBody = /^content-/i

/** The request that a redirect asks for. Another server gets no credentials. */
function redirected(request: Outgoing, { status, header }: ResponseHead): Outgoing | undefined {
  const location = headerOf(header, 'location')?.value
  if (!location || ![301, 302, 303, 307, 308].includes(status)) return undefined
  if (!URL.canParse(location, request.url)) return undefined
  const url = new URL(location, request.url)
  if (!/^https?:$/.test(url.protocol)) return undefined
  const becomesGet =
    (status === 303 && request.method !== 'HEAD') || (status < 303 && request.method === 'POST')
  const isElsewhere = url.origin !== new URL(request.url).origin
  const kept = request.header.filter(
    (field) =>
      !/^host$/i.test(field.key) &&
      !(isElsewhere && isCredentialHeader(field.key, field.value)) &&
      !(becomesGet && aboutBody.test(field.key)),
  )
  return becomesGet
    ? { method: 'GET', url: url.href, header: kept }
    : { ...request, url: url.href, header: kept }
}
