/*
 * Makes routes from `+server` files below `src/routes`: the folders give the address, and exports
 * named after methods answer it. The router of a file first gets the gates found in the hooks
 * files of the same project, then its routes. Reading a route follows the handler with one event
 * object that stands for params, request, cookies and the rest. Calls and members build on those
 * of `nextjs`.
 */
import type { Native, Tracing } from '../../program/natives'
import { type Module, object, outside, type Value } from '../../program/values'
import { personAsked } from '../../sign-in/anonymous-requests'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { type Reading, Routers } from '../routes'
import { statusOf } from '../status'
import { isOfApp, nextjs } from './nextjs'
import { gatesIn } from './nextjs-middleware'

const style = colons()
/**
 * `apps/web/src/routes/api/users/+server.ts` gives `apps/web/`, below which the hooks files are
 * looked for, and `api/users/`, which becomes the address.
 */
const place = /^(.*\/)?src\/routes\/(.*\/)?\+server\.[jt]s$/

/** `(app)/users/[id=integer]/[[page]]` is `/users/:id/:page?`. */
const pathOf = (folders: string): string =>
  `/${folders
    .split('/')
    .filter((part) => part && !/^\(.*\)$/.test(part))
    .map((part) =>
      part.replace(/\[\[(\w+)(?:=\w+)?\]\]/g, ':$1?').replace(/\[(?:\.\.\.)?(\w+)(?:=\w+)?\]/g, ':$1'),
    )
    .join('/')}`

function read(tracer: Tracing, module: Module): void {
  // Both groups may be missing: `src/routes/+server.ts` leaves them empty, and its address is `/`.
  const [whole, root = '', folders = ''] = place.exec(module.path) ?? []
  if (whole === undefined) return
  const router = Routers.of(tracer).make(style, true)
  router.add({
    is: 'guards',
    guards: gatesIn(tracer, [`${root}src/hooks.server.ts`, `${root}src/hooks.server.js`]),
  })
  for (const name of ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS', 'fallback']) {
    const handler = tracer.names.exported(module, name, 'value')
    if (!handler || isOfApp(handler)) continue
    // The export `fallback` stands for the methods without a function of their own, hence the `*`.
    const method = name === 'fallback' ? '*' : name
    const line = handler.is === 'function' ? handler.code.line : 1
    router.add({
      is: 'route',
      route: { method, path: pathOf(folders), module, line, handlers: [handler], read: readHandler },
    })
  }
}

const readHandler = (reading: Reading) => {
  const { contract } = reading
  const event: Value = object([
    ['params', { is: 'input', input: contract.path }],
    ['request', outside('next.Request')],
    ['url', outside('next.url')],
    ['cookies', outside('next.cookies')],
    ['locals', outside('sveltekit.Locals')],
  ])
  followHandlers(reading, () => [event], answerWith(contract))
}

const refused: Native = ({ tracer, args }) => {
  // Serves `error` and `redirect` alike, with the first argument as the status; one that can't be
  // read counts as 500.
  tracer.contract.replies.push({ status: statusOf(args[0]) ?? '500' })
  return outside('sveltekit.Refusal')
}

export const sveltekit: Framework = {
  style,
  places: place,
  isMarked: true,
  read,
  calls: {
    ...nextjs.calls,
    '@sveltejs/kit.json': nextjs.calls!['Response.json']!,
    '@sveltejs/kit.text': nextjs.calls!.Response!,
    ...each('@sveltejs/kit.error @sveltejs/kit.redirect', refused),
  },
  members: {
    ...nextjs.members,
    ...each('sveltekit.Locals.user sveltekit.Locals.session', (_: Value, tracer: Tracing) =>
      personAsked(tracer),
    ),
  },
}
