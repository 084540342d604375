import { ask } from './ask'
import { onUncaught } from './uncaught'

/**
 * The libraries that scripts know expect a worker of Node's around them, and get as much of one as they touch. The
 * first message holds the code that connects them with their other half, each later one is for that.
 */
export function connectLibraries(): (text: string) => void {
  let hear: ((message: object) => void) | undefined
  const port = {
    postMessage: ({ __id_uvm: id, __emit_uvm: text }: Record<string, string>) =>
      void ask('send', `${id} ${text}`),
    on: (_event: 'message', listener: typeof hear) => {
      hear = listener
    },
  }
  const parts: Record<string, object> = {
    worker_threads: { parentPort: port },
    vm: { runInThisContext: loadLibraries },
  }
  const process = {
    on: (_event: 'uncaughtException', listener: (error: unknown) => void) => onUncaught(listener),
  }
  return (text) => {
    if (!hear) return new Function('require', 'process', text)((name: string) => parts[name], process)
    const end = text.indexOf(' ')
    hear({ __id_uvm: text.slice(0, end), __emit_uvm: text.slice(end + 1) })
  }
}

/** Its own name is among those that the libraries take away. */
const world = globalThis as unknown as { require(name: string): { Buffer: object } }

interface Bytes extends Uint8Array {
  toString(encoding?: string, start?: number, end?: number): string
  write(text: string, ...rest: unknown[]): number
}

function loadLibraries(): void {
  ask('load', '')
  const { Buffer } = world.require('buffer')
  teachBase64url(Object.getPrototypeOf(Buffer))
}

/** Tokens are written in it, and the libraries' own buffers don't know it. */
function teachBase64url(Buffer: {
  prototype: Bytes
  isEncoding(name: unknown): boolean
  byteLength(text: unknown, encoding?: unknown): number
}): void {
  const isBase64url = (name: unknown) => String(name).toLowerCase() === 'base64url'
  const known = (name: unknown) => (isBase64url(name) ? 'base64' : name)
  const { isEncoding, byteLength } = Buffer
  const { toString: read, write } = Buffer.prototype
  Buffer.isEncoding = (name) => isEncoding(known(name))
  Buffer.byteLength = (text, encoding) => byteLength(text, known(encoding))
  Buffer.prototype.write = function (text, ...rest) {
    return write.call(this, text, ...rest.map(known))
  }
  Buffer.prototype.toString = function (encoding, ...range) {
    const text = read.call(this, known(encoding) as string, ...range)
    return isBase64url(encoding) ? text.replace(/=+$/, '').replaceAll('+', '-').replaceAll('/', '_') : text
  }
}
