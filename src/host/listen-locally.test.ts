/*
 * Opens one server on a port that is free and then tries a second one on the same port.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { listenLocally } from './listen-locally'

test('a server of ours can be reached from this machine alone, at a port that is free', async () => {
  const [server, other] = [createServer(), createServer()]
  onTestFinished(() => void server.close())
  const url = await listenLocally(server)
  const { address, port } = server.address() as AddressInfo
  expect([address, url]).toEqual(['127.0.0.1', `http://127.0.0.1:${port}`])
  // The first server still holds the port here; `other` never opens, so only `server` is closed at
  // the end.
  await expect(listenLocally(other, port)).rejects.toThrow(`Port ${port} is already in use.`)
})
