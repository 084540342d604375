/*
 * Writes hand-made bytes to a raw socket, since Node's HTTP server would not send answers this
 * malformed, and checks that they are still shown with a fitting warning. Each case gives the
 * bytes, the body expected, and optionally the one warning and the method.
 */
import { createServer } from 'node:net'
import { brotliCompressSync, deflateRawSync, gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { useEngine } from './test/engine-for-tests'
import { openProtocol } from './test/open-protocol'
import { listen } from './test/servers'

const engine = useEngine()

const text = 'hello '.repeat(2000)
const packed = gzipSync(text)
const answer = (headers: string, body: Buffer | string = 'ok') =>
  Buffer.concat([Buffer.from(`HTTP/1.1 200 OK\r\n${headers}\r\n\r\n`), Buffer.from(body as string)])
/**
 * The length is that of the packed body, so for a truncated one it matches what is really sent.
 * Only the decoder can notice that something is missing.
 */
const encoded = (encoding: string, body: Buffer) =>
  answer(`Content-Encoding: ${encoding}\r\nContent-Length: ${body.length}`, body)

const surplus = 'The server sends more than its answer: what follows is left out.'

// The half gzip body lacks just its last 8 bytes, the checksum and length that close the format.
// All the text comes before them, which is why it is expected in full.
test.each<[string, Buffer, string, string?, string?]>([
  ['a head of 100 kB', answer(`X-A: ${'a'.repeat(100_000)}\r\nContent-Length: 2`), 'ok'],
  ['HEAD with a body', answer('Content-Length: 2'), '', surplus, 'HEAD'],
  [
    'bare line feeds',
    Buffer.from('HTTP/1.1 200 OK\nContent-Length: 2\n\nok'),
    'ok',
    'The server ends the lines of its answer without a carriage return.',
  ],
  [
    'a length beside chunks',
    answer('Content-Length: 9\r\nTransfer-Encoding: chunked', '2\r\nok\r\n0\r\n\r\n'),
    'ok',
    'The server gives the answer a length and sends it in chunks, too: the chunks count.',
  ],
  ['more than its length', answer('Content-Length: 2', 'ok and more'), 'ok', surplus],
  ['x-gzip', encoded('x-gzip', packed), text],
  ['two encodings', encoded('gzip, br', brotliCompressSync(packed)), text],
  ['deflate without its frame', encoded('deflate', deflateRawSync(text)), text],
  [
    'half a gzip body',
    encoded('gzip', packed.subarray(0, packed.length - 8)),
    text,
    "The answer's gzip data ends too early: its rest is missing.",
  ],
  [
    'gzip that is none',
    encoded('gzip', Buffer.from('ok')),
    'ok',
    'The server calls the answer "gzip", but it is not.',
  ],
  ['an encoding that nobody knows', encoded('zzz', Buffer.from('ok')), 'ok'],
])('%s is shown', async (_, bytes, body, warning, method = 'GET') => {
  const { send } = openProtocol(engine)
  // The socket stays open after the bytes. The client has to find the end of the answer from its
  // length or chunks, not from the line closing.
  const server = createServer((socket) =>
    socket.on('error', () => {}).once('data', () => socket.write(bytes)),
  )
  const url = `http://${await listen(server as never)}`
  const { result, warnings } = await send(url, { target: { path: '/', method }, timeoutMs: 10_000 })
  expect(result.response).toMatchObject({ status: 200, body })
  expect(warnings).toEqual(warning ? [warning] : [])
})
