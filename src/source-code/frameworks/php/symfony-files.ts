import { isRecord, recordOf } from '../../../base/record'
import { folderOf, joined, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { pluralOf } from '../plural'
import { importedEntries } from './symfony-imports'
import { foldersOfLoader } from './symfony-loaders'
import { settingsIn } from './symfony-parameters'
import { routesInXml } from './symfony-xml'

// Files of settings list routes, name each other, and say what stands before the controllers of whole folders.

const isRoutes = /(?:^|\/)config\/(?:[\w-]+\/)*[\w-]*rout(?:es|ing)[\w-]*(?:\/[\w.-]+)*\.(?:ya?ml|xml)$/
/** These hold only in development. */
const isAside = /(?:^|\/)(?:dev|test|tests|fixtures)\/|_(?:dev|test)\.(?:ya?ml|xml)$/i

export interface ListedRoute {
  file: string
  line: number
  /** What the program calls it. */
  name: string
  path: string
  controller: string
  methods: string[]
  rules: Record<string, string>
  /** Where it leads elsewhere, that is for good. */
  isMoved: boolean
}

export interface RouteFiles {
  routes: ListedRoute[]
  /** Where controllers stand that say their routes themselves, or what else says them by its type. */
  folders: { type: string; folder: string; prefix: string }[]
}

export const routeFiles = once((tracing: Tracing): RouteFiles => readFiles(tracing))

function readFiles(tracing: Tracing): RouteFiles {
  const { settings } = tracing.program
  const imported = importedEntries(tracing)
  const listed = [...settings.keys()].filter((path) => isRoutes.test(path) && !isAside.test(path))
  const entriesIn = (path: string) => (path.endsWith('.xml') ? routesInXml : settingsIn)(settings.get(path)!)
  const texts = new Map([...listed.map((path) => [path, entriesIn(path)] as const), ...imported])
  const reading: Files = { tracing, texts, files: [...listed, ...imported.keys()], routes: [], folders: [] }
  const inner = new Set(
    reading.files.flatMap((path) => importsOf(reading, path).filter((one) => one !== path)),
  )
  for (const path of reading.files) if (!inner.has(path)) addFile(reading, path, '', [])
  return reading
}

/** All such files, and what was found in them by now. */
interface Files extends RouteFiles {
  tracing: Tracing
  files: readonly string[]
  /** What each of them says, by the names of its entries. */
  texts: ReadonlyMap<string, Record<string, unknown>>
}

/** Where a name such as `@ShopBundle/Resources/config/routing.yml` leads. */
function placeOf({ tracing: { program }, files }: Files, name: string, from: string): string {
  // All controllers of the program, wherever they stand.
  if (name === 'routing.controllers') return ''
  const [, bundle, rest = ''] = /^@(\w+)\/(.*)$/.exec(name) ?? []
  if (!bundle) return joined(folderOf(from), name) ?? name.replace(/^(?:\.\.?\/)+/, '')
  const home = program.paths.find((one) => one.endsWith(`/${bundle}.php`))
  if (home) return within(folderOf(home), rest)
  const other = files.find((one) => one.endsWith(`/${rest}`) && isOf(bundle, one.slice(0, -rest.length - 1)))
  // Nothing of a package that isn't here stands in the program's own folders.
  return other ?? name
}

/** The files that an entry names. Other loaders know by themselves what stands there: `type: api_platform`. */
function namedBy({ files }: Files, entry: unknown, to: string): string[] {
  const type = String(recordOf(entry).type ?? '')
  const isOfClasses = /^(?:attribute|annotation)s?$/.test(type) && !/\.(?:ya?ml|xml)$/.test(to)
  if (isLoader.test(type) || isOfClasses) return []
  const start = to.replace(/\/?\**$/, '').replace(/\*.*$/, '')
  return files.filter((one) => one === to || one.startsWith(`${start.replace(/\/$/, '')}/`))
}

const importsOf = (reading: Files, path: string): string[] =>
  Object.values(reading.texts.get(path) ?? {}).flatMap((entry) =>
    resourcesIn(entry).flatMap((one) => namedBy(reading, entry, placeOf(reading, one, path))),
  )

function addFile(reading: Files, path: string, before: string, around: readonly string[]): void {
  if (around.includes(path)) return
  const source = reading.tracing.program.settings.get(path) ?? ''
  for (const [name, entry] of Object.entries(reading.texts.get(path) ?? {})) {
    const { pattern, path: place = pattern, prefix, type } = recordOf(entry)
    // Each language may have an address of its own.
    const starts = textsIn(prefix ?? '').map((one) => joinedTo(before, one))
    const line = source.slice(0, source.search(lineOf(name))).split('\n').length
    const said = { file: path, line, name, ...toldBy(entry) }
    if (place !== undefined && !resourcesIn(entry).length)
      for (const one of textsIn(place)) reading.routes.push({ ...said, path: joinedTo(before, one) })
    if (/^sylius\.resource(?:_api)?$/.test(String(type)))
      for (const start of starts)
        for (const one of actionsOf(String(recordOf(entry).resource), String(type).endsWith('_api')))
          reading.routes.push({ ...said, methods: one.methods, path: joinedTo(start, one.path) })
    else addResources(reading, entry, path, starts, [...around, path])
  }
}

/** What an entry says of a route, whatever its address. */
function toldBy(entry: unknown): Pick<ListedRoute, 'controller' | 'isMoved' | 'methods' | 'rules'> {
  const { controller, defaults, requirements, methods } = recordOf(entry)
  // Before version 3, paths were called patterns, and methods stood among the requirements.
  const { _method, ...rules } = recordOf(requirements)
  return {
    controller: String(controller ?? recordOf(defaults)._controller ?? ''),
    isMoved: recordOf(defaults).permanent === true,
    methods: [methods ?? _method ?? '*'].flat().flatMap((one) => String(one).split(/[|,]\s*/)),
    rules: Object.fromEntries(Object.entries(rules).map(([key, one]) => [key, String(one)])),
  }
}

/** `resource: ../src/Controller/`: other files, or folders with controllers */
function addResources(
  reading: Files,
  entry: unknown,
  path: string,
  starts: readonly string[],
  around: readonly string[],
): void {
  const { type } = recordOf(entry)
  const folderAt = (place: string) => place.replace(/\/\**$/, '')
  const ofLoader = isLoader.test(String(type ?? '')) ? foldersOfLoader(reading.tracing, String(type)) : []
  for (const one of ofLoader) {
    const folder = folderAt(one.startsWith('@') ? placeOf(reading, one, path) : one)
    for (const prefix of starts) reading.folders.push({ type: 'attribute', folder, prefix })
  }
  for (const resource of resourcesIn(entry)) {
    const to = placeOf(reading, resource, path)
    const others = namedBy(reading, entry, to)
    for (const prefix of starts) {
      for (const one of others) addFile(reading, one, prefix, around)
      if (others.length === 0)
        reading.folders.push({ type: String(type ?? 'attribute'), folder: folderAt(to), prefix })
    }
  }
}

const isOf = (bundle: string, folder: string) => bundle.endsWith(folder.split('/').at(-1) ?? '')

/** What a resource of the shop's bundle has, unless it says otherwise: `alias: shop.tax_rate`, `except: ['show']`. */
function actionsOf(text: string, isApi: boolean): { path: string; methods: string[] }[] {
  const { alias, path, only, except, identifier = 'id' } = settingsIn(text)
  const name = String(alias ?? '')
    .split('.')
    .at(-1)!
    .replaceAll('_', '-')
  const start = String(path ?? pluralOf(name))
  const one = `${start}/{${identifier}}`
  const all: Record<string, [path: string, ...methods: string[]]> = {
    index: [start, 'GET'],
    create: isApi ? [start, 'POST'] : [`${start}/new`, 'GET', 'POST'],
    update: isApi ? [one, 'PUT', 'PATCH'] : [`${one}/edit`, 'GET', 'PUT', 'PATCH'],
    show: [one, 'GET'],
    ...(!isApi && { bulkDelete: [`${start}/bulk-delete`, 'DELETE'] }),
    delete: [one, 'DELETE'],
  }
  const isIn = (action: string) =>
    (Array.isArray(only) ? only.includes(action) : true) &&
    !(Array.isArray(except) && except.includes(action))
  return Object.entries(all).flatMap(([action, [place, ...methods]]) =>
    isIn(action) ? [{ path: place, methods }] : [],
  )
}

const isLoader = /^(?!(?:yaml|glob|directory|attribute|annotation)$)./

const lineOf = (name: string) => {
  const said = name.replace(/\W/g, '\\$&')
  return new RegExp(`^\\s*['"]?${said}['"]?\\s*:|\\sid="${said}"`, 'm')
}

const resourcesIn = (entry: unknown): string[] => {
  const { resource } = recordOf(entry)
  return [isRecord(resource) ? resource.path : resource].flat().filter((one) => typeof one === 'string')
}

/** One text, or one for each language. */
const textsIn = (value: unknown): string[] =>
  isRecord(value) ? [...new Set(Object.values(value).map(String))] : [String(value ?? '')]

const joinedTo = (before: string, path: string): string =>
  [before, path]
    .map((one) => one.replace(/^\/+|\/+$/g, ''))
    .filter(Boolean)
    .map((one) => `/${one}`)
    .join('') + (path.length > 1 && path.endsWith('/') ? '/' : '')
