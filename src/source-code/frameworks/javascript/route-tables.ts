/*
 * Finds objects with keys such as `get /users` and adds routes for the entries that aren't known
 * as routes yet. Unless a package file names `sails`, the prefix is worked out from routes that
 * exist already, so `readTables` has to run after those were added. With `sails` the prefix is
 * empty. An entry that names an action gets its handler from a file of the program, with hooks and
 * policies in front of it.
 */
import { folderOf, foldersAbove, within } from '../../program/links/paths'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Module, membersOf, oneOf, plainTextOf, unknown, type Value } from '../../program/values'
import { handlersIn } from '../handler-code'
import type { PathStyle } from '../path-styles'
import { type Reading, Routers } from '../routes'

// `{ 'get /users': list }`: a loop somewhere makes routes of such tables, and plug-ins bring more of them than it shows.

/** Stands in the text of a file with such a table. */
export const hasTable = /['"](?:get|post|put|patch|delete) \/[^'"\n]*['"]\s*:/i
/**
 * Reads one key into method and path. It takes more methods than `hasTable`, but no spaces within
 * the address.
 */
const key = /^(get|post|put|patch|delete|all|head|options)\s+(\/\S*)$/i

interface Entry {
  method: string
  path: string
  value: Value
  /**
   * The file of the table, from whose folder the other files are looked up.
   */
  module: Module
}

/** The tables that a file gives, or what it gives makes. */
function entriesOf(tracer: Tracing, module: Module): Entry[] {
  const found = (value: Value | undefined, depth = 0): Entry[] => {
    const one = oneOf(value)
    // Depths 0 to 2 are searched, and calling a function uses up one of them just as going into a
    // member does.
    if (depth > 2) return []
    if (one.is === 'function')
      return found(
        tracer.limited(2000, () => tracer.call(one, [], module)),
        depth + 1,
      )
    const members = [...membersOf(one)]
    const entries = members.flatMap(([name, inner]) => {
      const [, method = '', path] = key.exec(name) ?? []
      return path ? [{ method: method.toUpperCase(), path, value: inner, module }] : []
    })
    // Members are searched further only where no key on this level is a route.
    return entries.length > 0 ? entries : members.flatMap(([, inner]) => found(inner, depth + 1))
  }
  const all = tracer.names.exported(module, '*', 'value') ?? tracer.names.exported(module, 'default', 'value')
  return found(all)
}

/**
 * An action is named by a plain text or by an `action` member: `'users/show'` or `{ action:
 * 'users/show' }`.
 */
const nameOf = ({ value }: Entry) => plainTextOf(value) ?? plainTextOf(membersOf(value).get('action'))

/** What a file of the program gives, from the folder above the one of its tables. */
function givenBy(tracer: Tracing, { module }: Entry, file: string): Value | undefined {
  // Goes two folders up: for a table in `app/config/routes.js`, the file `config/policies.js` is
  // `app/config/policies.js`.
  const other = tracer.program.module(within(folderOf(folderOf(module.path)), file))
  return other && tracer.names.exported(other, '*', 'value')
}

/** `'users/show'` means a file, which says what it takes and what it does. */
function actionAt(tracer: Tracing, entry: Entry): ReadonlyMap<string, Value> | undefined {
  const name = nameOf(entry)
  const given = name === undefined ? undefined : givenBy(tracer, entry, `api/controllers/${name}.js`)
  return given && membersOf(given)
}

/** `{ '*': 'is-signed-in', 'users/create': ['is-signed-in', 'is-admin'] }`: middleware of its own before an action. */
function policiesFor(tracer: Tracing, entry: Entry): Value[] {
  const name = nameOf(entry) ?? ''
  const all = membersOf(membersOf(givenBy(tracer, entry, 'config/policies.js')).get('policies'))
  const said = all.get(name) ?? all.get(name.replace(/[^/]+$/, '*')) ?? all.get('*')
  return (said?.is === 'list' ? said.items : said ? [said] : []).flatMap((one) => {
    const file = plainTextOf(one)
    // A function stays as it is, and values that are neither text nor function are dropped. A
    // named policy whose file gives nothing becomes `unknown`, so it still holds its place before
    // the action.
    return file === undefined
      ? one.is === 'function'
        ? [one]
        : []
      : (givenBy(tracer, entry, `api/policies/${file}.js`) ?? unknown)
  })
}

/** `routes: { before: { 'get /api/*': { fn: readToken } } }`, as files below `api/hooks` give it back */
const hooks = once((tracer: Tracing): [string, Value][] =>
  tracer.program.paths.flatMap((path) => {
    const module = isHook.test(path) ? tracer.program.module(path) : undefined
    const given = module && tracer.names.exported(module, '*', 'value')
    const make = oneOf(given)
    // A hook file may export a function that makes the hook; it is called with one unknown
    // argument, within a limit.
    const hook =
      make.is === 'function' ? tracer.limited(2000, () => tracer.call(make, [unknown], module!)) : given
    return [...membersOf(membersOf(membersOf(hook).get('routes')).get('before'))]
  }),
)
const isHook = /(?:^|\/)api\/hooks\/[\w-]+(?:\/index)?\.js$/

function hooksFor(tracer: Tracing, { method, path }: Entry): Value[] {
  return hooks(tracer).flatMap(([place, said]) => {
    const [, verb, start = ''] = /^(?:(\w+) )?(.*?)\*?$/.exec(place)!
    const isMeant = place.endsWith('*') ? path.startsWith(start) : path === start
    if (!isMeant || (verb && verb.toUpperCase() !== method && !/^all$/i.test(verb))) return []
    return handlersIn([membersOf(said).get('fn') ?? said])
  })
}

function read(reading: Reading, entry: Entry, follow: (reading: Reading) => void): void {
  const { tracer, contract } = reading
  const action = actionAt(tracer, entry)
  for (const [name, said] of membersOf(action?.get('inputs'))) {
    // An input that is a variable in the address, such as `id` in `/users/:id`, isn't noted again
    // as query or body.
    if (entry.path.includes(`:${name}`)) continue
    const about = membersOf(said)
    const part = (contract.method === 'GET' ? contract.query : contract.bodyAs('application/json')).get(name)
    const type = plainTextOf(about.get('type'))
    part.becomes({ type: kinds[type ?? ''] ?? 'string' })
    const required = oneOf(about.get('required'))
    // Nothing but a literal `true` makes an input required; a missing or computed value leaves it
    // optional.
    part.required = required.is === 'constant' && required.value === true
  }
  follow(reading)
}
const kinds: Record<string, string> = { number: 'number', boolean: 'boolean', ref: 'object', json: 'object' }

/** @param follow reads what a handler does */
export function readTables(
  tracer: Tracing,
  modules: readonly Module[],
  style: PathStyle,
  follow: (reading: Reading) => void,
): void {
  // Taken off its object, `excerpt` would lose its `this`, which is why it is called below with
  // `excerpt.call`.
  const { settings, excerpt } = tracer.program
  const tables = modules
    .filter(({ path }) => hasTable.test(excerpt.call(tracer.program, path, 1, Number.POSITIVE_INFINITY)))
    .flatMap((module) => entriesOf(tracer, module))
  if (tables.length === 0) return
  const routers = Routers.of(tracer)
  const known = new Map(routers.routes().map((one) => [`${one.route.method} ${one.path}`, one]))
  // Routes that were already made of some entries tell the prefix of the others.
  const made = tables.flatMap(({ method, path }) => {
    // If `GET /api/users` is known and the entry says `/users`, cutting the entry's path off the
    // end leaves the prefix `/api`.
    const found = [...known].find(([name]) => name.startsWith(`${method} `) && name.endsWith(path))?.[1]
    return found ? [{ start: found.path.slice(0, -path.length), module: found.route.module }] : []
  })
  const isSails = [...settings].some(
    ([path, text]) => path.endsWith('package.json') && /"sails"\s*:/.test(text),
  )
  const start = isSails ? '' : made[0]?.start
  // Any object may have such keys, so outside of `sails` at least three entries must match known
  // routes before the rest are believed.
  if (start === undefined || (!isSails && made.length < 3)) return
  // Those of another program are none of its own: pages may have such tables for trying them out.
  const home = isSails ? '' : packageAround(tracer, made[0]!.module)
  const router = routers.make(style, true)
  router.prefix = start
  for (const entry of tables) {
    const { method, path, value, module } = entry
    // Leaves out what is known already under the prefix, and tables outside the package of the
    // first match.
    if (known.has(`${method} ${start}${path}`) || !module.path.startsWith(home)) continue
    const said = membersOf(value)
    const action = actionAt(tracer, entry)
    const handler =
      action?.get('fn') ?? said.get('controller') ?? said.get('handler') ?? said.get('fn') ?? value
    const route = { method: method === 'ALL' ? '*' : method, path, module, line: lineOf(tracer, entry) }
    // Hooks come before policies, and both before the action itself.
    const before = action ? [...hooksFor(tracer, entry), ...policiesFor(tracer, entry)] : []
    const handlers = handlersIn([...before, handler])
    // Without an action file, an entry needs at least one function among its handlers; a table of
    // mere texts gives no routes.
    if (!action && handlers.every((one) => oneOf(one).is !== 'function')) continue
    router.add({
      is: 'route',
      route: { ...route, handlers, read: (reading) => read(reading, entry, follow) },
    })
  }
}

function packageAround({ program }: Tracing, { path }: Module): string {
  for (const folder of foldersAbove(path)) {
    if (folder && program.settings.has(`${folder}/package.json`)) return `${folder}/`
  }
  // An empty text is the start of every path, so without a package folder no table is left out for
  // its place.
  return ''
}

function lineOf({ program }: Tracing, { module, path }: Entry): number {
  const text = program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)
  // Counts the lines up to the first place where the path stands. If it isn't found, -1 is raised
  // to 0 and the line is 1.
  return text.slice(0, Math.max(0, text.indexOf(path))).split('\n').length
}
