import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Parameter } from '../../code'
import { isFirstVersion } from '../../libraries/python-pydantic'
import type { Contract } from '../../program/contract'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  type Input,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  pathIn,
  plainTextOf,
  type Scope,
  shaped,
  shownBy,
  type Typed,
  textOf,
  typedIn,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, integer, isAnything, string } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { hasDefault, pythonLimits } from '../../types/python'
import type { Schemas } from '../../types/schemas'
import { schemasOf } from '../../types/schemas'
import { showAddress } from '../addresses-seen'
import type { Framework } from '../framework'
import { braces } from '../path-styles'
import { replyToErrors } from '../replies'
import { type Reading, type Router, Routers, routerIn, routerValue, routerWith } from '../routes'
import { statusOf } from '../status'
import { adds, errorHandling, marks, noteListed } from './error-handlers'
import { askedBy, calledOf, dependedOn, parametersOf, scopeOf, sourceOf } from './fastapi-dependencies'
import { aliasOf, isNoneAtFirst, noteGuards } from './fastapi-guards'
import { askForPage, paginationCalls } from './fastapi-pagination'
import { noteAnswers, usualResponse } from './fastapi-responses'
import { schemeCalls } from './fastapi-schemes'
import { accountKnowledge } from './fastapi-users'
import { listedMiddleware, middleware } from './middleware'
import { responseIn, starletteResponses } from './responses'
import { starletteRequests } from './starlette-requests'

const style = braces(true)
const routers = ['fastapi.FastAPI', 'fastapi.APIRouter']
const methods = 'get post put patch delete head options'.split(' ')
const routerOf = routerWith(style)

type Named = ReadonlyMap<string, Value>

const make =
  (isApp: boolean): Native =>
  (call) => {
    const { tracer, named } = call
    schemasOf(tracer).habits.lacksNulls = isFirstVersion(tracer)
    const router = Routers.of(tracer).make(style, isApp)
    // An application takes `prefix=` as one more of its own extras, and answers without it.
    if (!isApp) router.prefix = pathIn(named.get('prefix'))
    router.root = rootIn(named)
    router.tags = tagsIn(named)
    router.add({
      is: 'guards',
      guards: [
        ...listedMiddleware(named.get('middleware')),
        ...itemsOf(named.get('dependencies')),
        ...usualResponse(named),
      ],
    })
    const value = routerValue(isApp ? routers[0]! : routers[1]!, router)
    noteListed(call, answersErrors)
    // What runs when the application starts may add routes to it.
    const first = oneOf(named.get('lifespan'))
    if (first.is === 'function') tracer.call(first, [value], call.module)
    return value
  }

/** `FastAPI(root_path='/api')`, `FastAPI(servers=[{'url': '/api'}])` */
function rootIn(named: Named): string {
  const server = textOf(membersOf(itemsOf(named.get('servers'))[0]).get('url'))
  const said = textOf(named.get('root_path')) || (server?.startsWith('/') ? server : '')
  return said.replace(/\/+$/, '')
}

const tagsIn = (named: Named) => itemsOf(named.get('tags')).flatMap((one) => plainTextOf(one) ?? [])

const answersErrors = {
  given: [outside('fastapi.Request')],
  answer: ({ contract }: Tracing, value: Value) => {
    const response = responseIn(value)
    if (response) contract.reply(response)
  },
}

/** What `@app.websocket('/chat')` is kept as. */
const upgrading = 'websocket'

/** `@app.get('/users')` waits for the function that it stands above. */
const decorator =
  (method: string | undefined): Native =>
  (call) =>
    outside('fastapi.decorator', {
      data: {
        router: routerOf(call),
        path: pathIn(call.args[0] ?? call.named.get('path')),
        method,
        named: call.named,
        line: call.line,
      },
    })

const decorated: Native = ({ args, data, module }) => {
  const { router, path, method, named, line } = data as {
    router: Router
    path: string
    method?: string
    named: Named
    line: number
  }
  addRoute(router, path, method, named, args[0] ?? unknown, module, line)
  return args[0]
}

function addRoute(
  router: Router,
  path: string,
  method: string | undefined,
  named: Named,
  handler: Value,
  module: Module,
  line: number,
): void {
  const said = itemsOf(named.get('methods')).flatMap((one) => plainTextOf(one) ?? [])
  for (const one of method ? [method] : said.length > 0 ? said : ['GET']) {
    const isUpgraded = one === upgrading
    router.add({
      is: 'route',
      route: {
        method: isUpgraded ? 'GET' : one.toUpperCase(),
        path,
        module,
        line,
        handlers: [handler],
        read: (reading) => {
          if (isUpgraded) reading.contract.reply({ status: '101' })
          reading.contract.isUpgraded = isUpgraded
          read(reading, named)
        },
      },
    })
  }
}

const include: Native = (call) => {
  const { args, named, tracer } = call
  const said = args[0] ?? named.get('router')
  const router = routerIn(said)
  if (!router) {
    Routers.of(tracer).load(routerOf(call), pathIn(named.get('prefix')), said)
    return unknown
  }
  // What is said here holds for this place alone.
  const around = Routers.of(tracer).make(style)
  around.tags = tagsIn(named)
  const guards = [...itemsOf(named.get('dependencies')), ...usualResponse(named)]
  around.add({ is: 'guards', guards }, { is: 'router', path: '', router })
  routerOf(call).add({ is: 'router', path: pathIn(named.get('prefix')), router: around })
  return unknown
}

export function read(reading: Reading, named: Named): void {
  const { contract, route, tracer, guards } = reading
  const handler = oneOf(route.handlers[0])
  noteGuards(reading, itemsOf(named.get('dependencies')), handler)
  contract.summary = plainTextOf(named.get('summary'))
  contract.description = plainTextOf(named.get('description'))
  contract.operationId = plainTextOf(named.get('operation_id'))
  contract.tags = tagsIn(named)
  contract.deprecated = isTrue(named.get('deprecated'))
  showAddress(reading, reading.path)
  // All that take a part of the body share it.
  const bodies: Body[] = []
  for (const guard of [...guards, ...itemsOf(named.get('dependencies'))]) depend(reading, guard, bodies)
  if (handler.is !== 'function') return
  contract.isFollowed = true
  if (handler.self?.is === 'instance') dependOfClass(reading, handler.self.typed, bodies)
  tracer.thrown = []
  const value = answerOf(reading, handler, bodies)
  contract.seen = undefined
  if (bodies.length > 0) noteBody(contract, bodies)
  noteAnswers(reading, named, handler, value)
  replyToErrors(reading)
}

/** Calls a function with all that it asks for; who wraps it gets that by its names. */
function answerOf(reading: Reading, to: Located<'function'>, bodies: Body[]): Value {
  const { tracer, route } = reading
  const { code, scope } = shownBy(to)
  const args = askedBy(code).map((one) => argumentFor(reading, one, scope, bodies))
  if (!to.wraps) return tracer.call(to, args, scope.module)
  const named = new Map(code.parameters.map(({ name }, index) => [name, args[index]!]))
  const { module, line } = route
  return tracer.invoke(to, { tracer, module, line, self: undefined, args: [], named, types: [] })
}

interface Body {
  name: string
  input: Input
  isForm: boolean
  isEmbedded: boolean
  /** A model whose fields are those of the form: `user: Annotated[UserLogin, Form()]` */
  isWhole: boolean
  mediaType?: string
}

const fromFramework =
  /^(?:fastapi\.(?:Request|Response|BackgroundTasks|WebSocket|(?:websockets|requests|responses)\.\w+|security\.[\w.]*SecurityScopes)|starlette\.[\w.]+|sqlalchemy\.[\w.]+|sqlmodel\.Session)$/

function argumentFor(reading: Reading, parameter: Parameter, scope: Scope, bodies: Body[]): Value {
  const { module } = scope
  const { contract, tracer } = reading
  const typed = parameter.type && typedIn(scope, parameter.type)
  const meaning = typed && tracer.meanings.of(typed)
  const source = sourceOf(parameter.value, module, meaning, tracer, scope)
  const isInPath = reading.path.includes(`{${parameter.name}}`)
  if (source?.name === 'Depends' || source?.name === 'Security')
    return depend(reading, tracer.evaluate(source.value, scopeOf(source, scope)), bodies, typed, parameter)
  if (meaning?.is === 'foreign' && fromFramework.test(meaning.name)) return outside(meaning.name)
  const schema = typed ? schemasOf(reading.tracer).ofType(typed) : {}
  // `file: bytes = Body(media_type='application/zip')` is the body itself.
  const isFile = source?.name !== 'Body' && JSON.stringify(schema).includes('"format":"binary"')
  const limits: JsonObject = source ? pythonLimits(source.args, schema.type === 'array') : {}
  // `limit: Annotated[float, Query()] = float('inf')`
  const isGiven = parameter.value !== undefined && parameter.value !== source?.value
  const isOptional = isGiven || hasDefault(source?.value)
  const alias = source && plainTextOf(aliasOf(reading, source))
  const name = alias ?? parameter.name
  // Of a type that can't be told, only a request without a body is sure to have it in its address.
  const isOpen = !source && typed !== undefined && isEmpty(schema) && !isAnything(schema)
  // `orders: FromPackage[Orders]`: something else hands it over.
  if (
    isOpen &&
    meaning?.is === 'foreign' &&
    /^(?!typing|collections)\w+\./.test(meaning.name) &&
    meaning.of[0]
  )
    return tracer.instance(meaning.of[0])
  if (isOpen && /^(?:GET|HEAD|DELETE)$/.test(contract.method) && !isInPath) contract.gaps.add('query-unknown')
  if (isOpen && !isInPath && /^(?:POST|PUT|PATCH)$/.test(contract.method)) {
    contract.gaps.add('body-schema-unknown')
    return { is: 'input', input: contract.bodyAs('application/json') }
  }
  const isModel = holdsModel(schema, schemasOf(reading.tracer)) || (!source && !isPlain(schema))
  if (isInPath || source?.name === 'Path')
    return note(contract.path.get(name), { ...schema, ...limits }, true)
  if (
    isFile ||
    source?.name === 'File' ||
    source?.name === 'Form' ||
    source?.name === 'Body' ||
    (isModel && !source)
  ) {
    const input = contract.body.get(name)
    note(input, { ...schema, ...limits }, !isOptional)
    const isEmbedded = source?.args.some((one) => one.name === 'embed') ?? false
    const isForm = isFile || /^(?:File|Form)$/.test(source?.name ?? '')
    const isWhole = source?.name === 'Form' && holdsModel(schema, schemasOf(tracer))
    const type = source?.args.find((one) => one.name === 'media_type')?.value
    const mediaType = type?.is === 'text' ? type.value : undefined
    bodies.push({ name, input, isForm, isEmbedded, isWhole, ...(mediaType && { mediaType }) })
    return typed ? tracer.instance(typed) : { is: 'input', input }
  }
  const place =
    source?.name === 'Header' ? contract.header : source?.name === 'Cookie' ? contract.cookie : contract.query
  // `filter: Annotated[Filter, Query()]`
  if (isModel && source && typed) {
    takeFields(reading, schema, place)
    return tracer.instance(typed)
  }
  // `Query(None, include_in_schema=False)`: what only old callers send, its makers tell nobody.
  const isHidden = source?.args.some(
    ({ name, value }) => name === 'include_in_schema' && value.is === 'constant' && value.value === false,
  )
  if (isHidden && isOptional) return typed ? tracer.instance(typed) : unknown
  const isAsWritten = source?.args.some((one) => one.name === 'convert_underscores')
  const called = place === contract.header && !alias && !isAsWritten ? name.replaceAll('_', '-') : name
  const noted = place.get(called)
  noted.isTested ||= isNoneAtFirst(parameter.value)
  return note(noted, { ...sentFor(withoutNull(schema)), ...limits }, !isOptional)
}

/** A model, several of them, or one of several. */
function holdsModel(schema: unknown, schemas: Schemas): boolean {
  const { $ref, items, anyOf, additionalProperties } = recordOf(schema)
  if (typeof $ref === 'string') return !schemas.resolved(recordOf(schema)).enum
  return [items, additionalProperties, ...listOf(anyOf)].some((one) => one && holdsModel(one, schemas))
}

/** A dictionary or a list is sent as the body, unless it says otherwise. */
const isPlain = ({ type, anyOf }: JsonObject): boolean =>
  ![type].flat().some((one) => one === 'object' || one === 'array') &&
  listOf(anyOf).every((one) => isPlain(recordOf(one)))

const withoutNull = (schema: JsonObject): JsonObject =>
  Array.isArray(schema.type) ? { ...schema, type: schema.type.find((one) => one !== 'null') } : schema

function note(input: Input, schema: JsonObject, required: boolean): Value {
  input.isDeclared = Object.keys(schema).length > 0 || isAnything(schema)
  input.schema = input.isDeclared ? schema : { type: 'string' }
  input.required = required
  return { is: 'input', input }
}

/** One model is the body itself; several of them, and fields of a form, are its members. */
function noteBody(contract: Contract, all: readonly Body[]): void {
  // Several may depend on the same.
  const bodies = [...new Map(all.map((one) => [one.name, one])).values()]
  const [only] = bodies
  if (!only) return
  const isForm = bodies.some((one) => one.isForm)
  const hasFile = bodies.some(({ input }) =>
    JSON.stringify(input.schema).includes(JSON.stringify(binary.format)),
  )
  // What a dependency takes from the request itself is that, whatever else it could read.
  contract.bodyTypes.clear()
  contract.bodyAs(
    isForm
      ? hasFile
        ? 'multipart/form-data'
        : 'application/x-www-form-urlencoded'
      : (only.mediaType ?? 'application/json'),
  )
  contract.bodyRequired = bodies.some(({ input }) => input.required)
  contract.body.isDeclared = true
  if (bodies.length === 1 && (!isForm || only.isWhole) && !only.isEmbedded) {
    contract.body.members.clear()
    contract.body.schema = only.input.schema
  }
}

/** `Depends(Page)`, where `Page` is a model: the query has all of its fields, by the names that they are sent with. */
function takeModel(reading: Reading, type: Pick<Located<'type'>, 'code' | 'module'>): boolean {
  const isPlain = type.code.fields.every(({ value }) => !sourceOf(value, type.module))
  return (
    isPlain &&
    isModel(reading.tracer, type) &&
    takeFields(reading, schemasOf(reading.tracer).ofValue(instanceOf(type)), reading.contract.query)
  )
}

/** Each field of a model comes by itself; that of a header has hyphens. */
function takeFields({ tracer, contract }: Reading, model: JsonObject, place: Input): boolean {
  const schema = sentFor(schemasOf(tracer).resolved(model))
  const properties = Object.entries(recordOf(schema.properties))
  for (const [name, one] of properties)
    note(
      place.get(place === contract.header ? name.replaceAll('_', '-') : name),
      sentFor(withoutNull(recordOf(one))),
      askedIn(schema).includes(name),
    )
  return properties.length > 0
}

/** Whether a class builds on one of pydantic's. */
function isModel(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): boolean {
  return code.bases.some((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'foreign'
      ? of.name.endsWith('BaseModel')
      : of.is === 'defined' && depth < 5 && isModel(tracer, of, depth + 1)
  })
}

/** What a handler depends on takes parts of the request, too. */
function depend(reading: Reading, value: Value, bodies: Body[], typed?: Typed, of?: Parameter): Value {
  const on = dependedOn(reading, value, typed, of)
  if (on.is === 'outside') {
    askForPage(reading.contract, on.path)
    return /\bOAuth2PasswordRequestForm(?:Strict)?$/.test(on.path) ? signInForm(reading.contract) : unknown
  }
  if (on.is === 'type') {
    const maker = on.code.methods.find(({ name }) => name === '__init__')
    if (!maker && takeModel(reading, on)) return instanceOf(on)
    // `def __init__(self, name: str = Form())`: a class of the program's own may ask for parts of a form.
    for (const parameter of parametersOf(reading, on))
      argumentFor(reading, parameter, on.module.scope, bodies)
    return instanceOf(on)
  }
  if (on.is === 'function') {
    // `made.__signature__ = signature(Page)`: it takes what that takes.
    const shown = oneOf(reading.tracer.member(on, '__signature__', on.scope.module))
    const [like] = (shown.is === 'outside' && shown.args) || []
    if (like?.is === 'type' && on.code.parameters.some(({ rest }) => rest))
      return depend(reading, like, bodies)
    return follow(reading, on, bodies)
  }
  const own = calledOf(reading, on)
  return own ? follow(reading, own, bodies) : unknown
}

/** What a class of handlers is made with, and what stands in it and in those above it, holds for each of them. */
function dependOfClass(reading: Reading, typed: Typed, bodies: Body[], depth = 0): void {
  const { meanings } = reading.tracer
  const meaning = meanings.of(typed)
  if (meaning.is !== 'defined' || depth > 10) return
  const { code, module } = meaning
  const made = code.methods.find(({ name }) => name === '__init__')?.parameters ?? []
  const fields = code.fields.filter(({ value }) => sourceOf(value, module))
  for (const one of [...made, ...fields.map((field) => ({ ...field, marks: [] }))])
    argumentFor(reading, one, module.scope, bodies)
  for (const base of meanings.bases(meaning)) dependOfClass(reading, base, bodies, depth + 1)
}

/** What OAuth 2 asks of a form that signs a person in. */
function signInForm(contract: Contract): Value {
  contract.bodyAs('application/x-www-form-urlencoded')
  contract.bodyRequired = true
  for (const name of ['username', 'password', 'grant_type', 'scope', 'client_id', 'client_secret'])
    note(contract.body.get(name), { type: 'string' }, /^[up]/.test(name))
  return unknown
}

function follow(reading: Reading, on: Located<'function'>, bodies: Body[]): Value {
  const value = answerOf(reading, on, bodies)
  replyToErrors(reading)
  return value
}

const accounts = accountKnowledge(style)

const setStatus: Native = ({ args, tracer: { contract } }) => {
  contract.status = statusOf(args[0])
  if (!contract.status) contract.gaps.add('response-schema-unknown')
  return unknown
}

const dependency: Native = ({ args, named }) =>
  outside('fastapi.dependency', { data: args[0] ?? named.get('dependency') ?? unknown })

export const fastapi: Framework = {
  style,
  uses: /^[ \t]*(?:from|import)\s+fastapi\b/m,
  types: accounts.types,
  calls: {
    ...starletteResponses.calls,
    ...starletteRequests.calls,
    ...paginationCalls,
    ...each('fastapi.FastAPI fastapi.applications.FastAPI', make(true)),
    ...each(
      'fastapi.APIRouter fastapi.routing.APIRouter fastapi_utils.inferring_router.InferringRouter',
      make(false),
    ),
    ...methodsOf(routers, {
      ...Object.fromEntries(methods.map((name) => [name, decorator(name.toUpperCase())])),
      api_route: decorator(undefined),
      // It begins as a request like any other.
      ...each('websocket websocket_route', decorator(upgrading)),
      add_api_route: (call) => {
        const { args, named, module, line } = call
        addRoute(
          routerOf(call),
          pathIn(args[0] ?? named.get('path')),
          undefined,
          named,
          args[1] ?? named.get('endpoint') ?? unknown,
          module,
          line,
        )
        return unknown
      },
      include_router: include,
      exception_handler: marks(answersErrors),
      add_exception_handler: adds(answersErrors),
      mount: (call) => {
        const router = routerIn(call.args[1] ?? call.named.get('app'))
        const path = pathIn(call.args[0] ?? call.named.get('path'))
        if (router) routerOf(call).add({ is: 'router', path, router })
        return unknown
      },
    }),
    ...middleware(routers, style),
    ...accounts.calls,
    ...errorHandling,
    'fastapi.decorator': decorated,
    ...methodsOf(
      ['fastapi', 'fastapi.params', 'fastapi.param_functions'],
      each('Depends Security', dependency),
    ),
    // `response.status_code = 201`, of the response that a handler is given beside its request
    ...methodsOf(['fastapi', 'fastapi.responses', 'starlette.responses'], {
      'Response.status_code=': setStatus,
    }),
    ...each('fastapi.HTTPException fastapi.exceptions.HTTPException starlette.exceptions.HTTPException', (({
      args,
      named,
    }: Call) => ({
      is: 'object',
      members: new Map([['status_code', named.get('status_code') ?? args[0] ?? unknown]]),
    })) as Native),
    ...schemeCalls,
  },
  members: {
    ...starletteRequests.members,
    ...each('fastapi.UploadFile.filename fastapi.UploadFile.content_type', () => shaped(string)),
    'fastapi.UploadFile.size': () => shaped(integer),
    // `app.router.add_api_route(…)` is said to the application.
    ...each(routers.map((one) => `${one}.router`).join(' '), (self: Value) => {
      const router = routerIn(self)
      return router && routerValue(routers[1]!, router)
    }),
  },
}
