/*
 * Finds the server routes of a Nuxt program by their file names and follows their handlers with an
 * h3 event. `readAll` goes through all paths of the program at once, and gives each route the
 * middleware below the same root. The helpers of h3 take the event as their first argument, but
 * what they yield comes from the contract that the tracer holds at the time. Some return an input
 * of it, others write a status to it.
 */
import { nuxtFolder } from '../../program/links/nuxt'
import type { Call, Native, Tracing } from '../../program/natives'
import { type Input, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { personAsked } from '../../sign-in/anonymous-requests'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { type Reading, Routers } from '../routes'
import { statusOf } from '../status'
import { h3Request } from './anonymous/h3-request'
import { followScript } from './anonymous/who-may-call'
import { isOfApp } from './nextjs'
import { gatesIn } from './nextjs-middleware'

/**
 * `pathOf` has to write variables in this style, as `:id`.
 */
const style = colons()

/** `server/api/users/[id].get.ts` */
const place =
  /^(.*\/)?server\/(api\/|routes\/)(.*?)(?:\.(get|post|put|patch|delete|head|options))?\.[cm]?[jt]s$/

/**
 * `api/` is part of the address and `routes/` is not: `users/[id]` gives `/api/users/:id` in the
 * one and `/users/:id` in the other. A rest without a name, `[...]`, is called `path`.
 */
const pathOf = (folder: string, name: string): string =>
  `/${folder === 'api/' ? folder : ''}${name}`
    .replace(/\/index$/, '')
    .replace(/\[(?:\.\.\.)?(\w*)\]/g, (_, one: string) => `:${one || 'path'}`)

/**
 * A file counts only if its name fits `place`, it belongs to a Nuxt folder and it has a default
 * export.
 */
function readAll(tracer: Tracing): void {
  const { program, names } = tracer
  for (const file of program.paths) {
    // `server/api/users/[id].get.ts` gives the folder `api/`, the name `users/[id]` and the method
    // `get`. A name without a method leaves `*`, and a file elsewhere leaves `whole` undefined.
    const [whole, root = '', folder = '', name = '', method = '*'] = place.exec(file) ?? []
    const module =
      whole !== undefined && nuxtFolder(program, file) !== undefined ? program.module(file) : undefined
    const handler = module && names.exported(module, 'default', 'value')
    // An app of another framework that is mounted here brings its own routes, so it would be
    // counted twice.
    if (!handler || isOfApp(handler)) continue
    const router = Routers.of(tracer).make(style, true)
    // The root keeps programs in one repository apart: middleware in `apps/a/` does not stand
    // before routes in `apps/b/`.
    const before = program.paths.filter((one) => one.startsWith(`${root}server/middleware/`))
    const line = handler.is === 'function' ? handler.code.line : 1
    // One path is asked at a time, so that a gate can be joined with the default export of its own
    // file. `followed` looks for that function in the first argument.
    const gates = before.flatMap((path) => {
      const other = program.module(path)
      const does = other && names.exported(other, 'default', 'value')
      return gatesIn(tracer, [path]).map((gate) => (does ? { ...gate, args: [does] } : gate))
    })
    router.add(
      { is: 'guards', guards: gates },
      {
        is: 'route',
        route: {
          method: method.toUpperCase(),
          path: pathOf(folder, name),
          module,
          line,
          handlers: [handler],
          read: readHandler,
        },
      },
    )
  }
}

/**
 * What the handler returns is its answer, which is why `answerWith` gets the contract.
 */
const readHandler = (reading: Reading) =>
  followScript(reading, () => [outside('h3.Event')], h3Request, answerWith(reading.contract))

/** All of these are at hand without an import, too. */
const known = (names: string, native: Native): Record<string, Native> =>
  each(
    names
      .split(' ')
      .flatMap((name) => [name, `h3.${name}`, `#imports.${name}`, `@intlify/h3.${name}`])
      .join(' '),
    native,
  )

/**
 * For helpers that read a whole part of the request. `part` picks it from the contract, and is
 * called anew for each use.
 */
const whole =
  (part: (contract: Call['tracer']['contract']) => Input): Native =>
  ({ tracer, args, module }) => {
    // With a second argument, the result is what that validator makes of the input, not the input
    // itself: `User.parse` can add its types this way.
    const input: Value = { is: 'input', input: part(tracer.contract) }
    // `readValidatedBody(event, User.parse)`
    return args[1] ? tracer.call(args[1], [input], module) : input
  }

/**
 * For helpers that read one value by its name, as in `getCookie(event, 'session')`. The name is
 * the second argument, after the event.
 */
const named =
  (part: (contract: Call['tracer']['contract']) => Input): Native =>
  ({ tracer, args }) => {
    // A name that is only known at run time gives unknown, and nothing is added to the contract.
    const name = plainTextOf(args[1])
    return name ? { is: 'input', input: part(tracer.contract).get(name) } : unknown
  }

export const nuxt: Framework = {
  style,
  // `<Heading as="h3">` in a page is none.
  uses: /\bdefine\w*EventHandler\s*[(<]|\b(?:from|import|require)\b[\s(]*['"]h3['"]/,
  isMarked: true,
  readAll,
  calls: {
    ...known(
      'getQuery getValidatedQuery',
      whole(({ query }) => query),
    ),
    ...known(
      'readBody readValidatedBody',
      whole((contract) => contract.bodyAs('application/json')),
    ),
    ...known(
      'readMultipartFormData readFormData',
      whole((contract) => contract.bodyAs('multipart/form-data')),
    ),
    ...known(
      'getRouterParams getValidatedRouterParams',
      whole(({ path }) => path),
    ),
    ...known(
      'getHeaders getRequestHeaders',
      whole(({ header }) => header),
    ),
    ...known(
      'getRouterParam',
      named(({ path }) => path),
    ),
    ...known(
      'getHeader getRequestHeader',
      named(({ header }) => header),
    ),
    ...known(
      'getCookie',
      named(({ cookie }) => cookie),
    ),
    // They get the whole event, and leave its body alone.
    ...known(
      'getRequestURL getRequestIP getRequestHost getRequestProtocol setResponseHeader setResponseHeaders appendResponseHeader setHeader setHeaders appendHeader removeResponseHeader setCookie deleteCookie useStorage handleCors useTranslation setUserSession clearUserSession replaceUserSession',
      () => unknown,
    ),
    ...known('useSession getSession getUserSession requireUserSession', () => outside('h3.Session')),
    ...known('getMethod', ({ tracer }) => tracer.contract.methodAsked),
    ...known('setResponseStatus', ({ tracer, args }) => {
      // The event comes first, so the status is the second argument. This goes to `answers` and is
      // no reply by itself, unlike the redirect below.
      tracer.contract.answers(statusOf(args[1]))
      return unknown
    }),
    ...known('sendRedirect', ({ tracer, args }) => {
      // The status is the third argument, after the event and the address. `sendRedirect(event,
      // '/login')` has none and is noted as 302, the default of h3.
      tracer.contract.reply({ status: statusOf(args[2]) ?? '302' })
      return unknown
    }),
    // It is thrown, and says its status itself.
    ...known('createError', ({ args }) => args[0]),
  },
  members: {
    'h3.Event.method': (_, { contract }) => contract.methodAsked,
    'h3.Event.context': () => outside('h3.Context'),
    'h3.Context.params': (_, { contract }) => ({ is: 'input', input: contract.path }),
    ...each('h3.Context.user h3.Context.session h3.Context.auth', (_: Value, tracer: Tracing) =>
      personAsked(tracer),
    ),
  },
}
