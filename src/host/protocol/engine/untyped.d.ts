// What we use of libraries that bring no types.

declare module 'postman-request' {
  import type { ClientRequest, IncomingMessage } from 'node:http'
  import type { Readable } from 'node:stream'

  interface Options {
    url: string
    method: string
    headers: Record<string, string | string[]>
    body?: Buffer | Readable
    /**
     * Lets the `options` of a `Way` through, such as `agentClass` or `strictSSL`. The compiler
     * therefore doesn't notice a misspelt option.
     */
    [option: string]: unknown
  }
  interface Exchange {
    /** The request's target; through a proxy the whole address. */
    path: string
    readonly uri: { path: string }
    /** Of a UNIX socket, when the address names one. */
    readonly socketPath?: string
    abort(): void
    on(event: 'request', listener: (request: ClientRequest) => void): this
    on(event: 'response', listener: (response: IncomingMessage) => void): this
    on(event: 'data', listener: (chunk: Buffer) => void): this
    on(event: 'error', listener: (error: Error) => void): this
    on(event: 'complete', listener: () => void): this
  }
  export default function request(options: Options): Exchange
}

declare module 'postman-sandbox/.cache/bootcode.browser' {
  /** Calls back at once. */
  export default function read(done: (error: unknown, code: string) => void): void
}

declare module '@ungap/structured-clone' {
  export default function structuredClone(value: unknown): unknown
}

/** Node's own, where it is started with `--expose-internals`. */
declare module 'internal/test/binding' {
  // The literal name picks the overload, so each binding shows just the function declared for it.
  export function internalBinding(name: 'errors'): {
    setPrepareStackTraceCallback(write: (global: unknown, error: unknown, frames: unknown[]) => string): void
  }
  export function internalBinding(name: 'module_wrap'): {
    setImportModuleDynamicallyCallback(load: () => Promise<unknown>): void
  }
  export function internalBinding(name: 'task_queue'): {
    /**
     * V8 also calls this when a rejected promise gets its handler late, so `kind` must be looked
     * at before `reason` is taken for an unhandled rejection.
     */
    setPromiseRejectCallback(notice: (kind: number, promise: object, reason: unknown) => void): void
  }
}
/**
 * Merges with Node's own types only because nothing is imported or exported at the top level. A
 * single import up there would turn these declarations into a module's own, and the `declare
 * module` blocks into augmentations; that is why each block imports for itself.
 */
declare namespace NodeJS {
  interface Process {
    _fatalException(error: unknown): void
    /**
     * Ends the process without the `exit` event that `process.exit` emits first.
     */
    reallyExit(code: number): never
  }
}

declare module 'postman-sandbox/lib/postman-sandbox' {
  import type { EventEmitter } from 'node:events'

  export interface ScriptEvent {
    listen: 'prerequest' | 'test'
    script: { exec: string[] }
  }
  export interface Context extends EventEmitter {
    execute(event: ScriptEvent, options: object, done: (error: unknown, result?: unknown) => void): void
    ping(done: (error: unknown) => void): void
    dispatch(event: string, ...args: unknown[]): void
  }
  export default class Sandbox extends EventEmitter {
    /**
     * `context` is typed as if it were there even after a failure, so check `error` first; the
     * compiler won't ask for it.
     */
    initialize(options: object, connection: object, done: (error: unknown, context: Context) => void): void
    disconnect(done: () => void): void
  }
}

declare module 'postman-collection' {
  interface Field {
    key: string
    value: unknown
    disabled?: boolean
    type?: string
    src?: string
    contentType?: string
    /** Set by the library itself. */
    system?: boolean
  }
  interface Fields {
    all(): Field[]
  }
  export class Url {
    constructor(url: string)
    toString(): string
  }
  export class Request {
    constructor(definition: object)
    method: string
    url: Url
    headers: Fields
    /**
     * `mode` names the property that holds the content; the others don't count.
     */
    body?: {
      mode: string
      disabled?: boolean
      raw?: unknown
      urlencoded: Fields
      formdata: Fields
      graphql: unknown
      isEmpty(): boolean
    }
  }
  // Takes status and header fields only, so a handler's `post` has to judge an answer without its
  // body.
  export class Response {
    constructor(definition: { code: number; header: object[] })
  }
  export class RequestAuth {
    constructor(definition: object)
  }
}

declare module 'postman-runtime/lib/authorizer' {
  import type { Request, Response } from 'postman-collection'

  type Done<Answer> = (error: unknown, answer?: Answer) => void
  /** The fields of a credential, also those that its handler keeps for itself. */
  export interface AuthFields {
    get(name: string): unknown
    set(name: string, value: unknown): void
  }
  // The three steps share one `AuthFields`, which carries state from one round to the next. With
  // digest, `post` takes the nonce from a 401 and stores it there, and the next `sign` reads it.
  // Fresh fields for each round would lose the challenge.
  export interface AuthHandler {
    /** Whether the request can be signed already. */
    pre(fields: AuthFields, done: Done<boolean>): void
    /**
     * Hands back no request: the signature is written into the one given.
     */
    sign(fields: AuthFields, request: Request, done: Done<void>): void
    /** Whether the answer stands; if not, the request is to be signed and sent once more. */
    post(fields: AuthFields, response: Response, done: Done<boolean>): void
  }
  const authorizer: { AuthLoader: { getHandler(type: string): AuthHandler | undefined } }
  export default authorizer
}

declare module 'postman-runtime/lib/authorizer/auth-interface' {
  import type { RequestAuth } from 'postman-collection'
  import type { AuthFields } from 'postman-runtime/lib/authorizer'
  export default function createAuthInterface(auth: RequestAuth): AuthFields
}

declare module 'mime-types' {
  // Gives `false`, not `undefined`, for an unknown extension, so a fallback needs `||` rather than
  // `??`.
  const types: { lookup(path: string): string | false }
  export default types
}
