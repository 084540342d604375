import { javascriptDefaults } from './monaco'

/** What a request script finds besides the language itself. The script runner of the host keeps this promise. */
const typings = `
interface VariableScope {
  get(name: string): any
  set(name: string, value: any): void
  unset(name: string): void
  has(name: string): boolean
  clear(): void
  toObject(): Record<string, any>
  /** The text with every {{name}} replaced, dynamic names such as {{$guid}} included. */
  replaceIn(text: string): string
}

interface HeaderList {
  get(name: string): string | undefined
  has(name: string): boolean
  add(header: { key: string; value: string }): void
  /** Replaces the header, or adds it. */
  upsert(header: { key: string; value: string }): void
  remove(name: string): void
  toObject(): Record<string, string>
}

interface Assertion {
  to: Assertion
  be: Assertion
  have: Assertion
  and: Assertion
  not: Assertion
  deep: Assertion
  at: Assertion
  exist: Assertion
  ok: Assertion
  true: Assertion
  false: Assertion
  null: Assertion
  undefined: Assertion
  empty: Assertion
  equal(expected: any): Assertion
  /** Deep equality. */
  eql(expected: any): Assertion
  include(expected: any): Assertion
  property(name: string, value?: any): Assertion
  /** Call it with a length, or go on with at.least(length) and the like. */
  lengthOf: Assertion & ((length: number) => Assertion)
  above(limit: number): Assertion
  below(limit: number): Assertion
  least(limit: number): Assertion
  most(limit: number): Assertion
  within(lowest: number, highest: number): Assertion
  a(type: string): Assertion
  an(type: string): Assertion
  match(pattern: RegExp): Assertion
}

interface ScriptResponse {
  code: number
  status: string
  /** Milliseconds. */
  responseTime: number
  /** Bytes. */
  responseSize: number
  headers: HeaderList
  json(): any
  text(): string
  to: {
    have: {
      status(code: number): void
      header(name: string, value?: string): void
      body(text?: string): void
      jsonBody(path?: string, value?: any): void
      jsonSchema(schema: object): void
    }
  }
}

type ScriptRequest =
  | string
  | { url: string; method?: string; header?: Record<string, string>; body?: string }

declare const pm: {
  /** Variables resolved from local, environment, collection and global scopes. */
  variables: VariableScope
  environment: VariableScope
  globals: VariableScope
  collectionVariables: VariableScope
  request: {
    method: string
    url: { toString(): string }
    headers: HeaderList
    body: { raw: string; update(text: string): void }
  }
  /** The answer to the request. Only in the script that runs after it. */
  response: ScriptResponse
  cookies: { has(name: string): boolean; get(name: string): string | undefined }
  test(name: string, check: () => void | Promise<void>): void
  expect(actual: any, message?: string): Assertion
  /** Call it with a callback, or await it. */
  sendRequest(request: ScriptRequest, callback: (error: Error | null, response: ScriptResponse) => void): void
  sendRequest(request: ScriptRequest): Promise<ScriptResponse>
}

declare const console: Record<
  | 'log' | 'info' | 'warn' | 'error' | 'debug' | 'table' | 'group' | 'groupCollapsed' | 'groupEnd' | 'time'
  | 'timeLog' | 'timeEnd' | 'count' | 'countReset' | 'assert' | 'dir' | 'trace',
  (...data: any[]) => void
>

interface WordArray {
  toString(encoding?: Encoding): string
}
interface Encoding {
  parse(text: string): WordArray
  stringify(words: WordArray): string
}
declare const CryptoJS: Record<'HmacSHA256', (message: string | WordArray, key: string | WordArray) => WordArray> & {
  enc: Record<'Utf8' | 'Base64' | 'Hex', Encoding>
}
`

/** Lets script editors know the request-script API. */
export function addScriptApiTypings() {
  // Adding the same text under the same name again changes nothing.
  javascriptDefaults.addExtraLib(typings, 'ts:korrindal/script-api.d.ts')
}
