import { type AgentOptions, Agent as PlainAgent } from 'node:http'
import { Agent as SecureAgent } from 'node:https'
import type { ConnectionOptions } from 'node:tls'
import { readCertificates } from '../../network/certificates'
import { asksProxy, chooseProxy, proxyAuthorization } from '../../network/choose-proxy'
import { openLine } from '../../network/open-line'
import { secureOptions, secureOptionsOfProxy } from '../../network/secure-options'
import type { Transport } from '../../network/transport'

/** What the page knows by this text and says in the user's language. */
const http1Notice =
  'Custom CA certificates, client certificates, or a proxy require HTTP/1.1; HTTP/2 negotiation was disabled for this request.'

/** The way to one server, and what the user should know about it. */
export interface Way {
  /** In the words of the library that sends. */
  options: Record<string, unknown>
  /** For the proxy alone. */
  headers: Record<string, string>
  secure: ConnectionOptions
  proxy?: URL
  /** The proxy itself is asked, not the server through it. */
  asksProxy: boolean
  warning?: string
}

export async function wayTo(url: URL, transport: Transport): Promise<Way> {
  const proxy = await chooseProxy(url, transport.proxy)
  const isAsked = proxy !== undefined && asksProxy(url, proxy)
  const needsHttp1 = Boolean(proxy || (await readCertificates(url, transport)))
  const authorization = isAsked && proxyAuthorization(proxy)
  return {
    options: {
      // `false` keeps the library from looking into the environment: the settings decide.
      proxy: isAsked ? proxy.origin : false,
      tunnel: false,
      strictSSL: transport.strictSSL,
      ...(proxy && !isAsked && { agentClass: agentThrough(proxy, url, transport) }),
      protocolVersion: needsHttp1 ? 'http1' : transport.protocolVersion,
    },
    headers: authorization ? { 'Proxy-Authorization': authorization } : {},
    secure: await (isAsked ? secureOptionsOfProxy(proxy, transport) : secureOptions(url, transport)),
    ...(proxy && { proxy }),
    asksProxy: isAsked,
    ...(needsHttp1 && transport.protocolVersion !== 'http1' && { warning: http1Notice }),
  }
}

/** An agent whose lines to the server lead through the proxy. */
function agentThrough(proxy: URL, url: URL, transport: Transport) {
  const Agent = url.protocol === 'https:' ? SecureAgent : PlainAgent
  return class extends Agent {
    override createConnection(_: AgentOptions, connected?: Parameters<PlainAgent['createConnection']>[1]) {
      openLine(url, proxy, transport).then(
        (socket) => connected?.(null, socket),
        (error) => connected?.(error, undefined as never),
      )
      return undefined
    }
  }
}
