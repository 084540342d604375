import { once } from 'node:events'
import { createServer } from 'node:net'
import { expect, test } from 'vitest'
import { listen } from '../protocol/test/servers'
import { openLine } from './open-line'
import { transportFrom } from './transport'

test('what a server says before it is spoken to arrives through a tunnel, too', async () => {
  const proxy = createServer((client) => {
    client.once('data', () => client.end('HTTP/1.1 200 OK\r\n\r\n220 at your service'))
  })
  const address = new URL(`http://${await listen(proxy as never)}`)
  const line = await openLine(new URL('http://talkative.example'), address, transportFrom({}))
  expect(String(await once(line, 'data'))).toBe('220 at your service')
})
