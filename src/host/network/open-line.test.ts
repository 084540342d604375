/*
 * Checks two details of openLine: early bytes behind a CONNECT answer, and the credentials and
 * default port of a SOCKS proxy.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, test } from 'vitest'
import { listen, serve, serveSocks } from '../protocol/test/servers'
import { openLine } from './open-line'
import { transportFrom } from './transport'

test('what a server says before it is spoken to arrives through a tunnel, too', async () => {
  const proxy = createServer((client) => {
    // Answer and greeting are sent in one write, so the greeting can arrive together with the
    // headers and must be put back into the socket.
    client.once('data', () => client.end('HTTP/1.1 200 OK\r\n\r\n220 at your service'))
  })
  const address = new URL(`http://${await listen(proxy as never)}`)
  const line = await openLine(new URL('http://talkative.example'), address, transportFrom({}))
  expect(String(await once(line, 'data'))).toBe('220 at your service')
})

test('a SOCKS proxy is told the whole password, and looked for at its usual port', async () => {
  const { host, seen } = await serveSocks()
  const server = new URL(await serve((_, response) => response.end()))
  // The password decodes to "a:b:c"; only the colon after "me" separates.
  const line = await openLine(server, new URL(`socks5://me:a%3Ab%3Ac@${host}`), transportFrom({}))
  line.destroy()
  expect(seen).toEqual(['me:a:b:c 127.0.0.1'])
  await expect(openLine(server, new URL('socks5://127.0.0.1'), transportFrom({}))).rejects.toThrow(':1080')
})
