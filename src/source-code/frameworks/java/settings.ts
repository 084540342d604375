import { load } from 'js-yaml'
import { isRecord, recordOf } from '../../../base/record'
import { groupBy } from '../../../openapi/import/group-by'
import { builtOf } from '../../program/links/parts'
import { folderOf, foldersAbove, within } from '../../program/links/paths'
import type { Program } from '../../program/program'
import { hole } from '../../program/values'
import { buildModules, goTogether, moduleAround, standsAlone } from './modules'

/** `<properties><web.path>/shop</web.path></properties>` is filled into settings by the build. */
function builtIn({ settings }: Program, name: string, near: string): string | undefined {
  const [start, end] = [`<${name}>`, `</${name}>`]
  for (const folder of foldersAbove(near)) {
    const pom = settings.get(within(folder, 'pom.xml')) ?? ''
    const at = pom.indexOf(start, pom.indexOf('<properties>'))
    if (at >= 0) return pom.slice(at + start.length, pom.indexOf(end, at)).trim()
  }
  return undefined
}

/** What one file says, by plain names. */
interface Source {
  /** The folder of the program that it belongs to. */
  home: string
  /** `application-dev.yml` holds for one way of running it. */
  profile?: string
  isMain: boolean
  /** What the file is called. */
  name: string
  values: ReadonlyMap<string, string>
}

const isSettings = /(?:^|\/)[\w.-]+\.(?:properties|ya?ml)$/
const isMain = /^(?:application|bootstrap)\.\w+$/
const profileOf = (name: string) => /^application-([\w-]+)\.\w+$/.exec(name)?.[1]
const isOfTests = /(?:^|\/)src\/(?:test|it|integration\w*)\/|-[\w-]*test[\w-]*\.\w+$/i

/** `context-path`, `contextPath` and `context_path` are one name. */
const plain = (name: string) => name.replace(/[-_]/g, '').toLowerCase()

const homeOf = (path: string) => path.replace(/(?:^|\/)(?:src\/main\/resources\/|config\/)*[^/]*$/, '')

function sourcesIn(program: Program): Source[] {
  return [...program.settings].flatMap(([path, given]): Source[] => {
    const name = path.slice(path.lastIndexOf('/') + 1)
    const profile = profileOf(name)
    const isOne = isMain.test(name) || profile || path.includes('src/main/resources/')
    if (!isSettings.test(path) || !isOne || isOfTests.test(path)) return []
    // What the build fills in, `@project.version@`, is no YAML before that.
    const text = given.replace(/@([\w.-]+)@/g, (_, name) => builtIn(program, name, path) ?? `\${${name}}`)
    const values = new Map(name.endsWith('.properties') ? properties(text) : yaml(text))
    // Quarkus has its profiles in the names.
    for (const [one, value] of values)
      if (one.startsWith('%prod.') && !values.has(one.slice(6))) values.set(one.slice(6), value)
    return [{ home: homeOf(path), name, isMain: isMain.test(name), values, ...(profile && { profile }) }]
  })
}

function properties(text: string): ReadonlyMap<string, string> {
  const values = new Map<string, string>()
  for (const line of text.split('\n')) {
    const [, name, value] = /^\s*([^#!\s=:]+)\s*[=:]\s*(.*?)\s*$/.exec(line) ?? []
    if (name && value !== undefined) values.set(plain(name), value)
  }
  return values
}

/** Several documents may stand in one file: those that hold for one way of running the program are asked last. */
function yaml(text: string): ReadonlyMap<string, string> {
  const documents = text.split(/^---.*$/m)
  const all = documents.map((one) => new Map(entriesOf(tryYaml(one), '')))
  const isForAll = (one: ReadonlyMap<string, string>) =>
    !one.has('spring.profiles') && !one.has('spring.config.activate.onprofile')
  const values = new Map(all.filter(isForAll).flatMap((one) => [...one]))
  for (const [name, value] of all.flatMap((one) => [...one])) if (!values.has(name)) values.set(name, value)
  return values
}

function tryYaml(text: string): unknown {
  try {
    return load(text, { json: true })
  } catch {
    return undefined // not valid YAML, perhaps half written
  }
}

/** Names may stand in each other, or be written in one with dots. */
function* entriesOf(settings: unknown, start: string): Generator<[string, string]> {
  for (const [key, value] of Object.entries(recordOf(settings))) {
    const name = start + plain(key)
    if (isRecord(value)) yield* entriesOf(value, `${name}.`)
    else if (Array.isArray(value) && value.some(isRecord))
      for (const [at, one] of value.entries()) yield* entriesOf(one, `${name}[${at}].`)
    else yield [name, String(value ?? '')]
  }
}

/** The default profile, what holds for all profiles, then the rest. */
function inOrder(sources: readonly Source[]): readonly Source[] {
  const active = sources.flatMap(({ values }) => values.get('spring.profiles.active')?.split(/[\s,]+/) ?? [])
  const rank = ({ profile, isMain }: Source) => (isMain ? 1 : !profile ? 3 : active.includes(profile) ? 0 : 2)
  return sources.toSorted((one, other) => rank(one) - rank(other))
}

/** A program says how it is called, or where it listens; a library may have settings, too. */
const isProgram = (sources: readonly Source[] = []) =>
  sources.some(
    ({ values }) =>
      values.has('spring.application.name') || [...values.keys()].some((name) => name.startsWith('server.')),
  )

/** A server for settings has a file for each program, by its name: `shared/shop-orders.yml`. */
function givenTo(own: readonly Source[], all: readonly Source[]): readonly Source[] {
  const called = own.flatMap(({ values }) => values.get('spring.application.name') ?? [])
  return all.filter((one) => !own.includes(one) && called.includes(one.name.replace(/\.\w+$/, '')))
}

/** What the settings of a project in Java say to each of its programs. */
class JavaSettings {
  readonly #homes: ReadonlyMap<string, readonly Source[]>
  readonly #near = new Map<string, readonly Source[]>()

  constructor(private readonly program: Program) {
    const all = sourcesIn(program)
    const homes = groupBy(all, ({ home }) => home)
    this.#homes = new Map(
      [...homes].map(([home, sources]) => [home, [...inOrder(sources), ...givenTo(sources, all)]]),
    )
  }

  named(name: string, near: string): string[] {
    const wanted = plain(name)
    const said = (sources: readonly Source[]) => sources.flatMap(({ values }) => values.get(wanted) ?? [])
    if (this.#around(near).length > 0) return said(this.#around(near))
    // No build file includes it: any program may, but only one address is its own. What starts itself has nothing of others.
    const others = [...this.#homes].filter(([home]) =>
      goTogether(this.program, within(home, 'pom.xml'), near),
    )
    const all = said(others.flatMap(([, sources]) => sources))
    const isSure = new Set(all).size === 1 && !standsAlone(this.program, near)
    return saysPlace.test(name) && !isSure ? [] : all
  }

  /** All whose names begin alike, by the rest of those. */
  below(start: string, near: string | undefined): ReadonlyMap<string, string> {
    const found = new Map<string, string>()
    const sources = near === undefined ? [...this.#homes.values()].flat() : this.#around(near)
    for (const { values } of inOrder(sources)) {
      for (const [name, value] of values) {
        const rest = name.startsWith(start) ? name.slice(start.length) : undefined
        if (rest && !found.has(rest)) found.set(rest, value)
      }
    }
    return found
  }

  /** Those that hold for a file, in the order in which they are asked. */
  #around(path: string): readonly Source[] {
    const folder = folderOf(path)
    const known = this.#near.get(folder)
    if (known) return known
    const own = [...foldersAbove(path)].flatMap((one) => this.#homes.get(one) ?? [])
    // What starts a part says where that stands.
    const found = [...this.#starting(path), ...own]
    this.#near.set(folder, found)
    return found
  }

  /** The settings of the programs that a file is built into, first of the one that is built of most. */
  #starting(path: string): readonly Source[] {
    const own = moduleAround(this.program, path)
    const modules = buildModules(this.program)
    const starters = [...modules.keys()]
      .filter((folder) => folder !== own && isProgram(this.#homes.get(folder)))
      .map((folder) => ({ folder, needs: builtOf(modules, folder) }))
      .filter(({ needs }) => needs.has(own))
    return starters
      .sort((one, other) => other.needs.size - one.needs.size)
      .flatMap(({ folder }) => this.#homes.get(folder)!)
  }
}

const saysPlace = /^(?:server|spring\.mvc|spring\.webflux|quarkus|micronaut|cxf)\./

const known = new WeakMap<Program, JavaSettings>()

/**
 * What the settings of a program in Java say under a name such as `server.servlet.context-path`.
 * @param near a file of that program: its neighbours have settings of their own
 */
export const settingNamed = (program: Program, name: string, near = ''): string | undefined =>
  settingsNamed(program, name, near)[0]

const settingsIn = (program: Program): JavaSettings => {
  const settings = known.get(program) ?? new JavaSettings(program)
  known.set(program, settings)
  return settings
}

/**
 * `quarkus.http.auth.permission.users.paths`: the settings of any file whose names begin with `start`.
 * @param near a file of one program, if its settings alone are meant
 */
export const settingsBelow = (program: Program, start: string, near?: string): ReadonlyMap<string, string> =>
  settingsIn(program).below(plain(start), near)

/** The same as each program says it that a file is a part of. */
export function settingsNamed(program: Program, name: string, near = ''): string[] {
  const built = name.startsWith('server.') ? builtIn(program, name, near) : undefined
  return [...settingsIn(program).named(name, near), ...(built === undefined ? [] : [built])]
}

/**
 * `${api.base:/api}/users`
 * @param within names that are being filled in: one that leads back to itself has its default
 */
export const withSettings = (
  program: Program,
  path: string,
  near = '',
  within: readonly string[] = [],
): string =>
  path.replace(/\$\{([^:}]+)(?::([^}]*))?\}/g, (_, name: string, usual: string | undefined) => {
    const said = settingNamed(program, name, near) ?? builtIn(program, name, near)
    if (said === undefined || within.includes(name)) return usual ?? hole(name)
    return withSettings(program, said, near, [...within, name])
  })
