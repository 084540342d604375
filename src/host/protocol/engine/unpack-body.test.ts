/*
 * Feeds packed bodies to `BodyUnpacker` in pieces and compares what it hands on, and the problem
 * that `end` reports, with the text that went in. Sound bodies have to come out whole;
 * mislabelled, cut and damaged ones show how much is still handed on.
 */
import { brotliCompressSync, deflateRawSync, deflateSync, gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { BodyUnpacker } from './unpack-body'

const text = Array.from({ length: 20_000 }, (_, index) => `line ${index * 7919}\n`).join('')

async function unpacked(encoding: string, body: Buffer, size = 5000) {
  const chunks: Buffer[] = []
  const unpacker = new BodyUnpacker(encoding, (chunk) => chunks.push(chunk))
  for (let at = 0; at < body.length; at += size) unpacker.write(body.subarray(at, at + size))
  const problem = await unpacker.end()
  return { said: Buffer.concat(chunks).toString('latin1'), problem }
}

// Encodings are listed in the order they were applied, so in the `gzip, identity, br` row `br`
// comes off first. `deflate` stands for data with and without the zlib frame, and an unknown name
// lets the body through untouched.
test.each<[string, Buffer]>([
  ['', Buffer.from(text)],
  ['identity', Buffer.from(text)],
  ['X-GZIP', gzipSync(text)],
  ['br', brotliCompressSync(text)],
  ['deflate', deflateSync(text)],
  ['deflate', deflateRawSync(text)],
  ['gzip, identity, br', brotliCompressSync(gzipSync(text))],
  ['something else', Buffer.from(text)],
])('a body in "%s" is unpacked as it comes', async (encoding, body) => {
  expect(await unpacked(encoding, body)).toEqual({ said: text, problem: undefined })
})

test('what is not packed as it says comes as it is, and what is damaged as far as it goes, with a word', async () => {
  expect(await unpacked('gzip', Buffer.from(text))).toEqual({
    said: text,
    problem: 'The server calls the answer "gzip", but it is not.',
  })
  const packed = gzipSync(text)
  const cut = await unpacked('gzip', packed.subarray(0, -1000))
  expect(cut.problem).toContain('ends too early')
  expect(text.startsWith(cut.said) && cut.said.length > text.length / 2).toBe(true)
  // `subarray` shares memory with `packed`, so this has to wait until the cut body is done with.
  // The 2000 bytes behind the hole stay, which makes the data wrong rather than short.
  packed.fill(0, packed.length - 3000, packed.length - 2000)
  const damaged = await unpacked('gzip', packed)
  expect(damaged.problem).toContain('is damaged')
  expect(damaged.said.startsWith(text.slice(0, 50_000))).toBe(true)
})
