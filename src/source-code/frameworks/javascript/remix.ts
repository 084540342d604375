/*
 * Makes routes from files below `app/routes`, with the address taken from the file name. A file
 * with a default export is left out; in the others `loader` answers GET and `action` answers the
 * changing methods. Reading a route follows its handler with one object that holds `params` and
 * `request`. Calls and members are those of `nextjs`, and the helpers of the packages share its
 * `Response` natives.
 */
import type { Tracing } from '../../program/natives'
import { type Module, object, outside, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { type Reading, Routers } from '../routes'
import { isOfApp, nextjs } from './nextjs'

const style = colons()
/**
 * The lazy group leaves out a closing `/route` or `/index`: `app/routes/users/route.ts` gives
 * `users`.
 */
const place = /(?:^|\/)app\/routes\/(.+?)(?:\/(?:route|index))?\.[jt]sx?$/

/** `api.v1.users_.$id` and `api/v1/users/$id` are `/api/v1/users/:id`; what begins with `_` is no part of it. */
const pathOf = (name: string): string =>
  `/${(name.match(/(?:\[[^\]]*\]|[^./])+/g) ?? [])
    .filter((part) => !part.startsWith('_'))
    .map((part) =>
      part
        .replace(/^\((.*)\)$/, '$1?')
        .replace(/_$/, '')
        .replace(/^\$(\w*)/, (_, variable: string) => `:${variable || 'path'}`)
        .replace(/\[([^\]]*)\]/g, '$1'),
    )
    .join('/')}`

function read(tracer: Tracing, module: Module): void {
  const name = place.exec(module.path)?.[1]
  // A file that shows something is a page.
  if (name === undefined || tracer.names.exported(module, 'default', 'value')) return
  const router = Routers.of(tracer).make(style, true)
  const source = tracer.program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)
  // The methods come from the quoted words in the source: a file that compares with `'PUT'` gets
  // PUT alone, and one that names none gets POST. The set drops repeats, which would add the same
  // route twice.
  const changing = new Set(source.match(/(?<=["'`])(?:POST|PUT|PATCH|DELETE)(?=["'`])/g) ?? ['POST'])
  for (const [exported, methods] of [
    ['loader', ['GET']],
    ['action', changing],
  ] as const) {
    const handler = tracer.names.exported(module, exported, 'value')
    if (!handler || isOfApp(handler)) continue
    // A handler that isn't a function value has no line of its own here, so the route points to
    // the first.
    const line = handler.is === 'function' ? handler.code.line : 1
    for (const method of methods) {
      router.add({
        is: 'route',
        route: { method, path: pathOf(name), module, line, handlers: [handler], read: readHandler },
      })
    }
  }
}

const readHandler = (reading: Reading) => {
  const { contract } = reading
  const given: Value = object([
    ['params', { is: 'input', input: contract.path }],
    ['request', outside('next.Request')],
  ])
  followHandlers(reading, () => [given], answerWith(contract))
}

const packages = ['@remix-run/node', '@remix-run/server-runtime', '@remix-run/cloudflare', 'react-router']
/**
 * Joins the names with spaces, the form in which `each` takes them.
 */
const fromPackages = (name: string) => packages.map((one) => `${one}.${name}`).join(' ')

export const remix: Framework = {
  style,
  // A page that only shows something, and a list of pages, say nothing of the server.
  uses: /['"](?:@remix-run\/(?!react|router)[\w-]+|@react-router\/(?:dev(?!\/routes)|node|serve)\b|\.\/\+types\/[\s\S]*\bexport\b[^\n]*\b(?:loader|action)\b)/,
  isMarked: true,
  // Many of these files import nothing.
  readAll: (tracer) => {
    const files = tracer.program.paths.filter((one) => place.test(one))
    for (const module of files.flatMap((one) => tracer.program.module(one) ?? [])) read(tracer, module)
  },
  calls: {
    ...nextjs.calls,
    ...each(`${fromPackages('json')} ${fromPackages('data')}`, nextjs.calls!['Response.json']!),
    ...each(fromPackages('redirect'), nextjs.calls!['Response.redirect']!),
  },
  members: nextjs.members ?? {},
}
