/*
 * Gives scripts `URL` and `URLSearchParams`, while parsing and writing are left to the door. A URL
 * keeps the parts of the last answer and replaces them all on each change. It and its
 * `searchParams` keep each other up to date: a change of the pairs goes through `#onChange` into
 * the URL, and a setter of the URL refills the pairs through `replace`.
 */
import { type UrlPart, type UrlText, urlParts } from '../door'
import { ask } from './ask'

type Pair = [name: string, value: string]

export class URLSearchParams {
  #pairs: Pair[]
  #onChange = () => {}

  constructor(given: unknown = '') {
    if (typeof given === 'object' && given !== null) {
      // Other `URLSearchParams` are iterable as well, so they are copied pair by pair.
      const entries = Symbol.iterator in given ? [...(given as Iterable<Pair>)] : Object.entries(given)
      this.#pairs = entries.map(([name, value]) => [String(name), String(value)])
    } else this.#pairs = read(String(given))
  }

  /** Those of a URL change with it, and it with them. */
  static of(query: string, onChange: (query: string) => void): URLSearchParams {
    const params = new URLSearchParams(query)
    // Set only after the query has been read, and it writes out all pairs anew on each change.
    params.#onChange = () => onChange(params.toString())
    return params
  }
  static replace(params: URLSearchParams, query: string): void {
    // Doesn't call `#onChange`, or the URL would be changed again by its own change. The object
    // stays the same, so a script that holds it sees the new pairs.
    params.#pairs = read(query)
  }

  get size(): number {
    return this.#pairs.length
  }
  append(name: string, value: string): void {
    this.#pairs.push([String(name), String(value)])
    this.#onChange()
  }
  delete(name: string, value?: string): void {
    this.#pairs = this.#pairs.filter((pair) => !isLike(pair, name, value))
    this.#onChange()
  }
  get(name: string): string | null {
    return this.#pairs.find((pair) => isLike(pair, name))?.[1] ?? null
  }
  getAll(name: string): string[] {
    return this.#pairs.filter((pair) => isLike(pair, name)).map(([, value]) => value)
  }
  has(name: string, value?: string): boolean {
    return this.#pairs.some((pair) => isLike(pair, name, value))
  }
  set(name: string, value: string): void {
    const first = this.#pairs.find((pair) => isLike(pair, name))
    if (!first) {
      this.append(name, value)
      return
    }
    // The first pair keeps its place and the others of that name go: with a=1&b=2&a=3, setting a
    // to 9 leaves a=9&b=2.
    first[1] = String(value)
    this.#pairs = this.#pairs.filter((pair) => pair === first || !isLike(pair, name))
    this.#onChange()
  }
  sort(): void {
    // Sorting is stable, so pairs of the same name keep their order.
    this.#pairs.sort(([a], [b]) => (a < b ? -1 : a > b ? 1 : 0))
    this.#onChange()
  }
  forEach(run: (value: string, name: string, params: URLSearchParams) => void, self?: unknown): void {
    for (const [name, value] of this.#pairs) run.call(self, value, name, this)
  }
  *entries(): IterableIterator<Pair> {
    // A new pair each time, so that changing it doesn't touch the list.
    for (const [name, value] of this.#pairs) yield [name, value]
  }
  *keys(): IterableIterator<string> {
    for (const [name] of this.#pairs) yield name
  }
  *values(): IterableIterator<string> {
    for (const [, value] of this.#pairs) yield value
  }
  [Symbol.iterator](): IterableIterator<Pair> {
    return this.entries()
  }
  toString(): string {
    return ask('writeQuery', JSON.stringify(this.#pairs))
  }
}

const read = (query: string): Pair[] => JSON.parse(ask('readQuery', query))
const isLike = ([name, value]: Pair, wanted: string, only?: string) =>
  name === String(wanted) && (only === undefined || value === String(only))

export class URL {
  /**
   * Only declared: real fields would lie on each object and hide the accessors that the static
   * block puts on the prototype.
   */
  declare href: string
  declare protocol: string
  declare username: string
  declare password: string
  declare host: string
  declare hostname: string
  declare port: string
  declare pathname: string
  declare search: string
  declare hash: string
  #parts: UrlText
  readonly searchParams: URLSearchParams

  constructor(address: unknown, base?: unknown) {
    // A missing base is left out, as `String` would make the word "undefined" of it.
    const given = base === undefined ? [String(address)] : [String(address), String(base)]
    this.#parts = JSON.parse(ask('url', JSON.stringify(given)))
    // The pairs aren't read again here, since the change came from them.
    this.searchParams = URLSearchParams.of(this.#parts.search, (query) => this.#change('search', query))
  }

  static canParse(address: unknown, base?: unknown): boolean {
    return URL.parse(address, base) !== null
  }
  static parse(address: unknown, base?: unknown): URL | null {
    try {
      return new URL(address, base)
    } catch {
      return null
    }
  }

  /**
   * Inside the class, because only there can the accessors reach `#parts` and `#change`.
   */
  static {
    for (const part of urlParts) {
      Object.defineProperty(URL.prototype, part, {
        get(this: URL) {
          return this.#parts[part]
        },
        set(this: URL, value: unknown) {
          this.#change(part, String(value))
          // Needed after any part, since a new `href` brings its own query.
          URLSearchParams.replace(this.searchParams, this.#parts.search)
        },
        enumerable: true,
        configurable: true,
      })
    }
  }

  get origin(): string {
    return this.#parts.origin
  }

  #change(part: UrlPart, value: string): void {
    // Works out everything from the whole address, so a new port shows in `host` and `href`, too.
    // If the question throws, the old parts remain.
    this.#parts = JSON.parse(ask('changeUrl', JSON.stringify([this.#parts.href, part, value])))
  }

  toString(): string {
    return this.#parts.href
  }
  toJSON(): string {
    return this.#parts.href
  }
}
