import { canonicalJson } from '../../../base/canonical-json'
import { type JsonObject, recordOf } from '../../../base/record'
import { documentedView } from '../../libraries/python-spectacular'
import { formType } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  instanceOf,
  type Located,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { integer } from '../../types/basics'
import { askedIn } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { answerWith } from '../answered-value'
import { noteDocumented } from '../documented-answers'
import { followHandlers } from '../follow-handlers'
import { sourceOf } from '../handler-code'
import { allMethods, methodNamed } from '../marks'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'
import { noteAround } from './anonymous/guards'
import { attribute, basesOf, foundBy, typeOf, type View, viewAt } from './django-classes'
import { isFiltering, noteFilters } from './django-filters'
import { ownKey } from './django-models'
import { answerAsUsual } from './django-page-views'
import { paged } from './django-pages'
import { actionMethods, ready, usual } from './django-ready'
import { readPermissions } from './django-sign-in'
import { lookupOf } from './django-urls'
import { responseIn } from './responses'
import { answeredAround, hollow, withDecorators } from './wrapped-handlers'

/** What the serializer of the view that is being read sends. */
export const serializerNow = new Noted<JsonObject>()
/** What a view is asked for: `if self.action == 'list'`. */
export const actionNow = new Noted<string>()

// What a view reads and answers.

export function readOwn(reading: Reading, view: View, method: Located<'function'>): void {
  readPermissions(reading, method.code, view)
  const left = followView(reading, view)
  const { contract } = reading
  if (
    /^(?:POST|PUT|PATCH)$/.test(contract.method) &&
    contract.bodyTypes.size === 0 &&
    readsFirst(reading, view)
  )
    contract.gaps.add('body-unknown')
  if (left === undefined) return
  const action = Object.hasOwn(actionMethods, left) ? left : actionOf(reading, view)
  if (action) actAsUsual(reading, view, action)
  else answerAsUsual(reading, view)
}

/** `def dispatch(self, request): self.input = json.loads(request.body)`, from which its methods take what they need */
const readsFirst = ({ tracer }: Reading, view: View): boolean =>
  allMethods(tracer, view).some(
    (method) =>
      /^(?:setup|dispatch|initial)$/.test(method.code.name) &&
      /\brequest\.(?:body|data|POST)\b/.test(sourceOf(tracer, method)),
  )

/** `def get(self, request): return super().get(request)` of a `ListAPIView` lists things. */
const actionOf = ({ tracer, contract }: Reading, view: View): string | undefined =>
  basesOf(tracer, view)
    .flatMap((base) => usual(ready, base) ?? [])
    .find(([method]) => method === contract.method)?.[1]

/** `return Response(self.filter_queryset(self.get_queryset()).count())` */
function noteUsedFilters(reading: Reading, view: View): void {
  if (isFiltering.in(reading.tracer)) noteFilters(reading, view, recordOf(serializerNow.in(reading.tracer)))
}

/** A serializer may build on what the program makes as it starts: `class Cars(serializer_for(Car))` */
function serializerOf(reading: Reading, view: View, action: string): JsonObject {
  const { tracer } = reading
  const marked = view.code.methods
    .find(({ name }) => name === action)
    ?.marks.find(({ name }) => name === 'action')
  const own = marked?.args.find(({ name }) => name === 'serializer_class')?.value
  const said =
    (own && tracer.evaluate(own, view.module.scope)) ??
    chosenSerializer(reading, view, action) ??
    attribute(tracer, view, 'serializer_class')
  const schemas = schemasOf(reading.tracer)
  const schema = said ? schemas.ofValue(said) : {}
  const type = oneOf(said)
  const isMade = type.is === 'type' && type.code.bases.some(({ is }) => is === 'of-value')
  return isMade ? { ...schemas.resolved(schema), 'x-discovery-incomplete': ['properties'] } : schema
}

/** A view may choose by what is asked of it: `if self.action == 'list'`. */
function chosenSerializer({ tracer, contract }: Reading, view: View, action: string): Value | undefined {
  const method = methodNamed(tracer, view, 'get_serializer_class')
  return method && tracer.call({ ...method, self: viewAt(contract, view, action) }, [], view.module)
}

export function readAction(reading: Reading, view: View, action: string, own?: Located<'function'>): void {
  readPermissions(reading, own?.code, view, action)
  actionNow.set(reading.tracer, action)
  noteKeys(reading, new Map([[lookupOf(reading.tracer, view), view]]))
  const isAlsoUsual = own !== undefined && followView(reading, view) !== undefined
  const { contract } = reading
  // `def update(self, request, pk): raise MethodNotAllowed('PUT')`
  const isShut = own !== undefined && !isAlsoUsual && contract.replies.length > 0
  if (isShut && contract.replies.every(({ status }) => status === '405')) contract.alwaysFails = true
  actAsUsual(reading, view, action, own, isAlsoUsual)
}

/** `def get_serializer(…): if isinstance(data, list): kwargs['many'] = True`: a view may take and make several at once. */
function severalOf({ tracer }: Reading, view: View, schema: JsonObject): JsonObject {
  const own = methodNamed(tracer, view, 'get_serializer')
  const source = own ? sourceOf(tracer, own) : ''
  if (!/['"]many['"]\]\s*=\s*True|\bmany=True/.test(source)) return schema
  const all = { type: 'array', items: schema }
  return /\bisinstance\(/.test(source) ? { anyOf: [schema, all] } : all
}

/** What the framework does for an action, beside or after the method that the view has for it. */
function actAsUsual(
  reading: Reading,
  view: View,
  action: string,
  own?: Located<'function'>,
  isAlsoUsual = true,
): void {
  const { contract } = reading
  const one = serializerOf(reading, view, action)
  const schema = action === 'create' ? severalOf(reading, view, one) : one
  // What it finds things by may stand in the query.
  if ((!own || isAlsoUsual) && contract.method === 'GET') {
    const asked = methodNamed(reading.tracer, view, 'get_queryset')
    if (asked) reading.tracer.call(asked, [], view.module)
  }
  contract.isFollowed = true
  if (own && !isAlsoUsual && takesParts(reading, schema)) {
    // What the view writes into them before they are checked isn't sent.
    contract.gaps.add('body-schema-unknown')
  } else if (takesThing.test(action) && contract.method !== 'GET' && !takesOther(reading, own)) {
    contract.bodyAs('application/json').schema ??=
      action === 'partial_update' ? schemasOf(reading.tracer).partial(schema) : schema
  }
  if (!isAlsoUsual && contract.replies.some(({ status }) => status.startsWith('2'))) return
  if (action === 'destroy') contract.reply({ status: '204' })
  else if (action === 'list') {
    noteFilters(reading, view, schema)
    contract.reply({ status: '200', schema: paged(reading.tracer, view, { type: 'array', items: schema }) })
  } else contract.reply({ status: action === 'create' ? '201' : '200', schema })
  refuseAsUsual(reading, view, action)
}

/** The framework checks what is sent, and looks for what is asked for, before a view has a say. */
function refuseAsUsual({ tracer, contract }: Reading, view: View, action: string): void {
  const isChecked = contract.bodyTypes.size > 0 && !isEmpty(contract.body.schema ?? {})
  if (takesThing.test(action) && isChecked) contract.refuse('400')
  if (!finds.test(action)) return
  // `def get_object(self): return self.request.user`
  const own = methodNamed(tracer, view, 'get_object')
  if (!own || mayMiss.test(sourceOf(tracer, own))) contract.refuse('404')
}

const finds = /^(?:retrieve|update|partial_update|destroy)$/
const mayMiss = /404|NotFound|\bsuper\b|DoesNotExist/

const takesThing = /^(?:create|update|partial_update)$/

/** `lines = request.data['lines']`: what a method reads for itself is the body, unless it leaves the rest to the framework. */
const takesOther = ({ tracer, contract }: Reading, own: Located<'function'> | undefined): boolean => {
  if (!own || contract.body.schema) return false
  const source = sourceOf(tracer, own)
  if (/\bsuper\([^)]*\)\.(?:create|(?:partial_)?update)\(/.test(source)) return false
  return (
    contract.body.members.size > 0 ||
    (contract.bodyTypes.size === 0 && !looksAtBody.test(source.replace(/^[\s\S]*?:[ \t]*\n/, '')))
  )
}

/** `request.data`, or the whole request handed on: its body may be read there. */
const looksAtBody =
  /\brequest\.(?:data|body|POST|FILES|stream)\b|\(\s*request\b|,\s*request\s*[,)]|=\s*(?:self\.)?request\s*[,)]/

/** `self.get_serializer(data=request.data['lines'], many=True)`: the serializer describes a part of the body. */
const takesParts = ({ contract }: Reading, schema: JsonObject): boolean =>
  !contract.body.schema &&
  !isEmpty(schema) &&
  [...contract.body.members.values()].some(
    (part) =>
      part.schema && canonicalJson(recordOf(part.schema.items ?? part.schema)) === canonicalJson(schema),
  )

/** Variables of the path are keys of things, of the types that they have there. */
export function noteKeys(reading: Reading, sets: ReadonlyMap<string, View>): void {
  for (const [name, view] of sets) {
    const key = reading.route.path.includes(`<${name}>`) ? keyOf(reading, view) : undefined
    if (key) reading.contract.path.get(name).schema = key
  }
}

/** `def get_object(self): return self.get_queryset().get(public_key=self.kwargs['pk'])` */
function soughtBy(tracer: Tracing, view: View): string | undefined {
  const method = methodNamed(tracer, view, 'get_object')
  const source = method ? sourceOf(tracer, method) : ''
  return /(?:\.get|get_object_or_404)\((?:[\w.()]+,\s*)?(\w+)=/.exec(source)?.[1]?.replace(/^id$/, 'pk')
}

/** What finds one of the things that a set of views is about. */
function keyOf(reading: Reading, view: View): JsonObject | undefined {
  const { tracer, contract } = reading
  const schemas = schemasOf(tracer)
  const name = soughtBy(tracer, view) ?? plainTextOf(attribute(tracer, view, 'lookup_field')) ?? 'pk'
  const thing = foundBy(tracer, contract, view)
  const meaning = thing?.is === 'instance' ? tracer.meanings.of(thing.typed) : undefined
  if (name === 'pk' && meaning?.is === 'defined') return ownKey(tracer, meaning) ?? integer
  const serializer = thing?.is === 'instance' ? schemas.ofValue(thing) : serializerOf(reading, view, '')
  const { properties } = schemas.resolved(serializer)
  const { readOnly: _, ...key } = recordOf(recordOf(properties)[name === 'pk' ? 'id' : name])
  return Object.keys(key).length > 0 ? key : undefined
}

/** `request.POST['action']` beside `OrderForm(request.POST)`: the form says only a part of what is sent. */
function joinForm({ tracer, contract: { body, bodyTypes, method } }: Reading): void {
  if (!body.schema || !bodyTypes.has(formType) || method === 'GET') return
  const schema = schemasOf(tracer).resolved(body.schema)
  const fields = Object.entries(recordOf(schema.properties))
  const names = new Set(fields.map(([name]) => name))
  if (names.size === 0 || [...body.members.keys()].every((name) => names.has(name))) return
  // What a form sends has no parts: `data.form_class.base_fields` is asked of something else.
  for (const [name, { members }] of [...body.members]) if (members.size > 0) body.members.delete(name)
  const asked = askedIn(schema)
  for (const [name, one] of fields)
    Object.assign(body.get(name), { schema: one, isDeclared: true, required: asked.includes(name) })
  // The form is whom it was handed to.
  Object.assign(body, { schema: undefined, isPassedOn: false })
}

/** What the program's own decorators read and refuse: `if not is_ajax(request): return HttpResponseBadRequest()` */
function followAround(reading: Reading, view: Located<'function'>, args: Value[]): void {
  const { tracer, contract } = reading
  const around = withDecorators(tracer, hollow(view))
  if (!around) return
  noteAround(tracer, around)
  tracer.thrown = []
  const { body, bodyTypes, asksMethod } = contract
  const [types, { size }, { schema, isPassedOn }] = [[...bodyTypes], body.members, body]
  for (const one of answeredAround(tracer.call(around, args, view.scope.module)) ?? []) {
    const response = responseIn(one)
    if (response) contract.reply(response)
  }
  replyToErrors(reading)
  // `if request.method == 'GET': warn(request)`: which methods there are, the view says.
  contract.asksMethod = asksMethod
  // What stands around many views may look into a body that this one has no use for.
  if (contract.method !== 'GET' && body.members.size > size) {
    // What the view hands on as a whole is more than that.
    if (isPassedOn && size === 0) contract.gaps.add('body-schema-unknown')
    return
  }
  // `@checked(OrderSerializer)` says what this very view takes.
  const { properties } = schemasOf(tracer).resolved(body.schema ?? {})
  if (contract.method !== 'GET' && body.schema !== schema && Object.keys(recordOf(properties)).length > 0)
    return
  bodyTypes.clear()
  for (const one of types) bodyTypes.add(one)
  Object.assign(body, { schema, isPassedOn })
}

/** `super.create()`, and `create()` of something that a view builds on */
const handedOn = /^(?:super\.)?(\w+)(?:\(\))?$/

/** Returns what the view leaves to the framework, if it does: `return super().create(request)`, `return self.list(request)`. */
export function followView(reading: Reading, view?: View): string | undefined {
  let left: string | undefined
  const { contract, route } = reading
  const handler = oneOf(route.handlers[0])
  const names = handler.is === 'function' ? handler.code.parameters.map(({ name }) => name) : []
  const start = names[0] === 'request' ? 1 : 0
  const answer = answerWith(contract)
  const action = handler.is === 'function' ? handler.code.name : ''
  actionNow.set(reading.tracer, action)
  isFiltering.set(reading.tracer, undefined)
  if (view) serializerNow.set(reading.tracer, serializerOf(reading, view, action))
  const args = () => [
    ...(start ? [outside('django.Request')] : []),
    ...names.slice(start).map((name): Value => ({ is: 'input', input: contract.path.get(name) })),
  ]
  followHandlers(reading, args, (value) => {
    const [path = '', name = ''] = (value.is === 'outside' && handedOn.exec(value.path)) || []
    if (path.startsWith('super.') || (view && Object.hasOwn(actionMethods, name))) {
      left = name
      return
    }
    // `if isinstance(found, HttpResponse): return found`: a thing of the store is no answer.
    if (value.is === 'instance') return
    // `return show_results(request)`, where that is `Results.as_view()`
    const type = typeOf(reading.tracer, value)
    if (type.is === 'type' && basesOf(reading.tracer, type).some((name) => name.endsWith('View'))) {
      contract.reply({ value: unknown })
      return
    }
    const response = responseIn(value)
    if (response) contract.reply(response)
    else answer(value)
  })
  replyToErrors(reading)
  // Around a method, the view itself comes first.
  const owner = view && handler.is === 'function' ? [handler.self ?? instanceOf(view)] : []
  if (handler.is === 'function') followAround(reading, handler, [...owner, ...args()])
  joinForm(reading)
  if (view) noteUsedFilters(reading, view)
  if (handler.is === 'function') fillFromDocumentation(reading, handler)
  return left
}

/** `@extend_schema(…)` tells what the code leaves open. */
function fillFromDocumentation({ tracer, contract }: Reading, { code, scope }: Located<'function'>): void {
  const { request, responses } = documentedView(tracer, code.marks, scope.module)
  const schemas = schemasOf(tracer)
  const isOpen = contract.bodyTypes.size > 0 && isEmpty(schemas.ofInput(contract.body))
  if (request && isOpen) contract.body.schema = request
  noteDocumented(contract, schemas, responses)
}
