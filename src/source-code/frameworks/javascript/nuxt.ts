import { foldersAbove, within } from '../../program/links/paths'
import type { Call, Native, Tracing } from '../../program/natives'
import { type Input, outside, plainTextOf, unknown, type Value } from '../../program/values'
import { personAsked } from '../../sign-in/anonymous-requests'
import { each } from '../../types/basics'
import { answerWith } from '../answered-value'
import { followHandlers } from '../follow-handlers'
import type { Framework } from '../framework'
import { colons } from '../path-styles'
import { type Reading, Routers } from '../routes'
import { statusOf } from '../status'
import { isOfApp } from './nextjs'
import { gatesIn } from './nextjs-middleware'

const style = colons()

/** `server/api/users/[id].get.ts` */
const place =
  /^(.*\/)?server\/(api\/|routes\/)(.*?)(?:\.(get|post|put|patch|delete|head|options))?\.[cm]?[jt]s$/

const settings = ['nuxt.config', 'nitro.config'].flatMap((name) => [
  `${name}.ts`,
  `${name}.js`,
  `${name}.mjs`,
])

const isOwn = ({ program }: Tracing, path: string): boolean =>
  [...foldersAbove(path)].some((folder) => settings.some((name) => program.has(within(folder, name))))

const pathOf = (folder: string, name: string): string =>
  `/${folder === 'api/' ? folder : ''}${name}`
    .replace(/\/index$/, '')
    .replace(/\[(?:\.\.\.)?(\w*)\]/g, (_, one: string) => `:${one || 'path'}`)

function readAll(tracer: Tracing): void {
  const { program, names } = tracer
  for (const file of program.paths) {
    const [whole, root = '', folder = '', name = '', method = '*'] = place.exec(file) ?? []
    const module = whole !== undefined && isOwn(tracer, file) ? program.module(file) : undefined
    const handler = module && names.exported(module, 'default', 'value')
    if (!handler || isOfApp(handler)) continue
    const router = Routers.of(tracer).make(style, true)
    const before = program.paths.filter((one) => one.startsWith(`${root}server/middleware/`))
    const line = handler.is === 'function' ? handler.code.line : 1
    router.add(
      { is: 'guards', guards: gatesIn(tracer, before) },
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

const readHandler = (reading: Reading) =>
  followHandlers(reading, () => [outside('h3.Event')], answerWith(reading.contract))

/** All of these are at hand without an import, too. */
const known = (names: string, native: Native): Record<string, Native> =>
  each(
    names
      .split(' ')
      .flatMap((name) => [name, `h3.${name}`, `#imports.${name}`])
      .join(' '),
    native,
  )

const whole =
  (part: (contract: Call['tracer']['contract']) => Input): Native =>
  ({ tracer, args, module }) => {
    const input: Value = { is: 'input', input: part(tracer.contract) }
    // `readValidatedBody(event, User.parse)`
    return args[1] ? tracer.call(args[1], [input], module) : input
  }

const named =
  (part: (contract: Call['tracer']['contract']) => Input): Native =>
  ({ tracer, args }) => {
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
    ...known('getMethod', ({ tracer }) => tracer.contract.methodAsked),
    ...known('setResponseStatus', ({ tracer, args }) => {
      tracer.contract.answers(statusOf(args[1]))
      return unknown
    }),
    ...known('sendRedirect', ({ tracer, args }) => {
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
