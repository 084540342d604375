// What every runtime of ours offers: the page, its workers and Node. The pure rooms see nothing else.
declare class URLSearchParams {
  constructor(init?: string | Record<string, string> | Iterable<[string, string]>)
  /**
   * Adds another pair under the same name, where set replaces all of them: after two appends
   * getAll gives two values and get the first.
   */
  append(name: string, value: string): void
  delete(name: string): void
  get(name: string): string | null
  getAll(name: string): string[]
  has(name: string): boolean
  set(name: string, value: string): void
  toString(): string
  [Symbol.iterator](): IterableIterator<[string, string]>
}
declare class URL {
  /**
   * Throws a TypeError on text that is no valid URL, such as a relative path without a base;
   * canParse answers the same question without throwing.
   */
  constructor(url: string, base?: string | URL)
  static canParse(url: string, base?: string): boolean
  hash: string
  host: string
  hostname: string
  href: string
  readonly origin: string
  password: string
  pathname: string
  port: string
  protocol: string
  search: string
  /**
   * Tied to the URL: changing a parameter here rewrites search and href.
   */
  readonly searchParams: URLSearchParams
  username: string
  toString(): string
}
declare class TextEncoder {
  encode(text?: string): Uint8Array
}
declare class TextDecoder {
  /**
   * With fatal, malformed bytes throw; otherwise they turn into replacement characters.
   */
  constructor(label?: string, options?: { fatal?: boolean; ignoreBOM?: boolean })
  readonly encoding: string
  /**
   * With stream, a character cut off at the end of one chunk waits for the next call.
   */
  decode(bytes?: Uint8Array, options?: { stream?: boolean }): string
}
declare const console: Record<'debug' | 'log' | 'info' | 'warn' | 'error', (...data: unknown[]) => void>
/** Tells how long something takes: unlike the date, it never goes back. */
declare const performance: { now(): number }
declare const crypto: {
  /**
   * Optional because browsers offer it in secure contexts only, so callers need another way.
   */
  randomUUID?(): string
  /**
   * Fills the given array in place and returns that same array.
   */
  getRandomValues<T extends Uint8Array>(bytes: T): T
  subtle: { digest(algorithm: 'SHA-256', data: Uint8Array): Promise<ArrayBuffer> }
}
declare class MessageChannel {
  readonly port1: MessagePort
  readonly port2: MessagePort
}
interface MessagePort {
  postMessage(message: unknown): void
  close(): void
}
declare class Blob {
  constructor(parts: (string | Blob)[])
  arrayBuffer(): Promise<ArrayBuffer>
}
declare function structuredClone<T>(value: T): T
/**
 * Takes one byte per character and throws on any above 255, so other text has to be encoded to
 * bytes first.
 */
declare function btoa(binary: string): string
declare function atob(base64: string): string
/**
 * Browsers return a number and Node an object; unknown lets callers only hand it back to
 * clearTimeout.
 */
declare function setTimeout(run: () => void, ms?: number): unknown
declare function clearTimeout(timer: unknown): void
interface AbortSignal {
  readonly aborted: boolean
  readonly reason: unknown
  addEventListener(type: 'abort', listener: () => void, options?: { once?: boolean }): void
  removeEventListener(type: 'abort', listener: () => void): void
}
declare class AbortController {
  readonly signal: AbortSignal
  abort(reason?: unknown): void
}
