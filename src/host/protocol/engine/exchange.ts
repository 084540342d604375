import { isUtf8 } from 'node:buffer'
import { type ClientRequest, type IncomingMessage, STATUS_CODES } from 'node:http'
import { Readable } from 'node:stream'
import request from 'postman-request'
import { ofProxy } from '../../network/open-line'
import { Connections } from './connections'
import { type Field, headerOf, headerRecord } from './draft'
import type { Outgoing } from './outgoing'
import { BodyUnpacker } from './unpack-body'
import type { Way } from './way'

/** Bodies up to this size are sent from memory. */
const smallBody = 1024 * 1024

/** How long a line may wait for the next request. Later, something on the way has often forgotten it. */
const longestRest = 15_000
/** Of these the server may get two. */
const repeatable = /^(?:GET|HEAD|OPTIONS|TRACE|PUT|DELETE)$/

export interface ResponseHead {
  status: number
  statusText: string
  /** As they came, repeated ones too. */
  header: Field[]
}

interface Listener {
  onHead(head: ResponseHead): void
  /** A piece of the body, unpacked. What it throws ends the exchange. */
  onData(chunk: Buffer): void
  /** The server's answer is not as it should be. */
  onWarning(warning: string): void
  /** The body is not what its headers say. */
  onDamage(problem: string): void
}

/** Some servers answer with more cookies or tickets than Node expects. */
const longestHead = 1024 * 1024

const bareLineFeeds = 'The server ends the lines of its answer without a carriage return.'

/** What comes after a whole answer is nobody's: the line is closed, and the answer stands. */
const isSurplus = (error: unknown): boolean =>
  /^HPE_(?:INVALID_CONSTANT|CLOSED_CONNECTION|INVALID_METHOD|INVALID_VERSION)$/.test(
    String((error as { code?: unknown }).code),
  )

/**
 * Sends a request once and hands out the answer as it arrives. Follows no redirect and keeps no cookie.
 */
export async function exchange(
  outgoing: Outgoing,
  way: Way,
  connections: Connections,
  signal: AbortSignal,
  listener: Listener,
): Promise<void> {
  const { method, url, header, body: given } = outgoing
  const headers = {
    ...headerRecord(header.map(({ key, value }) => ({ key, value: inBytes(value) }))),
    ...way.headers,
  }
  let content: Buffer | Readable | undefined
  if (given && given.size > smallBody) {
    content = Readable.fromWeb(given.stream() as never)
    if (!headerOf(header, 'content-length')) headers['Content-Length'] = String(given.size)
  } else if (given?.size) {
    content = Buffer.from(await given.arrayBuffer())
  }
  signal.throwIfAborted()

  let connection: ClientRequest | undefined
  let answer: IncomingMessage | undefined
  const over = new AbortController()
  let body: BodyUnpacker | undefined
  const onHead = (response: IncomingMessage) => {
    answer = response
    listener.onHead(headOf(response))
    if ('transfer-encoding' in response.headers && 'content-length' in response.headers) {
      listener.onWarning(
        'The server gives the answer a length and sends it in chunks, too: the chunks count.',
      )
    }
  }
  try {
    await new Promise<void>((resolve, reject) => {
      const sent = request({
        ...way.options,
        url,
        method,
        headers,
        ...(content && { body: content }),
        pool: connections.poolFor(outgoing, way),
        agentOptions: { ...way.secure, keepAlive: true, timeout: longestRest },
        followRedirect: false,
        disableUrlEncoding: true,
        encoding: null,
        maxHeaderSize: longestHead,
        // Whoever debugs a server wants to see what it says, above all where that is wrong.
        insecureHTTPParser: true,
      })
      // The library takes http://unix:/… for a service of this machine. Only it knows what else it reads as such.
      if (sent.socketPath) {
        sent.abort()
        throw new Error(`Invalid address: ${url} names a UNIX socket.`)
      }
      // The library would encode more marks, which have been signed as they stand.
      const path = /^https?:\/\/[^/?#]*(\/[^#]*)/i.exec(url)?.[1]
      if (path) sent.path = sent.path.slice(0, -sent.uri.path.length) + path
      const stop = (reason: unknown) => {
        sent.abort()
        body?.stop()
        reject(reason)
      }
      signal.addEventListener('abort', () => stop(signal.reason), { signal: over.signal })
      sent
        .on('request', (made) => {
          connection = made
          made.on('socket', (socket) =>
            socket.once('data', (first: Buffer) => {
              if (/^[^\r\n]*\n/.test(first.toString('latin1', 0, 1000))) listener.onWarning(bareLineFeeds)
            }),
          )
          const onOpenLine = (response: IncomingMessage) => {
            response.socket.destroy()
            onHead(response)
            resolve()
          }
          // The answer to CONNECT, or to "Upgrade", is an open line, which nobody here has a use for.
          made.on('connect', onOpenLine).on('upgrade', onOpenLine)
        })
        .on('response', (response) => {
          // Its page is no answer of the server's.
          if (way.asksProxy && response.statusCode === 407)
            return stop(new Error(`Proxy ${way.proxy!.host}: 407 ${response.statusMessage}`))
          onHead(response)
          body = new BodyUnpacker(response.headers['content-encoding'] ?? '', (chunk) => {
            try {
              listener.onData(chunk)
            } catch (error) {
              stop(error)
            }
          })
        })
        .on('data', (chunk) => body?.write(chunk))
        .on('complete', async () => {
          if (answer?.complete === false) {
            return reject(new Error('The connection broke off in the middle of the answer (ECONNRESET)'))
          }
          const problem = await body?.end()
          if (problem) listener.onDamage(problem)
          resolve()
        })
        .on('error', (error) => {
          if (answer?.complete && isSurplus(error)) {
            return listener.onWarning('The server sends more than its answer: what follows is left out.')
          }
          // Comes before the true reason when a proxy opens no tunnel.
          if (error.message !== 'SSL Error: undefined') reject(error)
        })
    })
  } catch (error) {
    // Most likely the server has closed the idle line at the very moment when it was to be used again.
    const isBroken = /^(?:ECONNRESET|EPIPE)$/.test(String((error as { code?: unknown }).code))
    const isStale = isBroken && connection?.reusedSocket && !answer && !signal.aborted
    if (isStale && repeatable.test(method))
      return exchange(outgoing, way, new Connections(), signal, listener)
    throw way.proxy && isUnreachable(error) ? ofProxy(way.proxy, error) : error
  } finally {
    over.abort()
  }
}

/** Node writes and reads a character for each byte. What is typed, and what most servers say, is UTF-8. */
const inBytes = (text: string): string => Buffer.from(text, 'utf8').toString('latin1')

function fromBytes(text: string): string {
  const bytes = Buffer.from(text, 'latin1')
  return isUtf8(bytes) ? bytes.toString('utf8') : text
}

function headOf({ statusCode = 0, statusMessage, rawHeaders }: IncomingMessage): ResponseHead {
  const header: Field[] = []
  for (let index = 0; index < rawHeaders.length; index += 2) {
    const key = rawHeaders[index]!
    // HTTP/2 has its status among the headers, and repeated ones as a list.
    if (key.startsWith(':')) continue
    for (const value of [rawHeaders[index + 1]!].flat()) header.push({ key, value: fromBytes(value) })
  }
  return { status: statusCode, statusText: statusMessage || STATUS_CODES[statusCode] || '', header }
}

/** What lies behind a proxy is out of our reach: a line that could not be opened is the proxy's. */
function isUnreachable(error: unknown): boolean {
  const { errors, syscall } = error as { errors?: { syscall?: string }[]; syscall?: string }
  return /^(?:connect|getaddrinfo)$/.test(errors?.[0]?.syscall ?? syscall ?? '')
}
