import { recordOf } from '../../../base/record'
import { templateNames } from '../../../openapi/path-template'
import type { FunctionCode, Type } from '../../code'
import { Contract, type Reply } from '../../program/contract'
import { basicSchema } from '../../program/holding'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { partlyKnown } from '../../program/partly-known'
import { isVague } from '../../program/vague'
import {
  allOf,
  type Input,
  itemsOf,
  type Located,
  oneOf,
  outside,
  type Typed,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { respelled } from '../../types/basics'
import { typeByName } from '../../types/field-names'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import { sourceOf } from '../handler-code'
import { allMethods, classOf } from '../marks'
import { replyToErrors } from '../replies'
import { type Reading, Routers } from '../routes'
import { notePhpDocumented } from './documented'
import { noteHandedOn, watchRequest } from './handed-on'
import { checkedBy, hasBody } from './laravel-checks'
import { noteAnswer, noteGuards, notePermission } from './laravel-guards'
import { buildsOn, finders, foundBy, type Model } from './laravel-models'
import { preparedIn, unprepared } from './laravel-prepared'
import { inputNamed } from './laravel-requests'
import { answerLaravel, isData } from './laravel-responses'
import { mayBeMany } from './laravel-rules'
import { typeAt } from './laravel-tables'

// What a route's handler is given, and what it then says of the operation.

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
  if (told) for (const one of told) contract.reply(one)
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

/** `public function index(): View|RedirectResponse`, where something that isn't here makes the page. */
function toldBy(type: Type | undefined): Partial<Reply>[] | undefined {
  if (type?.is === 'either') {
    const all = type.of.map(toldBy)
    return all.every((one) => one !== undefined) ? all.flat() : undefined
  }
  const name = type?.is === 'named' ? type.name.split('\\').at(-1) : undefined
  if (name === 'void') return [{ status: '200' }]
  if (/^(?:View|Inertia(?:Response)?)$/.test(name ?? ''))
    return [{ schema: { type: 'string' }, mediaType: 'text/html' }]
  return name === 'RedirectResponse' ? [{ status: '302' }] : undefined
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

const isFormRequest = buildsOn(/FormRequest$/)
function noteRules({ tracer }: Reading, model: Model): void {
  const methods = allMethods(tracer, model)
  const find = (name: string) => methods.find(({ code }) => code.name === name)
  const [asking, rules] = [find('authorize'), find('rules')]
  if (asking) notePermission(tracer, asking)
  const preparing = find('prepareForValidation')
  const prepared = preparing ? preparedIn(preparing.code) : unprepared
  // `validationData() { return $this->get('order'); }`: the rules hold for that part alone.
  const narrowing = find('validationData')
  const [, part] =
    /->(?:get|input|post|json)\(\s*['"](\w+)['"]/.exec(narrowing ? sourceOf(tracer, narrowing) : '') ?? []
  if (rules) checkedBy(tracer, tracer.call(rules, [], rules.scope.module), prepared, part)
  // `withValidator($validator)`, and the functions that `after()` lists: they read more of it.
  const validator = outside('laravel.Validator')
  for (const name of ['withValidator', 'after']) {
    const further = find(name)
    const given = further && tracer.call(further, [validator], further.scope.module)
    for (const one of itemsOf(given)) tracer.call(one, [validator], further!.scope.module)
  }
  // `Hash::check($this->input('current_password'), …)`: what people need for this has no rule.
  for (const [, name] of (asking ? sourceOf(tracer, asking) : '').matchAll(
    /\$this->(?:input|post)\(\s*['"](\w+)['"]/g,
  ))
    inputNamed(tracer, name)
}
