/*
 * Asks an HTTP or HTTPS proxy for a tunnel by CONNECT, and resolves with the raw socket once the
 * proxy answers 200.
 */
import { request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import type { Socket } from 'node:net'

/** A connection to `target` ("host:port") through an HTTP proxy, for what speaks another protocol than HTTP. */
export function openTunnel(proxy: URL, target: string): Promise<Socket> {
  // A URL keeps its credentials percent-encoded, while Basic authorization needs the plain text:
  // "a%3Ab" is sent as "a:b".
  const credentials = [proxy.username, proxy.password].map(decodeURIComponent).join(':')
  const request = (proxy.protocol === 'https:' ? requestSecure : requestPlain)(proxy, {
    method: 'CONNECT',
    path: target,
    headers: {
      Host: target,
      ...(proxy.username && {
        'Proxy-Authorization': `Basic ${Buffer.from(credentials).toString('base64')}`,
      }),
    },
  })
  return new Promise((resolve, reject) => {
    request.once('connect', ({ statusCode, statusMessage }, socket) => {
      if (statusCode === 200) return resolve(socket)
      // After a refusal the socket is still open and has no other owner.
      socket.destroy()
      reject(new Error(`The proxy opened no tunnel to ${target}: ${statusCode} ${statusMessage}`))
    })
    request.once('error', reject).end()
  })
}
