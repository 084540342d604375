/*
 * Adds the routes that Invenio takes from the entry points of packages. Blueprints and extensions
 * go into two applications, one under `/api` and one without a prefix, and the record endpoints of
 * configuration modules go into the first. Unless some group starts with `invenio_base.`, nothing
 * is made.
 */
import { entryPoints, offeredBy } from '../../libraries/python-entry-points'
import type { Tracing } from '../../program/natives'
import { type Module, membersOf, plainTextOf, unknown } from '../../program/values'
import type { PathStyle } from '../path-styles'
import { type Router, Routers, routerIn, routerValue } from '../routes'

// Invenio makes two applications of what packages offer by their entry points: one for people, and one for programs.

const things: [route: string, methods: string[]][] = [
  ['list_route', ['GET', 'POST']],
  ['item_route', ['GET', 'PUT', 'PATCH', 'DELETE']],
]

export function readInvenio(tracer: Tracing, [module]: readonly Module[], style: PathStyle): void {
  const points = entryPoints(tracer)
  if (!module || !points.some(({ group }) => group.startsWith('invenio_base.'))) return
  const offered = (group: string) =>
    points.filter((one) => one.group === group).map((one) => offeredBy(tracer, one, module))
  const fill = (app: Router, start: string) => {
    // With `api_` as the start this is `invenio_base.api_blueprints`, and with an empty one
    // `invenio_base.blueprints`.
    for (const one of offered(`invenio_base.${start}blueprints`)) {
      const router = routerIn(one)
      if (router) app.add({ is: 'router', path: '', router })
    }
    // `Loans(app)`: an extension adds what it has when it is made.
    for (const one of offered(`invenio_base.${start}apps`))
      if (one.is === 'type') tracer.call(one, [routerValue('flask.Flask', app)], module)
  }
  const programs = Routers.of(tracer).make(style, true)
  programs.prefix = '/api'
  fill(programs, 'api_')
  for (const config of offered('invenio_config.module')) {
    if (config.is === 'module') for (const one of config.modules) addRecords(tracer, programs, one)
  }
  fill(Routers.of(tracer).make(style, true), '')
}

/** `RECORDS_REST_ENDPOINTS = {'book': {'list_route': '/books/', 'item_route': '/books/<pid(book):pid_value>'}}` */
function addRecords(tracer: Tracing, router: Router, module: Module): void {
  tracer.run(module)
  const said = tracer.names.exported(module, 'RECORDS_REST_ENDPOINTS', 'value')
  for (const one of membersOf(said).values()) {
    for (const [key, methods] of things) {
      // The converter goes and the name stays: `/books/<pid(book):pid_value>` becomes
      // `/books/<pid_value>`.
      const path = plainTextOf(membersOf(one).get(key))?.replace(/<\w+\(.*?\):(\w+)>/g, '<$1>')
      // A key without a readable path adds no routes. An endpoint with both paths gets 2 + 4 = 6.
      for (const method of path ? methods : []) {
        router.add({
          is: 'route',
          route: {
            method,
            path: path!,
            module,
            line: 1,
            handlers: [unknown],
            // With an unknown handler there is no code to read for a sign-in, so the contract gets
            // a gap instead.
            read: ({ contract }) => contract.gaps.add('auth-unknown'),
          },
        })
      }
    }
  }
}
