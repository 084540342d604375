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
  const { program } = tracing
  const imported = importedEntries(tracing)
  const listed = [...program.settings.keys()].filter((path) => isRoutes.test(path) && !isAside.test(path))
  const files = [...listed, ...imported.keys()]
  const entriesIn = (path: string) =>
    (path.endsWith('.xml') ? routesInXml : settingsIn)(program.settings.get(path)!)
  const texts = new Map([...listed.map((path) => [path, entriesIn(path)] as const), ...imported])
  const found: RouteFiles = { routes: [], folders: [] }

  /** Where a name such as `@ShopBundle/Resources/config/routing.yml` leads. */
  function placeOf(name: string, from: string): string {
    // All controllers of the program, wherever they stand.
    if (name === 'routing.controllers') return ''
    const [, bundle, rest = ''] = /^@(\w+)\/(.*)$/.exec(name) ?? []
    if (!bundle) return joined(folderOf(from), name) ?? name.replace(/^(?:\.\.?\/)+/, '')
    const home = program.paths.find((one) => one.endsWith(`/${bundle}.php`))
    if (home) return within(folderOf(home), rest)
    const other = files.find(
      (one) => one.endsWith(`/${rest}`) && isOf(bundle, one.slice(0, -rest.length - 1)),
    )
    // Nothing of a package that isn't here stands in the program's own folders.
    return other ?? name
  }

  const below = (place: string): string[] => {
    const start = place.replace(/\/?\**$/, '').replace(/\*.*$/, '')
    return files.filter(
      (one) => one === place || (place !== one && one.startsWith(`${start.replace(/\/$/, '')}/`)),
    )
  }

  // Other loaders know by themselves what stands there: `type: api_platform`.
  const namedBy = (entry: unknown, to: string): string[] => {
    const type = String(recordOf(entry).type ?? '')
    const isOfClasses = /^(?:attribute|annotation)s?$/.test(type) && !/\.(?:ya?ml|xml)$/.test(to)
    return isLoader.test(type) || isOfClasses ? [] : below(to)
  }

  const imports = (path: string): string[] =>
    Object.values(texts.get(path) ?? {}).flatMap((entry) =>
      resourcesIn(entry).flatMap((one) => namedBy(entry, placeOf(one, path))),
    )
  const inner = new Set(files.flatMap((path) => imports(path).filter((one) => one !== path)))

  function add(path: string, before: string, within_: readonly string[]): void {
    if (within_.includes(path)) return
    const source = program.settings.get(path) ?? ''
    for (const [name, entry] of Object.entries(texts.get(path) ?? {})) {
      const {
        pattern,
        path: place = pattern,
        prefix,
        controller,
        defaults,
        requirements,
        type,
      } = recordOf(entry)
      // Before version 3, paths were called patterns, and methods stood among the requirements.
      const { _method, ...demands } = recordOf(requirements)
      const methods = recordOf(entry).methods ?? _method
      // Each language may have an address of its own.
      const starts = textsIn(prefix ?? '').map((one) => joinedTo(before, one))
      const line = source.slice(0, source.search(lineOf(name))).split('\n').length
      const said = {
        file: path,
        line,
        name,
        controller: String(controller ?? recordOf(defaults)._controller ?? ''),
        isMoved: recordOf(defaults).permanent === true,
      }
      const all = [methods ?? '*'].flat().flatMap((one) => String(one).split(/[|,]\s*/))
      const rules = Object.fromEntries(Object.entries(demands).map(([key, one]) => [key, String(one)]))
      if (place !== undefined && !resourcesIn(entry).length) {
        for (const one of textsIn(place))
          found.routes.push({ ...said, path: joinedTo(before, one), methods: all, rules })
      }
      if (/^sylius\.resource(?:_api)?$/.test(String(type))) {
        for (const start of starts)
          for (const one of actionsOf(String(recordOf(entry).resource), String(type).endsWith('_api')))
            found.routes.push({ ...said, rules, methods: one.methods, path: joinedTo(start, one.path) })
        continue
      }
      const ofLoader = isLoader.test(String(type ?? '')) ? foldersOfLoader(tracing, String(type)) : []
      for (const one of ofLoader) {
        const folder = (one.startsWith('@') ? placeOf(one, path) : one).replace(/\/\**$/, '')
        for (const prefix of starts) found.folders.push({ type: 'attribute', folder, prefix })
      }
      for (const resource of resourcesIn(entry)) {
        const to = placeOf(resource, path)
        for (const start of starts) {
          const others = namedBy(entry, to)
          for (const one of others) add(one, start, [...within_, path])
          if (others.length === 0)
            found.folders.push({
              type: String(type ?? 'attribute'),
              folder: to.replace(/\/\**$/, ''),
              prefix: start,
            })
        }
      }
    }
  }
  for (const path of files) if (!inner.has(path)) add(path, '', [])
  return found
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
