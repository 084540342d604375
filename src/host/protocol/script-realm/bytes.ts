// Bytes travel through the door as texts of one character each.

const longestCall = 8192

export function textOf(source: ArrayBuffer | ArrayBufferView): string {
  const bytes = viewOf(source)
  let text = ''
  for (let at = 0; at < bytes.length; at += longestCall)
    text += String.fromCharCode.apply(null, bytes.subarray(at, at + longestCall) as unknown as number[])
  return text
}

export function bytesOf(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(text.length)
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at)
  return bytes
}

export const viewOf = (source: ArrayBuffer | ArrayBufferView): Uint8Array =>
  ArrayBuffer.isView(source)
    ? new Uint8Array(source.buffer, source.byteOffset, source.byteLength)
    : new Uint8Array(source)

export const isBytes = (value: unknown): value is ArrayBuffer | ArrayBufferView =>
  ArrayBuffer.isView(value) || Object.prototype.toString.call(value) === '[object ArrayBuffer]'
