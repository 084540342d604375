import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { templateNames } from '../../../openapi/path-template'
import type { FunctionCode, Type } from '../../code'
import { Contract, type Reply } from '../../program/contract'
import { basicSchema } from '../../program/holding'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { partlyKnown } from '../../program/partly-known'
import { checked } from '../../program/shape'
import { isVague } from '../../program/vague'
import {
  allOf,
  type Input,
  isKnown,
  type Located,
  list,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each, format, respelled } from '../../types/basics'
import { typeByName } from '../../types/field-names'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import type { Framework } from '../framework'
import { sourceOf } from '../handler-code'
import { allMethods, classOf, fieldOf } from '../marks'
import { replyToErrors } from '../replies'
import { type Reading, Routers } from '../routes'
import { statusesOf, statusOf, withEach } from '../status'
import { notePhpDocumented } from './documented'
import { noteHandedOn, watchRequest } from './handed-on'
import { checkedBy, hasBody } from './laravel-checks'
import { createdAs } from './laravel-created'
import { errorCalls } from './laravel-errors'
import { noteAnswer, noteGuards, notePermission } from './laravel-guards'
import { buildsOn, finders, foundBy, type Model } from './laravel-models'
import { noteMerged, preparedIn, unprepared } from './laravel-prepared'
import { answeredWith, resourceOf } from './laravel-resources'
import { listOfTexts, mayBeMany, schemaOfRules } from './laravel-rules'
import { typeAt } from './laravel-tables'

/** @param own the names of the guards that stand before this route alone */
export function read(reading: Reading, own: readonly string[]): void {
  const { contract, tracer, route } = reading
  for (const middleware of noteGuards(reading, own)) noteHeaders(reading, middleware)
  const handler = oneOf(route.handlers[0])
  const names = templateNames(reading.path)
  contract.variables = names
  // `Route::view('/about', 'pages.about')`
  if (handler.is === 'outside' && handler.path === 'laravel.Response') {
    contract.guards.push({ does: 'answers' })
    answerLaravel(reading, handler, () => {})
  }
  if (handler.is !== 'function') {
    noteColumns(reading)
    return
  }
  if (lacksArgument(reading, handler)) {
    contract.replies.push({ status: '500' })
    contract.isFollowed = true
    return
  }
  const args = argumentsFor(reading, handler)
  noteAnswer(tracer, handler)
  tracer.thrown = []
  watchRequest(contract, 'laravel.Request')
  const value = tracer.call(handler, args, handler.scope.module)
  contract.isFollowed = true
  noteHandedOn(contract)
  const answer = answerWith(contract)
  const isForeign =
    (handler.code.returns?.is === 'named' && handler.code.returns.name === 'void') ||
    value.is === 'unknown' ||
    (value.is === 'instance' && handler.code.returns?.is === 'either') ||
    (value.is === 'outside' && value.data === undefined)
  const told = isForeign ? toldBy(handler.code.returns) : undefined
  if (told) contract.reply(told)
  else for (const one of givenBack(tracer, handler, value)) answerLaravel(reading, one, answer)
  if (partlyKnown(tracer).has(value)) contract.gaps.add('response-schema-unknown')
  replyToErrors(reading)
  noteConstructor(reading, handler)
  noteParts(reading)
  noteColumns(reading)
  notePhpDocumented(reading, handler)
}

const readBefore = once((): Map<FunctionCode, Contract> => new Map())

/** What code that runs before handlers reads of each request. */
function readBy(reading: Reading, before: Located<'function'>, method: string): Contract {
  const { tracer, contract } = reading
  const known = readBefore(tracer).get(before.code)
  if (known) return known
  const own = new Contract(method)
  own.isAnswering = true
  readBefore(tracer).set(before.code, own)
  tracer.contract = own
  const args = argumentsFor({ ...reading, contract: own, path: '' }, before)
  tracer.limited(5000, () => tracer.call(before, args, before.scope.module))
  tracer.contract = contract
  return own
}

function noteRead(to: Input, from: Input): void {
  for (const [name, input] of from.members) if (!to.members.has(name)) to.members.set(name, input)
}

/** `$request->header('X-Shop')` in middleware of the program: each request behind that has it, too. */
const noteHeaders = (reading: Reading, middleware: Located<'function'>): void =>
  noteRead(reading.contract.header, readBy(reading, middleware, reading.contract.method).header)

/** `$this->request->input('include')` in the constructor of a controller, mostly of one that all build on: it says what is shown. */
function noteConstructor(reading: Reading, { self }: Located<'function'>): void {
  const { tracer, contract } = reading
  const type = self && classOf(tracer, self)
  const made = type && allMethods(tracer, type).find(({ code }) => code.name === 'constructor')
  const isShown = contract.replies.some(
    ({ status, value, schema }) => status.startsWith('2') && (value ?? schema),
  )
  if (!made || !isShown || !readsRequest.test(sourceOf(tracer, made))) return
  noteRead(contract.query, readBy(reading, made, 'GET').query)
}

const readsRequest = /\brequest\b(?:\(\))?->|\brequest\(['"]/

/** `'account' => 'required'` says nothing of what `$request->input('account.type')` does: that is no text. */
function noteParts({ tracer, contract: { body } }: Reading): void {
  const properties = recordOf(body.schema?.properties)
  const parted = [...body.members].filter(
    ([name, { members }]) => members.size > 0 && recordOf(properties[name]).type === 'string',
  )
  if (parted.length === 0) return
  const own = parted.map(([name, input]) => [name, schemasOf(tracer).ofInput(input)])
  body.schema = { ...body.schema, properties: { ...properties, ...Object.fromEntries(own) } }
}

const isKey = /(?:^i|_i|I)d\??$/

/** What no code tells of an input, the columns of its name do. */
function noteColumns({ tracer, contract, route, written = route.path }: Reading): void {
  const columnOf = (name: string) => typeAt(tracer, undefined, respelled(name.replace('?', ''), 'snake_case'))
  for (const name of contract.variables) {
    const input = contract.path.get(name)
    if (!input.isUntold) continue
    // Only middleware reads it, where other handlers behind the same part of the address take it.
    const isNumber = numbersTaken(tracer).get(upTo(written, name.replace('?', '')))
    input.schema = isNumber
      ? { type: 'integer' }
      : (isKey.test(name) && (columnOf(name) ?? columnOf('id'))) || texts
  }
  // Where a page follows, the fields of a form were sent.
  const isForm = contract.replies.every(
    ({ status, mediaType }) => !status.startsWith('2') || mediaType === 'text/html',
  )
  for (const [name, input] of contract.body.members)
    if (input.isUntold)
      input.schema =
        columnOf(name) ??
        (mayBeMany.test(name) ? undefined : isForm ? texts : (typeByName(name) ?? input.schema))
}

/** `show(): JsonResponse` gives back nothing else, whatever stands in what it has looked at: `if ($found instanceof …)` */
function givenBack(tracer: Tracing, { code, scope }: Located<'function'>, value: Value): readonly Value[] {
  const all = allOf(value)
  const isResponse = (one: Value) => one.is === 'outside' && one.path === 'laravel.Response'
  const { path } = scope.module
  const isSaid = /\)\s*:\s*\\?(?:\w+\\)*\w*Response\s*\{/.test(
    tracer.program.excerpt(path, code.line, code.lastLine),
  )
  return isSaid && all.some(isResponse) ? all.filter(isResponse) : all
}

/** `public function store(): RedirectResponse`, where something that isn't here makes the answer. */
function toldBy(type: Type | undefined): Partial<Reply> | undefined {
  const name = type?.is === 'named' ? type.name.split('\\').at(-1) : undefined
  if (name === 'void') return { status: '200' }
  return name === 'RedirectResponse' ? { status: '302' } : undefined
}

const isPlain = (tracer: Tracing, typed: Typed): boolean => {
  if (typed.type.is === 'nullable') return isPlain(tracer, { ...typed, type: typed.type.of })
  const meaning = tracer.meanings.of(typed)
  return isVague(typed.type) || (meaning.is === 'foreign' && basicSchema(meaning.name, 'php') !== undefined)
}

const plainName = (name: string) => name.replace(/_/g, '').toLowerCase()

/** `/cars/{kind?}` may be called without a kind, and then `index(string $kind)` can't be. */
function lacksArgument({ tracer, path, route }: Reading, { code, scope }: Located<'function'>): boolean {
  const sent = templateNames(path)
  const left = Array.from(route.path.matchAll(/\{(\w+)(?:<[^}]*>)?\?\}/g), ([, name]) => name!)
  const isNeeded = ({ name, type, value }: FunctionCode['parameters'][number]) =>
    value === undefined && (!type || isPlain(tracer, { type, module: scope.module })) && left.includes(name)
  return code.parameters.some((one) => isNeeded(one) && !sent.includes(one.name))
}

/** The variable of an address that each argument gets. */
function variablesFor(
  tracer: Tracing,
  { code, scope }: Located<'function'>,
  names: readonly string[],
): (string | undefined)[] {
  const variables = names.map((name) => name.replace(/\?$/, ''))
  const taken = new Set(code.parameters.map(({ name }) => plainName(name)))
  // What no variable is called like gets the next one that is left: `destroy($id)` of `/cars/{car_id}`.
  const left = variables.filter((name) => !taken.has(plainName(name)))
  return code.parameters.map(({ name, type }) => {
    const own = variables.find((one) => plainName(one) === plainName(name))
    const isNext = !type || isPlain(tracer, { type, module: scope.module })
    return own ?? (isNext ? left.shift() : undefined)
  })
}

/** An address up to one of its variables. */
const upTo = (path: string, name: string) => path.slice(0, path.indexOf(`{${name}`) + name.length + 1)

/** Variables of addresses that handlers take as numbers, by the address up to there; false where others take texts. */
const numbersTaken = once((tracer: Tracing): ReadonlyMap<string, boolean> => {
  const all = new Map<string, boolean>()
  for (const { path, route } of Routers.of(tracer).routes()) {
    const handler = oneOf(route.handlers[0])
    if (handler.is !== 'function') continue
    const names = Array.from(path.matchAll(/\{(\w+)/g), ([, name]) => name!)
    for (const [at, name] of variablesFor(tracer, handler, names).entries()) {
      const type = handler.code.parameters[at]!.type
      if (!name || type?.is !== 'named') continue
      const place = upTo(path, name)
      all.set(place, all.get(place) !== false && type.name === 'int')
    }
  }
  return all
})

/** What a handler gets: the request, parts of the address, and what the framework makes for it. */
function argumentsFor(reading: Reading, handler: Located<'function'>): Value[] {
  const { code, scope } = handler
  const { tracer, path } = reading
  const variables = variablesFor(tracer, handler, templateNames(path))
  return code.parameters.map(({ name, type }, at): Value => {
    const typed = type && { type, module: scope.module }
    const meaning = typed && tracer.meanings.of(typed)
    if (meaning?.is === 'defined' && isFormRequest(tracer, meaning.code, meaning.module)) {
      noteRules(reading, meaning)
      return outside('laravel.Request', { types: [typed!] })
    }
    if (meaning?.is === 'foreign' && /Request$/.test(meaning.name)) return outside('laravel.Request')
    // `store(OrderData $order)` is filled from what was sent.
    if (meaning?.is === 'defined' && isData(tracer, meaning.code, meaning.module)) {
      const { contract } = reading
      const holder = hasBody(reading) ? contract.bodyAs('application/json') : contract.query
      holder.typed = typed
      for (const one of templateNames(path)) holder.written.set(one, unknown)
      return tracer.instance(typed!)
    }
    const variable = variables[at]
    if (variable)
      return fromPath(reading, variable, isMistaken(tracer, handler, name, typed) ? undefined : typed)
    return typed ? tracer.instance(typed) : unknown
  })
}

/** `@param int $external_id`, which nothing checks, where the tables have a text in a column of that name */
function isMistaken(
  tracer: Tracing,
  { code, scope }: Located<'function'>,
  name: string,
  typed: Typed | undefined,
): boolean {
  if (typed?.type.is !== 'named' || !/^int(?:eger)?$/.test(typed.type.name)) return false
  const column = typeAt(tracer, undefined, respelled(name, 'snake_case'))
  const said = tracer.program.excerpt(scope.module.path, code.line, code.line + 10)
  return column?.type === 'string' && !new RegExp(`\\bint\\s+\\$${name}\\b`).test(said)
}

function fromPath(
  { tracer, contract, route, written = route.path }: Reading,
  variable: string,
  typed: Typed | undefined,
): Value {
  const input = contract.path.get(variable)
  const meaning = typed && tracer.meanings.of(typed)
  if (meaning?.is === 'defined' && meaning.code.sort === 'class') {
    // A model stands for what finds it, and there may be none.
    contract.replies.push({ status: '404' })
    const [, column] = new RegExp(`\\{${variable}:(\\w+)`).exec(written) ?? []
    const finder = finders(tracer).get(variable.replace('?', ''))
    if (finder) {
      tracer.call(finder, [{ is: 'input', input }], finder.scope.module)
      input.schema ??= texts
    } else input.schema = foundBy(tracer, meaning, column)
    return tracer.instance(typed!)
  }
  // A model of a package is found by it.
  if (typed && !isPlain(tracer, typed) && meaning?.is === 'foreign') return { is: 'instance', typed }
  // What the route says of it holds for it, too: `->whereNumber('id')`.
  const said = typed?.type.is === 'nullable' ? { ...typed, type: typed.type.of } : typed
  const schema = said && !input.isSaid ? schemasOf(tracer).ofType(said) : {}
  if (Object.keys(schema).length > 0) input.schema = schema
  return { is: 'input', input }
}

const isPlainType = /^(?:string|integer|number|boolean)$/

/** Texts and numbers are sent as a page, all else as JSON. */
const usualType = (value: Value): string =>
  value.is === 'text' ||
  (value.is === 'constant' && value.value !== null) ||
  (value.is === 'shaped' && isPlainType.test(`${value.schema.type}`))
    ? 'text/html'
    : 'application/json'

function answerLaravel(reading: Reading, value: Value, answer: (value: Value) => void): void {
  const { contract, tracer } = reading
  if (value.is === 'outside' && value.path === 'laravel.Response') {
    const { status, value: body, mediaType } = value.data as Made
    const isEmpty = body && (plainTextOf(body) === '' || (body.is === 'constant' && body.value === null))
    const isNothing = !body || isEmpty || status === '204'
    contract.reply({
      status: status ?? '200',
      ...(!isNothing && { value: body, mediaType: mediaType ?? usualType(body) }),
    })
    return
  }
  const listed = answeredWith(value)
  if (listed) {
    contract.reply({ status: contract.status ?? '200', schema: listed })
    return
  }
  // A resource puts what it holds under `data`.
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const meaning = typed && tracer.meanings.of(typed)
  const created = createdAs(value)
  if (meaning?.is === 'defined' && isResource(tracer, meaning.code, meaning.module)) {
    const schema = resourceOf(tracer, schemasOf(tracer).ofType(typed!), typed)
    for (const status of created.length > 0 ? created : [contract.status ?? '200'])
      contract.reply({ status, schema })
    return
  }
  // Of another package: what it makes of a form is new.
  if (meaning?.is === 'defined' && isData(tracer, meaning.code, meaning.module)) {
    contract.reply({ status: contract.method === 'POST' ? '201' : '200', value })
    return
  }
  // What knows how it is answered says so itself.
  const own =
    typed &&
    oneOf(
      tracer.member(value, 'toResponse', meaning?.is === 'defined' ? meaning.module : reading.route.module),
    )
  if (own?.is === 'function' && own.code.name === 'toResponse') {
    for (const one of allOf(tracer.call(own, [outside('laravel.Request')], own.scope.module)))
      if (one.is === 'outside') answerLaravel(reading, one, answer)
    return
  }
  if (created.length === 0 && usualType(value) !== 'application/json')
    contract.reply({ value, mediaType: usualType(value) })
  else if (created.length === 0) answer(value)
  else for (const status of created) contract.reply({ status, value })
}

const isFormRequest = buildsOn(/FormRequest$/)
const isResource = buildsOn(/JsonResource$|ResourceCollection$/)

/** `class Order extends \\Spatie\\LaravelData\\Data` */
const isData = buildsOn(/^(?:Data|Resource|Dto)$/)

function noteRules({ tracer }: Reading, model: Model): void {
  const methods = allMethods(tracer, model)
  const find = (name: string) => methods.find(({ code }) => code.name === name)
  const [asking, rules] = [find('authorize'), find('rules')]
  if (asking) notePermission(tracer, asking)
  const preparing = find('prepareForValidation')
  const prepared = preparing ? preparedIn(preparing.code) : unprepared
  if (rules) checkedBy(tracer, tracer.call(rules, [], rules.scope.module), prepared)
  // `withValidator($validator)` reads more of it.
  const further = find('withValidator')
  if (further) tracer.call(further, [outside('laravel.Validator')], further.scope.module)
  // `Hash::check($this->input('current_password'), …)`: what people need for this has no rule.
  for (const [, name] of (asking ? sourceOf(tracer, asking) : '').matchAll(
    /\$this->(?:input|post)\(\s*['"](\w+)['"]/g,
  ))
    inputNamed(tracer, name)
}

interface Made {
  status?: string
  value?: Value
  mediaType?: string
}
export const made = (data: Made) => outside('laravel.Response', { data })
export const page = made({ value: shaped({ type: 'string' }), mediaType: 'text/html' })
export const redirect = (status = '302') => made({ status })

const validate: Native = ({ tracer, args: [rules = unknown] }) => checkedBy(tracer, rules)

/** `$request->input('name')`, from the body or the query. */
const input: Native = ({ tracer, args: [name, usual] }) => {
  const found = inputNamed(tracer, plainTextOf(name))
  // `$request->input('backend', 'disk')` has something for those who don't say it, whatever refuses the rest.
  const hasUsual = usual && isKnown(usual) && !(usual.is === 'constant' && usual.value === null)
  if (found.is === 'input' && found.input.isPart && hasUsual) found.input.required ??= false
  countedAs(found, usual)
  return found
}

/** `$request->query('lines', 100)`; no number may be said by 0, or by false. */
function countedAs(found: Value, usual: Value | undefined): void {
  if (found.is !== 'input' || usual?.is !== 'constant' || typeof usual.value !== 'number' || !usual.value)
    return
  found.input.becomes({ type: Number.isInteger(usual.value) ? 'integer' : 'number' })
}

function inputNamed({ contract }: Call['tracer'], name: string | undefined): Value {
  const body = () => (contract.bodyTypes.size > 0 ? contract.body : contract.bodyAs('application/json'))
  const from = hasBody({ contract }) ? body() : contract.query
  const own = from.written.get(name ?? '')
  if (own) return own
  // `input('order.name')`
  const within = (input: Input, one: string) => input.get(one)
  return { is: 'input', input: name === undefined ? from : name.split('.').reduce(within, from) }
}

const typedInput =
  (schema: JsonObject): Native =>
  (call) => {
    const value = input(call)
    if (value?.is === 'input') value.input.becomes(schema)
    return value
  }

/** `['Content-Type' => 'text/calendar']` */
const typeIn = (headers: Value | undefined): string | undefined =>
  [...membersOf(headers)].flatMap(([name, value]) =>
    /^content-type$/i.test(name) ? (plainTextOf(value)?.split(';')[0] ?? []) : [],
  )[0]

const response =
  (usual?: string): Native =>
  ({ args, named }) => {
    const given = named.get('data') ?? named.get('content') ?? args[0]
    // `response(view('orders.full'), 409)` sends that page.
    const inner = given?.is === 'outside' && given.path === 'laravel.Response' ? (given.data as Made) : {}
    const value = inner.value ?? given
    const mediaType = typeIn(named.get('headers') ?? args[2]) ?? usual ?? inner.mediaType
    return withEach(statusesOf(named.get('status') ?? args[1]), (status) =>
      made({ ...(value && { value }), ...(status && { status }), ...(mediaType && { mediaType }) }),
    )
  }

/** The class of the program that a request is one of. */
const requestType = (self: Value | undefined, tracer: Tracing): Located<'type'> | undefined => {
  const one = oneOf(self)
  const typed = one.is === 'outside' ? one.types?.[0] : undefined
  return typed && classOf(tracer, { is: 'instance', typed })
}

/** `$request->headers->get('X-Shop')` */
const bags = new Map([
  ['headers', 'header'],
  ['cookies', 'cookie'],
  ['query', 'query'],
] as const) as ReadonlyMap<string, 'header' | 'cookie' | 'query'>

export const requestMembers: Framework['members'] = {
  // What the program itself has put there comes with no request.
  ...methodsOf(
    ['laravel.Request'],
    each('attributes session server route files', () => unknown),
  ),
  // `$request->name`, which may be something that the program has put there
  'laravel.Request.*': (self, tracer, name) => {
    const bag = bags.get(name)
    if (bag) return { is: 'input', input: tracer.contract[bag] }
    if (name === 'request') return inputNamed(tracer, undefined)
    const type = requestType(self, tracer)
    const field = type && fieldOf(tracer, type, name)
    if (field) return field
    // `$request->uuid` may come with the address.
    if (tracer.contract.variables.includes(name))
      return { is: 'input', input: tracer.contract.path.get(name) }
    return inputNamed(tracer, name)
  },
}

/** Whether something was sent, by its name: what that holds doesn't matter. */
const askedFor = new WeakMap<Value, string>()

/**
 * `$request->merge(['is_open' => $request->filled('is_open')])`: whatever text was sent is made a flag, "false" too. What
 * wasn't read before is the program's own.
 */
const merge: Native = ({ tracer, args: [more], self }) => {
  const holder = tracer.contract[hasBody(tracer) ? 'body' : 'query']
  const { members, written } = holder
  noteMerged(holder, more)
  for (const [name, value] of tracer.isCertain ? membersOf(more) : [])
    if (!members.has(name) && !allOf(value).some((one) => askedFor.has(one))) written.set(name, value)
  for (const [name, value] of membersOf(more))
    if (allOf(value).some((one) => askedFor.get(one) === name)) {
      const sent = inputNamed(tracer, name)
      if (sent.is !== 'input') continue
      sent.input.becomes({ type: 'string' })
      sent.input.isDeclared = true
    }
  return self
}

/** @param at where the status stands: `abort_if($isClosed, 403)` */
const aborting =
  (at: number): Native =>
  ({ tracer, args }) => {
    const status = statusOf(args[at])
    if (status) tracer.contract.replies.push({ status })
    return unknown
  }

/** What both the request itself and the facades for it can do. */
const reads: Record<string, Native> = {
  ...each('all except input get post json', input),
  ...each('has filled hasFile', (({ tracer, args: [name] }) => {
    // `?all` may only have to be there.
    const said = plainTextOf(name)
    if (said !== undefined && !hasBody(tracer)) tracer.contract.query.get(said)
    const isThere = shaped({ type: 'boolean' })
    if (said !== undefined) askedFor.set(isThere, said)
    return isThere
  }) as Native),
  only: ({ tracer, args }) =>
    object(
      listOfTexts(list(args.flatMap((one) => (one.is === 'list' ? one.items : [one])))).map((name) => [
        name,
        inputNamed(tracer, name),
      ]),
    ),
  query: ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    const found: Value = {
      is: 'input',
      input: name === undefined ? tracer.contract.query : tracer.contract.query.get(name),
    }
    countedAs(found, args[1])
    return found
  },
}

const readFrom =
  (part: 'header' | 'cookie'): Native =>
  ({ tracer, args }) => {
    const name = plainTextOf(args[0])
    return name ? { is: 'input', input: tracer.contract[part].get(name) } : unknown
  }

/** What handlers call to read a request and to answer it. */
export const handlerCalls: Record<string, Native> = {
  ...methodsOf(['laravel.Request', 'Request', 'Input', 'Binput'], reads),
  ...methodsOf(['laravel.Request'], {
    merge,
    validate,
    validateWithBag: (call) => validate({ ...call, args: call.args.slice(1) }),
    ...each('validated safe', ((call) => {
      const { schema, takesMore } = call.tracer.contract.body
      return call.args.length === 0 && schema && takesMore ? shaped(schema) : input(call)
    }) as Native),
    string: typedInput({ type: 'string' }),
    integer: typedInput({ type: 'integer' }),
    float: typedInput({ type: 'number' }),
    boolean: typedInput({ type: 'boolean' }),
    date: typedInput(format('date')),
    enum: (call) => {
      const type = oneOf(call.args[1])
      const schema = type.is === 'type' ? schemasOf(call.tracer).ofValue(type) : { type: 'string' }
      return typedInput(schema)(call)
    },
    ...each('array collect', typedInput({ type: 'array' })),
    header: readFrom('header'),
    cookie: readFrom('cookie'),
    bearerToken: ({ tracer }) => {
      tracer.contract.signedIn('bearerAuth')
      return unknown
    },
    file: ({ tracer, args }) => {
      tracer.contract.bodyTypes.delete('application/json')
      tracer.contract.bodyAs('multipart/form-data').get(plainTextOf(args[0]) ?? 'file').schema = binary
      return shaped(binary)
    },
    getContent: ({ tracer }) => ({ is: 'input', input: tracer.contract.bodyAs('application/json') }),
    // `$request->owner()`, which the program's own request can do
    '*': ({ tracer, self, args, data, module }) => {
      const type = requestType(self, tracer)
      const method = type && allMethods(tracer, type).find(({ code }) => code.name === data)
      return method ? tracer.call({ ...method, ...(self && { self }) }, args, module) : undefined
    },
  }),
  // Rules may hang on it: `switch ($this->method())`.
  ...each('any.method any.getMethod', ({ tracer }: Call) => ({
    is: 'text',
    text: tracer.contract.method,
    isSure: true,
  })),
  'any.isMethod': ({ tracer, args }) => {
    const asked = plainTextOf(args[0])?.toUpperCase()
    return asked === undefined
      ? unknown
      : { is: 'constant', value: asked === tracer.contract.method, isSure: true }
  },
  ...methodsOf(['laravel.Validator'], {
    after: ({ tracer, self = unknown, args, module }) => {
      for (const one of args) tracer.call(one, [self], module)
      return self
    },
    getData: ({ tracer }) => inputNamed(tracer, undefined),
  }),
  ...errorCalls,
  // `collect($request->all())->toArray()`, `$request->json()->all()`
  ...each('input.toArray input.toBase input.all', ({ self }: Call) => self),
  // `$this->validate($request, ['name' => 'required'])`
  ...each('any.validate any.validateWithBag', ((call) => {
    const at = call.args.findIndex((one) => one.is === 'outside' && one.path === 'laravel.Request')
    return at < 0 ? undefined : validate({ ...call, args: call.args.slice(at + 1) })
  }) as Native),
  // `Validator::make($request->all(), …)`; what a handler has put together itself may hold something of a request.
  ...each('Validator.make validator', (({ tracer, args: [data = unknown, rules = unknown] }) => {
    const one = oneOf(data)
    // `foreach ($request->cars as $car)` may have each of them checked.
    const { body, query } = tracer.contract
    if (one.is === 'input' && (one.input === body || one.input === query)) return checkedBy(tracer, rules)
    const schema = schemaOfRules(rules, (table, column) => typeAt(tracer, table, column))
    const asked = listOf(schema.required)
    for (const [name, value] of membersOf(one))
      if (value.is === 'input' && asked.includes(name)) value.input.required ??= true
    return checked(data, schema)
  }) as Native),
  // `request(['email'])` gives that part alone.
  request: (call) =>
    call.args.length === 0
      ? outside('laravel.Request')
      : call.args[0]?.is === 'list'
        ? reads.only!(call)
        : input(call),
  response: (call) =>
    call.args.length + call.named.size > 0 ? response()(call) : outside('laravel.responses'),
  ...methodsOf(['laravel.responses', 'Response', 'ResponseFactory'], {
    json: response('application/json'),
    noContent: ({ args }) => made({ status: statusOf(args[0]) ?? '204' }),
    ...each('download file stream streamDownload', (({ args, named }) => {
      const mediaType = [...args, ...named.values()].map(typeIn).find(Boolean) ?? 'application/octet-stream'
      return made({ value: mediaType === 'text/event-stream' ? unknown : shaped(binary), mediaType })
    }) as Native),
    make: response(),
  }),
  ...each('Excel.download Storage.download Storage.disk().download Storage.response', () =>
    made({ value: shaped(binary), mediaType: 'application/octet-stream' }),
  ),
  // `PDF::loadView('invoice', $data)->setPaper('a4')->download('invoice.pdf')`
  ...each('any.download any.stream any.inline', ({ self }: Call) => {
    const one = oneOf(self)
    return one.is === 'outside' && /^(?:Snappy)?pdf\./i.test(one.path)
      ? made({ value: shaped(binary), mediaType: 'application/pdf' })
      : undefined
  }),
  JsonResponse: response('application/json'),
  Response: response(),
  RedirectResponse: ({ args }) => redirect(statusOf(args[1])),
  ...each('laravel.Response.setStatusCode', (({ self, args }) => {
    const status = statusOf(args[0])
    return made({ ...((self as Outside).data as Made), ...(status && { status }) })
  }) as Native),
  ...methodsOf(['laravel.Response'], {
    // `->header('Content-Type', 'text/calendar')`
    ...each('header withHeaders', (({ self, args: [name, value] }) => {
      const said = plainTextOf(name)
      const mediaType = typeIn(said === undefined ? name : object([[said, value ?? unknown]]))
      return mediaType ? made({ ...((self as Outside).data as Made), mediaType }) : self
    }) as Native),
    cookie: ({ self }) => self,
  }),
  abort: aborting(0),
  ...each('abort_if abort_unless', aborting(1)),
  ...each('any.response', (({ self, tracer }) => {
    const created = self && createdAs(self).at(-1)
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    return made({
      ...(created && { status: created }),
      value: answeredWith(self)
        ? shaped(answeredWith(self)!)
        : typed
          ? shaped(resourceOf(tracer, schemasOf(tracer).ofType(typed), typed))
          : (self ?? unknown),
    })
  }) as Native),
  ...each('redirect back to_route any.redirect', () => made({ status: '302' })),
  ...methodsOf(
    ['Redirect', 'Redirector'],
    each('to route back away action intended guest home', () => made({ status: '302' })),
  ),
  // `redirect()->route('home')->with('success', 'Saved')`, `view('cars')->with('cars', $cars)`
  ...methodsOf(
    ['laravel.Response'],
    each(
      'with withInput withErrors withCookie withFragment to route back away action intended guest home refresh secure signedRoute',
      ({ self }: Call) => self,
    ),
  ),
  // `view('cars')->withCars($cars)`
  'laravel.Response.*': ({ self, data }) => (/^with[A-Z]/.test(String(data)) ? self : undefined),
  // A page for people.
  ...each(
    'view inertia Inertia.render View.make View.first view().make view().first laravel.responses.view Response.view ResponseFactory.view',
    () => page,
  ),
  'laravel.Response.render': ({ self }) => self,
  // `Illuminate\\Contracts\\View\\Factory` makes pages, and another of that name validators.
  'Factory.make': (call) =>
    plainTextOf(call.args[0]) === undefined ? call.tracer.invoke(outside('Validator.make'), call) : page,
}
