import type { Mark, Type } from '../../code'
import { type Call, methodsOf, type Native } from '../../program/natives'
import {
  itemsOf,
  type Located,
  list,
  type Module,
  oneOf,
  outside,
  pathIn,
  Scope,
  unknown,
  type Value,
} from '../../program/values'
import { each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import type { Framework } from '../framework'
import { angles, type PathStyle } from '../path-styles'
import { joinPaths, type Reading, Routers, routerValue } from '../routes'
import { statusOf } from '../status'
import { replyOf } from './answers'
import { type Extract, readHandler, rustHandlers } from './handlers'
import { heldIn, shortName } from './words'

const simple = angles()
/** `/users?<page>&<filter..>` names what may stand in the query. */
const style: PathStyle = {
  forms: (path) =>
    simple.forms(
      path
        .replace(/\?.*$/, '')
        .replace(/<_\.\.>/g, '<rest..>')
        .replace(/(?<=.)\/+$/, ''),
    ),
}
const rocketApp = 'rocket.Rocket'
const verbs = ['get', 'post', 'put', 'patch', 'delete', 'head', 'options']

const mount: Native = (call) => {
  addAll(call, pathIn(call.args[0]), call.args[1])
  return call.self
}

/** `mount_endpoints_and_merged_docs! { rocket, "/v1", settings, "/users" => users::routes() }` */
const mountAll: Native = (call) => {
  const [self = unknown, base, , ...pairs] = call.args
  for (let at = 0; at + 1 < pairs.length; at += 2) {
    const [routes] = itemsOf(pairs[at + 1])
    addAll({ ...call, self }, joinPaths(pathIn(base), pathIn(pairs[at])), routes)
  }
  return self
}

function addAll(call: Call, start: string, routes: Value | undefined): void {
  const router = Routers.of(call.tracer).behind(call.self, style)
  for (const one of itemsOf(routes)) {
    if (one.is !== 'function') continue
    const mark = one.code.marks.find(({ name }) => verbs.includes(name) || name === 'route')
    const path =
      mark?.args.find((arg) => !arg.name && arg.value.is === 'text') ??
      mark?.args.find(({ name }) => name === 'uri')
    if (!mark || path?.value.is !== 'text') continue
    const inner = Routers.of(call.tracer).make(style)
    router.add({ is: 'router', path: start, router: inner })
    inner.add({
      is: 'route',
      route: {
        method: methodOf(mark),
        path: path.value.value,
        module: one.scope.module,
        line: one.code.line,
        handlers: [one],
        read: (reading) => read(reading, one, mark),
      },
    })
  }
}

/** `#[route(PUT, uri = "/users")]` */
function methodOf({ name, args: [first] }: Mark): string {
  if (name !== 'route') return name.toUpperCase()
  const said = first?.value.is === 'name' || first?.value.is === 'member' ? first.value.name : '*'
  return said.split('::').at(-1)!.toUpperCase()
}

/** A parameter is what the address calls it: a variable, a part of the query, the body. */
function read(reading: Reading, handler: Located<'function'>, mark: Mark): void {
  const { contract, tracer, route } = reading
  const schemas = schemasOf(tracer)
  const data = mark.args.find(({ name }) => name === 'data')?.value
  const bodyName = data?.is === 'text' ? data.value.replace(/[<>]/g, '') : undefined
  const [address = '', query = ''] = route.path.split('?')
  const { module } = handler.scope
  const rest: typeof handler.code.parameters = []
  for (const parameter of handler.code.parameters) {
    const { name, type } = parameter
    const isOptional = shortName(type) === 'Option'
    const inner = isOptional ? heldIn(type) : type
    const schema = inner ? schemas.ofType({ type: inner, module }) : {}
    if (name === bodyName) {
      const read = bodies[shortName(inner)] ?? unread
      read(reading, { ...parameter, ...(inner && { type: inner }) }, module)
      if (isOptional) contract.bodyRequired = false
    } else if (new RegExp(`<${name}(?:\\.\\.)?>`).test(address)) contract.path.get(name).schema = schema
    else if (new RegExp(`<${name}\\.\\.>`).test(query)) contract.query.typed = { type: inner!, module }
    else if (new RegExp(`<${name}>`).test(query)) {
      const input = contract.query.get(name)
      input.schema = schema
      input.required = !isOptional
    } else rest.push(parameter)
  }
  // What is left guards the request; the handler knows the others as well.
  const code = { ...handler.code, parameters: rest }
  const scope = new Scope(module, handler.scope)
  for (const { name, type } of handler.code.parameters)
    if (type) scope.names.set(name, tracer.instance({ type, module }))
  readHandler(reading, { ...handler, code, scope })
  // `None` is answered like a page that isn't there.
  if (shortName(code.returns) === 'Option' && !contract.replies.some(({ status }) => status === '404'))
    contract.replies.push({ status: '404' })
  noteGuards(
    reading,
    rest.flatMap(({ type }) => type ?? []),
    module,
  )
}

/** A request guard of a package fails without what it stands for. */
function noteGuards({ contract, tracer }: Reading, types: readonly Type[], module: Module): void {
  if (contract.security.size > 0) return
  const isAsked = types.some((type) => {
    const name = shortName(type)
    return whoAsks.test(name) && tracer.meanings.of({ type, module }).is !== 'defined'
  })
  if (!isAsked) return
  contract.gaps.add('auth-unknown')
}
const whoAsks = /ApiKey|Session|User|Admin|Claims|Token|Auth(?!or|ifier)/

const body =
  (mediaType: string): Extract =>
  ({ contract }, { type }, module) => {
    const held = heldIn(type)
    const input = contract.bodyAs(mediaType)
    if (held) input.typed = { type: held, module }
    else input.schema = { type: 'string' }
  }

const form: Extract = (reading, given, module) => {
  // `Form<Strict<Order>>`
  const whole = heldIn(given.type)
  const isAround = /^(?:Strict|Lenient|Contextual)$/.test(shortName(whole))
  const parameter = isAround ? { ...given, type: whole! } : given
  const held = heldIn(parameter.type)
  const schemas = schemasOf(reading.tracer)
  const schema = held && schemas.resolved(schemas.ofType({ type: held, module }))
  const hasFile = JSON.stringify(schema ?? {}).includes('"format":"binary"')
  body(hasFile ? 'multipart/form-data' : 'application/x-www-form-urlencoded')(reading, parameter, module)
}

/** A type of the program's own around a body */
const unread: Extract = ({ contract }) => void contract.gaps.add('body-unknown')

const bodies: Record<string, Extract> = {
  Json: body('application/json'),
  MsgPack: body('application/msgpack'),
  Form: form,
  LenientForm: form,
  String: body('text/plain'),
  str: body('text/plain'),
  Data: ({ contract }) => {
    contract.bodyAs('application/octet-stream').schema = { type: 'string', format: 'binary' }
  },
}

const made: Native = ({ tracer }) => routerValue(rocketApp, Routers.of(tracer).make(style, true))

const response =
  (usual: string): Native =>
  ({ args }) => {
    const value = args.at(-1)
    const inner =
      value?.is === 'outside' && value.path === 'reply' ? (value.data as object) : value ? { value } : {}
    return replyOf({ ...inner, status: usual })
  }

export const rocket: Framework = {
  style,
  uses: /\brocket(?:::|\b)/,
  calls: {
    ...rustHandlers.calls,
    ...each('rocket.build rocket.custom rocket.ignite rocket.Rocket.build', made),
    ...methodsOf([rocketApp], {
      mount,
      // What hangs on a program may add to it when that starts.
      attach: ({ tracer, self = unknown, args, module }) => {
        const one = oneOf(args[0])
        const add = one.is === 'outside' && one.path === 'rocket.Fairing' ? (one.data as Value) : unknown
        tracer.call(add, [self], module)
        return self
      },
      ...each('manage register configure launch', ({ self }: Call) => self),
    }),
    ...each('rocket.fairing.AdHoc.on_ignite rocket.fairing.AdHoc.try_on_ignite', (({ args }) =>
      outside('rocket.Fairing', { data: args[1] ?? unknown })) as Native),
    ...each('Box.pin Ok', (({ args }) => args[0]) as Native),
    ...each('routes! rocket.routes! openapi_get_routes!', (({ args }) => list(args)) as Native),
    // The same with what describes them.
    'openapi_get_routes_spec!': ({ args }) => list([list(args), unknown]),
    'mount_endpoints_and_merged_docs!': mountAll,
    // `Flash::success(Redirect::to("/"), "Saved.")` only adds a cookie.
    ...methodsOf(['rocket.response.Flash'], {
      ...each('success warning error new', (({ args }) => args[0]) as Native),
    }),
    'rocket.response.status.Created.new': () => outside('rocket.Created'),
    'rocket.Created.body': response('201'),
    'rocket.response.status.Custom': ({ args }) =>
      response(statusOf(args[0]) ?? '200')({ args: args.slice(1) } as Call),
    'rocket.response.status.NotFound': response('404'),
    'rocket.response.status.BadRequest': response('400'),
    'rocket.response.status.Accepted': response('202'),
    ...each('rocket.response.status.NoContent', () => replyOf({ status: '204' })),
  },
}
