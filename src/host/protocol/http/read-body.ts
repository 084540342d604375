import { pipeline, type Readable } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import { RequestFailure } from './request'

const decoders: Record<string, () => NodeJS.ReadWriteStream> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
}

export const acceptedEncodings = 'gzip, deflate, br'

/** The body as it was before it was packed for the way. Never holds more than `maxBytes`, however well it was packed. */
export async function readBody(body: Readable, encoding: string, maxBytes: number): Promise<Buffer> {
  const packed = encoding
    .toLowerCase()
    .split(',')
    .map((name) => name.trim())
    .reverse()
  let stream: NodeJS.ReadableStream = body
  for (const name of packed) {
    const decode = decoders[name]
    // The reader below sees the failure of any part.
    if (decode) stream = pipeline(stream, decode(), () => {}) as NodeJS.ReadableStream
  }
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of stream as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw new RequestFailure('maxResponseSize', 'Maximum response size reached')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** A text in the character set that the headers name. */
export function decodeText(bytes: Buffer, contentType: string): string {
  const charset = /charset\s*=\s*"?([^\s;"]+)/i.exec(contentType)?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(charset).decode(bytes)
  } catch {
    return bytes.toString('utf8') // An unknown character set.
  }
}
