/*
 * Turns the YAML description of an API into routes. For each operation that has an `operationId`,
 * it looks up the Python function of that name and adds a route to a new router, which hangs
 * behind the application under the base path. The inputs of a handler aren't taken from the
 * parameters in the description: when a route is read, each argument is sought by its name in the
 * body, the path or the query.
 */
import { load } from 'js-yaml'
import { listOf, recordOf } from '../../../base/record'
import { folderOf, joined } from '../../program/links/paths'
import type { Native, Tracing } from '../../program/natives'
import { hasHole, type Module, pathIn, plainTextOf, unknown, type Value } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { type Reading, Routers } from '../routes'

// The description of an API names the function that answers each of its operations.

const methods = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

/** It stands beside the program, or in a folder for such files. */
function described({ program }: Tracing, name: string, { path }: Module): Record<string, unknown> {
  // The folders are tried in this order, and the first text that can be parsed wins. An empty or
  // broken one lets the search go on.
  for (const folder of ['', 'openapi/', 'swagger/']) {
    const place = joined(folderOf(path), `${folder}${name}`)
    const text = place ? program.excerpt(place, 1, Number.POSITIVE_INFINITY) : ''
    try {
      if (text) return recordOf(load(text))
    } catch {
      // A program with a broken description doesn't start.
    }
  }
  return {}
}

/** `shop.orders.every`, a function of a module, or of a class there */
function answering(tracer: Tracing, said: string, from: Module): Value {
  const parts = said.split(/[.:]/)
  // The longest module name is tried first. For 'shop.orders.Orders.every', 'shop.orders.Orders'
  // is no module, but 'shop.orders' is: it exports `Orders`, and `every` is then looked up as its
  // member. A name of a single part never gets into the loop and stays unknown.
  for (let at = parts.length - 1; at > 0; at--) {
    const home = tracer.names.moduleAt(parts.slice(0, at).join('.'), from)
    const [first = '', ...rest] = parts.slice(at)
    const found = home && tracer.names.exported(home, first, 'value')
    if (found) return rest.reduce((value, name) => tracer.member(value, name, home), found)
  }
  return unknown
}

/** `app.add_api('api.yml', base_path='/v1')` */
export const describedBy =
  (
    style: PathStyle,
    read: (reading: Reading, owner: undefined, inputOf: (name: string) => Value) => void,
  ): Native =>
  ({ tracer, self, args, named, module, line }) => {
    const name = plainTextOf(args[0] ?? named.get('specification'))
    const about = name === undefined ? {} : described(tracer, name, module)
    const [server] = listOf(about.servers)
    // The first server goes before `basePath`. Scheme and host are cut off, since only the path
    // matters for the routes.
    const usual = String(recordOf(server).url ?? about.basePath ?? '').replace(/^\w+:\/\/[^/]*/, '')
    const before = named.get('base_path') ?? args[1]
    const router = Routers.of(tracer).make(style)
    const said = before ? pathIn(before) : usual
    // If a setting decides the path, the description may have an example.
    const path = hasHole(said) ? usual || said : said
    // The router is put in place while still empty; the loop below fills the same object. Without
    // a description it stays empty.
    Routers.of(tracer).behind(self, style).add({ is: 'router', path, router })
    for (const [place, all] of Object.entries(recordOf(about.paths))) {
      for (const method of methods) {
        // The default applies only where the operation says nothing. An empty `security` list of
        // its own replaces the general one, so no gap is noted for it.
        const { operationId, security = about.security } = recordOf(recordOf(all)[method])
        if (typeof operationId !== 'string') continue
        const follow = (reading: Reading) => {
          const { contract } = reading
          if (listOf(security).length > 0) contract.gaps.add('auth-unknown')
          // For '/orders/{id}', the argument `id` comes from the path and `limit` from the query;
          // `body` is the whole JSON body.
          read(reading, undefined, (own): Value => {
            if (own === 'body') return { is: 'input', input: contract.bodyAs('application/json') }
            return {
              is: 'input',
              input: (place.includes(`{${own}}`) ? contract.path : contract.query).get(own),
            }
          })
        }
        const handlers = [answering(tracer, operationId, module)]
        // Routes of this style write variables in angle brackets, so '/orders/{id}' becomes
        // '/orders/<id>'.
        router.add({
          is: 'route',
          route: {
            method: method.toUpperCase(),
            path: place.replace(/\{([^}]*)\}/g, '<$1>'),
            module,
            line,
            handlers,
            read: follow,
          },
        })
      }
    }
    return unknown
  }
