/*
 * Opens a socket to a server, directly or through an HTTP or SOCKS proxy, and adds TLS for an
 * https address. The plain socket always comes first and TLS is laid over it, so the handshake is
 * with the server itself even through a tunnel. An https proxy has a TLS connection of its own,
 * with separate options.
 */
import { once } from 'node:events'
import { request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import { connect, type Socket } from 'node:net'
import { connect as connectSecurely } from 'node:tls'
import { SocksClient } from 'socks'
import { credentialsOf, proxyAuthorization } from './choose-proxy'
import { failureText } from './failure-text'
import { secureOptions, secureOptionsOfProxy, serverName } from './secure-options'
import type { Transport } from './transport'

/** A line to the server of `url`, ready for what is spoken there: encrypted where the address says so. */
export async function openLine(url: URL, proxy: URL | undefined, transport: Transport): Promise<Socket> {
  const socket = await (proxy ? openTunnel(url, proxy, transport) : reach(url))
  if (url.protocol !== 'https:') return socket
  const secure = connectSecurely({
    ...(await secureOptions(url, transport)),
    socket,
    servername: serverName(url),
  })
  // `once` rejects when "error" comes first, so a failed handshake makes openLine fail instead of
  // wait.
  await once(secure, 'secureConnect')
  return secure
}

/**
 * A URL writes an IPv6 host as "[::1]", but a socket is opened to "::1".
 */
const bareHost = ({ hostname }: URL) => hostname.replace(/[[\]]/g, '')
const portOf = ({ port, protocol }: URL) => Number(port || (protocol === 'https:' ? 443 : 80))

async function reach(url: URL): Promise<Socket> {
  const socket = connect(portOf(url), bareHost(url))
  await once(socket, 'connect')
  return socket
}

async function openTunnel(url: URL, proxy: URL, transport: Transport): Promise<Socket> {
  if (proxy.protocol.startsWith('socks')) return throughSocks(url, proxy)
  // The brackets of an IPv6 host stay here, since a port follows: "[::1]:443". The port is always
  // written out, though a URL leaves out the usual one.
  const target = `${url.hostname}:${portOf(url)}`
  const authorization = proxyAuthorization(proxy)
  const headers = { Host: target, ...(authorization && { 'Proxy-Authorization': authorization }) }
  const to = { host: bareHost(proxy), port: portOf(proxy), method: 'CONNECT', path: target, headers }
  const request =
    proxy.protocol === 'https:'
      ? requestSecure({ ...to, agent: false, ...(await secureOptionsOfProxy(proxy, transport)) })
      : requestPlain({ ...to, agent: false })
  return new Promise((resolve, reject) => {
    request.once('connect', ({ statusCode, statusMessage }, socket, first) => {
      // Some servers speak before they are spoken to.
      if (first.length) socket.unshift(first)
      // Node emits "connect" whatever the status, so a 407 arrives here as well. Nobody else holds
      // that socket yet, so it is destroyed before the promise rejects.
      if (statusCode === 200) return resolve(socket)
      socket.destroy()
      reject(new Error(`The proxy opened no tunnel to ${target}: ${statusCode} ${statusMessage}`))
    })
    request.once('error', (error) => reject(ofProxy(proxy, error))).end()
  })
}

async function throughSocks(url: URL, proxy: URL): Promise<Socket> {
  // Splits at the first colon only: "me:a:b:c" gives "me" and "a:b:c". The `s` flag lets the
  // password contain line breaks.
  const [userId, password] = credentialsOf(proxy)?.split(/:(.*)/s) ?? []
  // The port falls back to 1080 here because portOf would give 80 for a SOCKS address.
  const { socket } = await SocksClient.createConnection({
    command: 'connect',
    destination: { host: bareHost(url), port: portOf(url) },
    proxy: {
      host: bareHost(proxy),
      port: Number(proxy.port || 1080),
      type: proxy.protocol.startsWith('socks4') ? 4 : 5,
      ...(userId && { userId, password }),
    },
  }).catch((error) => {
    throw ofProxy(proxy, error)
  })
  return socket
}

/** What lies behind a proxy is out of our reach: a line that could not be opened is the proxy's. */
export const ofProxy = (proxy: URL, error: unknown): Error =>
  new Error(`Proxy ${proxy.host}: ${failureText(error)}`)
