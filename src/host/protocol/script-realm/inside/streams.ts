/*
 * Adds the streams that compress and that convert text to those of the polyfill. Compression
 * gathers all chunks and asks the door a single time at the end, so the whole content is held in
 * memory. The text streams pass on a result for each chunk as it comes.
 */
import { type Transformer, TransformStream } from 'web-streams-polyfill'
import { bytesOf, isBytes, textOf } from '../bytes'
import type { DecoderOptions } from '../door'
import { ask } from './ask'
import { Blob } from './blob'
import { TextDecoder, TextEncoder } from './text'

type Bytes = ArrayBuffer | ArrayBufferView

/** What is packed, or not any more, comes out when all has come in. */
const converting = (question: 'pack' | 'unpack', format: string): Transformer<Bytes, Uint8Array> => {
  const chunks: Bytes[] = []
  return {
    transform(chunk) {
      // Checked here because `Blob` below would take anything else for text and encode it without
      // complaint.
      if (!isBytes(chunk)) throw new TypeError('A chunk of this stream has to hold bytes.')
      chunks.push(chunk)
    },
    async flush(controller) {
      const all = await new Blob(chunks).bytes()
      // The question is the format, a space and the bytes written as text. If it fails, `flush`
      // rejects and the stream fails with it.
      controller.enqueue(bytesOf(ask(question, `${format} ${textOf(all)}`)))
    },
  }
}

export class CompressionStream extends TransformStream<Bytes, Uint8Array> {
  constructor(format: string) {
    super(converting('pack', format))
  }
}
export class DecompressionStream extends TransformStream<Bytes, Uint8Array> {
  constructor(format: string) {
    super(converting('unpack', format))
  }
}

export class TextEncoderStream extends TransformStream<string, Uint8Array> {
  constructor() {
    super({ transform: (text, controller) => controller.enqueue(new TextEncoder().encode(text)) })
  }
}
export class TextDecoderStream extends TransformStream<Bytes, string> {
  constructor(label?: string, options?: DecoderOptions) {
    // One decoder serves the whole stream, so a character cut in two by a chunk's end can be
    // completed by the next.
    const decoder = new TextDecoder(label, options)
    super({
      transform: (chunk, controller) => controller.enqueue(decoder.decode(chunk, { stream: true })),
      // Called without `stream`, this ends the decoding and settles what was still incomplete.
      flush: (controller) => controller.enqueue(decoder.decode()),
    })
  }
}
