import { type LanguageId, languageOf } from '../languages/languages'
import { isTestFile } from '../test-files'
import { type Address, addressesIn } from './addresses'
import type { Call } from './beginnings'
import { takenAway } from './proxies'

const ofCaller =
  /\.(?:vue|svelte|html?|cshtml|razor|twig|kts?|dart|swift|rb|(?:ba)?sh|ps1|http|rest|hurl|bru|mdx?|rst|adoc|txt|ya?ml|json|toml|conf|env)(?:\.(?:example|sample|dist|template))?$|(?:^|\/)\.env[\w.]*$|(?:^|\/)(?:Dockerfile|Makefile)[\w.]*$/
/** What a database is filled with: the addresses in it are those of any site. */
const ofData = /(?:^|\/)fixtures\/.*\.(?:json|ya?ml)$/
/** Whether a file may call the program, though it is no source code that we follow. */
export const mayCall = (path: string): boolean =>
  (ofCaller.test(path) && !ofData.test(path)) || languageOf(path) !== undefined

const ofSettings =
  /\.(?:ya?ml|toml|json|properties|ini|env)(?:\.(?:example|sample|dist|template))?$|(?:^|\/)\.env[\w.]*$/
/** Code that holds nothing but settings says them as their files do. */
const isSettingsCode = /(?:^|\/)(?:config|settings|defaults?)(?:\.\w+|\/[\w.-]+)?\.[cm]?[jt]s$/i
/** `url-path-prefix: api`, `base_path: ''` */
const settingsOfPaths =
  /^[ \t]*["']?([\w.-]{0,40}(?:base|prefix|context|root|url|path)[\w.-]{0,40})["']?[ \t]*[:=][ \t]*(?:["']?\/?([a-z][\w-]*(?:\/[\w-]+)?)\/?["']?|\/|(["'])\/?\3),?[ \t]*(?:#.*)?$/gim

/** `API_ENDPOINT = "https://shop.test/shop/api"`; `https://api.models.test/v1` is mostly somebody else's. */
const settingsOfApi =
  /^[ \t]*["']?(?:\w{0,40}_)?(?:api|backend)_?(?:endpoint|url|base|root|address)\w{0,20}["']?[ \t]*[:=][ \t]*["']?https?:\/\/(?!api\.)[^\s/"']+((?:\/[\w-]+)+)\/?["']?[ \t]*(?:#.*)?$/gim

const ofPage = /\.(?:vue|svelte|html?|cshtml|razor|twig|dart|swift|[cm]?[jt]sx?)$/
const triesServer = /e2e|cypress|playwright/i

/** What describes an API, or is made of such a description, is no witness of what the program does. */
const isDescription = (text: string) => {
  const start = text.slice(0, 3000)
  return (
    /^[ \t]*["']?(?:openapi|swagger)["']?\s*:/m.test(start) ||
    (/openapi|swagger/i.test(start.slice(0, 800)) && /generated/i.test(start.slice(0, 800)))
  )
}

const putsArchive = /\/(?:webapps|deployments|autodeploy|dropins)\/([\w-]+)\.war\b/g

const ofContainers = /(?:^|\/)(?:[\w.-]*Dockerfile[\w.-]*|(?:docker-)?compose[\w.-]*\.ya?ml)$/
/** `ENV SERVER_SERVLET_CONTEXT_PATH=/shop`, `java -jar shop.jar --server.servlet.context-path=/shop` */
const putsProgram =
  /\b(?:server[._](?:servlet[._])?context[._-]?path|quarkus[._]http[._]root[._-]path|micronaut[._]server[._]context[._-]path)["']?\s*[=:]\s*["']?(\/[\w/-]+)/gi

/**
 * `config.setIssuer("http://localhost/shop")` in a test that asks no server may name any address. What asks one is in
 * sight, or in a class that such a test builds on.
 */
const isUnitTest = (path: string, text: string): boolean =>
  path.endsWith('.java') &&
  /^\s*@Test\b/m.test(text) &&
  !/\bextends\b|http(?!s?:\/)|rest|client|mvc|request|driver|connection|\bUR[IL]\b/i.test(text)

/** `BASE_URL`, `base-url` and `baseUrl` are one. */
const nameOf = (name: string) => name.toLowerCase().replace(/[_-]/g, '')

const [mostText, largest] = [60_000_000, 500_000]

/** The addresses that a project's own tests, pages, scripts and documentation call. */
export class Callers {
  /** What proxies take away from the beginnings of addresses. */
  readonly takenAway = new Set<string>()
  /** `COPY target/shop.war /usr/local/tomcat/webapps/ROOT.war` */
  readonly deployed = new Set<string>()
  /** Below which paths containers have their programs. */
  readonly contexts = new Set<string>()
  readonly #found = new Map<string, { address: Address; files: string[] }>()
  readonly #settings = new Map<string, Set<string>>()
  /** What only code says of them. */
  readonly #coded = new Map<string, Set<string>>()
  readonly #apis = new Set<string>()
  readonly #named = new Map<string, { address: Address; file: string }[]>()

  /** Reads files beside the source code, as far as they are not too many. */
  readAll(paths: readonly string[], textOf: (path: string) => string | undefined): void {
    let left = mostText
    for (const path of paths) {
      const text = textOf(path) ?? ''
      left -= text.length
      if (left < 0) return
      this.read(path, text)
    }
  }

  read(path: string, text: string): void {
    if (text.length > largest || isDescription(text)) return
    const isTest = isTestFile(path)
    if (!isTest && ofSettings.test(path)) this.readSettings(text)
    if (!isTest && isSettingsCode.test(path)) this.readSettings(text, this.#coded)
    for (const part of isTest ? [] : takenAway(text)) this.takenAway.add(part)
    for (const [, name] of text.matchAll(putsArchive)) this.deployed.add(name!)
    for (const [, start] of ofContainers.test(path) ? text.matchAll(putsProgram) : [])
      this.contexts.add(start!)
    if (isTest && isUnitTest(path, text)) return
    for (const address of addressesIn(text, isTest)) {
      const { parts, after, base = '', name } = address
      const others = name ? (this.#named.get(nameOf(name)) ?? []) : []
      // What many places call by this name is no one thing.
      if (name && others.length < 50) {
        others.push({ address, file: path })
        this.#named.set(nameOf(name), others)
      }
      const key = `${after} ${nameOf(base)}/${parts.join('/')}`
      const known = this.#found.get(key)
      if (!known) this.#found.set(key, { address, files: [path] })
      else if (known.files.length < 5) known.files.push(path)
    }
  }

  readSettings(text: string, into = this.#settings): void {
    for (const [, name, value] of text.matchAll(settingsOfPaths)) {
      const key = nameOf(name!.replace(/^.*\./, ''))
      into.set(key, (into.get(key) ?? new Set()).add(value ? `/${value}` : ''))
    }
    for (const [, path] of text.matchAll(settingsOfApi)) this.#apis.add(path!)
    // A gateway of the same project says there what it takes away.
    for (const part of takenAway(text)) this.takenAway.add(part)
  }

  /** What all files of settings say of a path with this name, if they agree; it may be left empty in some. */
  setting(name: string): string | undefined {
    const all = this.#settings.get(nameOf(name)) ?? this.#coded.get(nameOf(name)) ?? new Set()
    const [value, ...others] = [...all].filter(Boolean)
    return name.length > 6 && others.length === 0 ? (value ?? [...all][0]) : undefined
  }

  /** Where all files of settings that say a whole address of the API let it begin. */
  get ofApi(): string | undefined {
    const [path, ...others] = this.#apis
    return others.length === 0 ? path : undefined
  }

  /** With who calls a program of this language, whose own files are `parts`. */
  *calls(language: LanguageId, parts: ReadonlySet<string>): Generator<Call> {
    const byOf = (path: string): Call['by'] | 'mock' => {
      const isTest = isTestFile(path)
      const isScript = languageOf(path)?.id === 'javascript'
      // Tests of a page play its server themselves.
      if (isTest) return isScript && language !== 'javascript' && !triesServer.test(path) ? 'mock' : 'other'
      if (parts.has(path) || (!isScript && languageOf(path)?.id === language)) return 'program'
      return ofPage.test(path) ? 'page' : 'other'
    }
    for (const { address, files } of this.#found.values()) {
      const all = new Set(files.map(byOf))
      const by = (['other', 'page', 'program'] as const).find((one) => all.has(one))
      if (by) yield { ...this.#whole(address, files), by }
    }
  }

  /** With what stands before it, if that has a name which means one thing. */
  #whole(address: Address, files: readonly string[]): Address {
    const all = address.base ? (this.#named.get(nameOf(address.base)) ?? []) : []
    const own = all.filter(({ file }) => files.includes(file))
    const starts = (own.length > 0 ? own : all).map(({ address: { parts, after } }) => ({
      // `http://localhost/api/`
      parts: parts.at(-1) === undefined ? parts.slice(0, -1) : parts,
      after,
    }))
    const [start] = starts
    const isOne = starts.every(({ parts }) => parts.join('/') === start!.parts.join('/'))
    return start && isOne ? { parts: [...start.parts, ...address.parts], after: start.after } : address
  }
}
