import { bytesOf, textOf } from '../bytes'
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

function loadLibraries(): void {
  const plain = comparing.map((name): [string, Method] => [name, Reflect.get(Array.prototype, name)])
  ask('load', '')
  for (const [name, method] of plain) knowAsync(name, method)
  const { Buffer } = world.require('buffer')
  quicken(Object.getPrototypeOf(Buffer))
}

type Method = (...given: unknown[]) => unknown

/**
 * One of the libraries lets these compare with a value, too, and takes an `async` function for one. The language's own
 * know better what a function is.
 */
const comparing = ['map', 'filter', 'every', 'some']

function knowAsync(name: string, plain: Method): void {
  const more = Reflect.get(Array.prototype, name) as Method
  const value = function (this: unknown, ...given: unknown[]) {
    return (typeof given[0] === 'function' ? plain : more).apply(this, given)
  }
  Object.defineProperty(Array.prototype, name, { value, writable: true, configurable: true })
}

interface Bytes extends Uint8Array {
  toString(encoding?: unknown, start?: number, end?: number): string
}
interface BufferClass {
  prototype: Bytes
  isEncoding(name: unknown): boolean
  byteLength(source: unknown, encoding?: unknown): number
  from(source: unknown, ...rest: unknown[]): Bytes
}

/** The libraries' own buffers take long for a large answer, and don't know how tokens are written. Node's do. */
function quicken(Buffer: BufferClass): void {
  const { from, isEncoding, byteLength } = Buffer
  const fromText = (text: string, encoding: unknown) =>
    from(bytesOf(ask('toBytes', `${encoding || 'utf8'} ${text}`)).buffer)
  Buffer.from = (source, ...rest) =>
    typeof source === 'string' ? fromText(source, rest[0]) : from(source, ...rest)
  Buffer.isEncoding = (name) => isEncoding(name) || /^base64url$/i.test(String(name))
  Buffer.byteLength = (source, encoding) =>
    typeof source === 'string' ? fromText(source, encoding).length : byteLength(source)
  Buffer.prototype.toString = function (this: Bytes, encoding, start = 0, end = this.length) {
    const range = Uint8Array.prototype.subarray.call(this, Math.max(start, 0), Math.max(end, 0))
    return ask('toText', `${encoding || 'utf8'} ${textOf(range)}`)
  }
}
