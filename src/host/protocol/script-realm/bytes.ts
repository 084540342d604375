// Bytes pass the door as a text, two in each character. Its first one says whether half of the last is empty.

const longestCall = 8192

export function textOf(source: ArrayBuffer | ArrayBufferView): string {
  const bytes = viewOf(source)
  const odd = bytes.length % 2
  const pairs = new Uint16Array((bytes.length + odd) / 2)
  new Uint8Array(pairs.buffer).set(bytes)
  let text = String(odd)
  // From a plain list it takes a quarter of the time.
  const part: number[] = []
  for (let start = 0; start < pairs.length; start += longestCall) {
    const length = Math.min(longestCall, pairs.length - start)
    part.length = length
    for (let at = 0; at < length; at++) part[at] = pairs[start + at]!
    text += String.fromCharCode.apply(null, part)
  }
  return text
}

export function bytesOf(text: string): Uint8Array<ArrayBuffer> {
  const length = text.length - 1
  const pairs = new Uint16Array(length)
  for (let at = 0; at < length; at++) pairs[at] = text.charCodeAt(at + 1)
  return new Uint8Array(text[0] === '1' ? pairs.buffer.slice(0, -1) : pairs.buffer)
}

export const viewOf = (source: ArrayBuffer | ArrayBufferView): Uint8Array =>
  ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source)

export const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  ArrayBuffer.isView(value) || Object.prototype.toString.call(value) === '[object ArrayBuffer]'
