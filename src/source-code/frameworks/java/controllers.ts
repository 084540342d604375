import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import { templateNames } from '../../../openapi/path-template'
import type { Field, FunctionCode, Mark, Parameter, Type, TypeCode } from '../../code'
import { jsonText } from '../../libraries/java-json'
import type { Contract, Reply } from '../../program/contract'
import { heldBy, wrappedBy } from '../../program/holding'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { isVague } from '../../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  type Input,
  isKnown,
  type Located,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  type Typed,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { handlers } from '../../sign-in/anonymous/ways'
import { signInBy } from '../../sign-in/sign-ins'
import { binary, markOf, textArgument } from '../../types/basics'
import { askedIn, sentFor } from '../../types/given'
import { javaLimits } from '../../types/java'
import { holdsUnknown, isEmpty, saysOnlyObject } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import { noteDocumented } from '../documented-answers'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { statusNamed, statusOf } from '../status'
import { adviceGives, areWrapped } from './answer-wraps'
import { resolved, resolverFor } from './argument-resolvers'
import { asyncResponse, resumed } from './async-answers'
import { bindingOf } from './bound-fields'
import { isConverted } from './converters'
import { documentedBy } from './documented'
import { fieldsRead } from './fields-read'
import { annotated } from './filter-outcomes'
import { handlerAlone, isToldErrors } from './handler-guard'
import { noteNumbers, sentInstead, viewsOf, wrapperOf } from './jackson'
import { noteJson, type Usual } from './json-habits'
import { promisedIn } from './promised-answers'
import { servletResponse } from './servlet-answers'
import { groupsChecked, mayCheckLater, noteConstraints } from './validation'

// Controllers of Java: a class for each part of an API, with marks that say what its methods answer.

export interface Argument {
  from: 'path' | 'query' | 'header' | 'cookie' | 'body' | 'form' | 'file' | 'fields' | 'nothing'
  name?: string | undefined
  /** Its name is a constant of a package. */
  isHidden?: boolean
  isOptional?: boolean
  /** Fields of an object that requests can't fill. */
  closed?: readonly string[]
}

/** What an annotation calls a parameter. */
export function nameIn(
  marks: Marks,
  mark: Mark | undefined,
  ...names: string[]
): Pick<Argument, 'name' | 'isHidden'> {
  const name = marks.text(mark, ...names)
  return { name, isHidden: name === undefined && marks.value(mark, ...names) !== undefined }
}

export interface Dialect {
  /** What is posted comes from a form on a page, though an address may have it as well. */
  isOfPages?: true
  /** Where a parameter of a method comes from. */
  argument(parameter: Parameter, marks: Marks, reading: Reading, schema: JsonObject): Argument
  /** The status of an answer that says none. */
  status(reading: Reading, code: FunctionCode, marks: Marks): string
  consumes(code: FunctionCode, type: TypeCode, marks: Marks): string | undefined
  produces(code: FunctionCode, type: TypeCode, marks: Marks): string | undefined
  /** How JSON is written, unless the program says something else. */
  usualJson?(tracer: Tracing, file: string): Usual
}

/** What a builder of responses has gathered. */
export interface Built {
  status?: string
  /** It was given one that isn't known. */
  isUntold?: boolean
  value?: Value
}

export const built = (data: Built): Value => outside('response', { data })
export const builtIn = (value: Value | undefined): Built | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'response' ? (one.data as Built) : undefined
}

/** `"redirect:/cars"` names no page, but where a browser goes on. */
export const leadsOn = (value: Value | undefined): boolean =>
  textOf(value)?.startsWith('redirect:') === true || builtIn(value)?.status === '302'

/** What only the running program knows says nothing of it. */
export const withStatus = (status: string | undefined): Built =>
  status === undefined ? { isUntold: true } : { status }

export function readMethod(
  reading: Reading,
  type: TypeCode,
  method: Located<'function'>,
  dialect: Dialect,
): void {
  const { contract, tracer } = reading
  const { code } = method
  const { module } = method.scope
  const marks = new Marks(tracer, module, type)
  noteJson(tracer, module.path, dialect.usualJson?.(tracer, module.path))
  noteConstraints(tracer)
  noteWords(reading, marks, type, code)
  annotated.set(tracer, { method: code.marks, type: type.marks })
  const consumes = dialect.consumes(code, type, marks)
  const args = code.parameters.map((parameter) =>
    argumentFor(reading, marks, parameter, method, dialect, consumes),
  )
  tracer.thrown = []
  const [replies, wasShown] = [contract.replies.length, contract.isShown]
  contract.isShown = false
  contract.handed.add(servletResponse.path)
  const later: Value[] = []
  resumed.set(tracer, later)
  const returned = tracer.call(method, args, module)
  forgetUnread(contract, code)
  const isLater = later.length > 0
  const value = isLater ? eitherOf(later) : returned
  // `response.setStatus(201); return car`
  const hasStatus =
    contract.status !== undefined && !isNothing(code.returns) && !allOf(value).some((one) => builtIn(one))
  if (!hasStatus) contract.endStatus()
  // It has written its answer, or handed that to code that isn't here.
  const isWritten = contract.replies.length > replies || (args.includes(servletResponse) && contract.isShown)
  contract.isShown = wasShown
  contract.isFollowed = true
  handlers.set(contract, handlerAlone(reading, method))
  describeMap(reading, method, args)
  // Whoever sends a part of something has the whole checked.
  const isPart = contract.method === 'PATCH'
  if (contract.groups?.length === 0 && !isPart && mayCheckLater(reading)) contract.groups = undefined
  const usual = dialect.status(reading, code, marks)
  const status = isLater && usual === '204' ? '200' : usual
  const isUsual = !marks.find(code, 'ResponseStatus')
  const isOfEvents = /"(?:SseEmitter|ServerSentEvent)"/.test(JSON.stringify(code.returns ?? ''))
  const mediaType = dialect.produces(code, type, marks) ?? (isOfEvents ? 'text/event-stream' : undefined)
  const typed = code.returns && !isLater && { type: code.returns, module, bound: method.bound }
  const said = typed && saysMore(tracer, { ...typed, type: answered(typed.type) }) ? typed : undefined
  const isText = said !== undefined && isString(answered(said.type))
  const isVoid = typed && isNothing(typed.type)
  // A page is made of what the method returns.
  const isPage = mediaType?.startsWith('text/html') === true
  const views = viewsOf(tracer, marks, marks.find(code, 'JsonView') ?? marks.find(type, 'JsonView'))
  const holds = (given: Value) => {
    if (!views) return holdsAsSent(given)
    const schemas = schemasOf(tracer)
    schemas.habits.views = views
    const { schema, typed, value, ...rest } = holdsAsSent(given)
    const seen = schema ?? (typed ? schemas.ofType(typed) : schemas.ofValue(value ?? unknown))
    schemas.habits.views = undefined
    return { schema: seen, ...rest }
  }
  const holdsAsSent = (given: Value): Pick<Reply, 'value' | 'typed' | 'schema' | 'mediaType'> => {
    const sent = isPage ? given : adviceGives(tracer, module, code, given)
    return sent === given
      ? holdsItself(given)
      : { ...holding(tracer, undefined, sent ?? unknown), ...(mediaType && { mediaType }) }
  }
  const wrapper = said && wrapperOf(tracer, answered(said.type), module)
  const holdsItself = (body: Value) => {
    if (wrapper === undefined) return holdsAll(body)
    const { schema, typed, value } = holdsAll(body)
    const whole =
      schema ?? (typed ? schemasOf(tracer).ofType(typed) : schemasOf(tracer).ofValue(value ?? unknown))
    const around = { type: 'object', properties: { [wrapper]: whole }, required: [wrapper] }
    return { schema: around, mediaType: mediaType ?? 'application/json' }
  }
  const holdsAll = (body: Value): Pick<Reply, 'value' | 'typed' | 'schema' | 'mediaType'> => {
    const held = isPage
      ? { schema: { type: 'string' } }
      : (textAsJson(tracer, body, isText || !said, mediaType) ?? holding(tracer, said, body))
    // `Multi<String>` is sent as one text.
    const isMany = said && schemasOf(tracer).resolved(schemasOf(tracer).ofType(said)).type === 'array'
    if (mediaType === 'text/plain' && isMany) return { schema: { type: 'string' }, mediaType }
    // The text of some JSON says nothing of what stands in it.
    const isJson = !isPage && mediaType?.includes('json') && held.mediaType === 'text/plain'
    return { ...(isJson ? { value: unknown } : held), ...(mediaType && { mediaType }) }
  }
  let isAnswered = false
  // `if (isNew) return "form"; return "redirect:/cars"`
  const pages = allOf(value).filter((one) => isPage && !builtIn(one) && !leadsOn(one))
  for (const one of allOf(value)) {
    const response = builtIn(one) ?? (isPage && leadsOn(one) ? { status: '302' } : undefined)
    if (!response) continue
    const own = response.status ?? status
    if (response.isUntold) contract.gaps.add('response-schema-unknown')
    const known = { status: own, ...(!response.status && isUsual && { isUsual }) }
    const isGood = own.startsWith('2')
    const body = response.value
    const isNothing = body?.is === 'constant' && body.value === null
    if (!body || own === '204' || isVoid || (isNothing && !(isGood && said))) contract.reply(known)
    else contract.reply({ ...known, ...(isGood ? holds(body) : holding(tracer, undefined, body)) })
    isAnswered = true
  }
  const isFailing = failsAlways(code)
  if ((!isAnswered || pages.length > 0) && !(isVoid && isWritten) && !isFailing) {
    const known = hasStatus ? {} : { status, isUsual }
    const nothing = constant(null)
    const isSentEmpty = isVoid && adviceGives(tracer, module, code, nothing) === nothing
    const body = isVoid ? nothing : typed && isEnvelope(tracer, typed) ? unknown : wrapped(tracer, value)
    contract.reply(isSentEmpty || status === '204' ? known : { ...known, ...holds(body) })
  }
  // `@ResponseExcel List<Car> export()`: a package makes something else of it.
  const isMade = code.marks.some(({ name }) => /^Response(?:Excel|Csv|Pdf|File)$/i.test(name))
  if (isMade || areWrapped(tracer, module.path)) contract.gaps.add('response-schema-unknown')
  replyToExceptions(reading)
  if (isFailing && contract.replies.length === 0) contract.reply({ status: '500' })
  const documented = promisedIn(tracer, code.marks) ?? documentedBy(reading, marks, code)
  if (documented.body && holdsUnknown(schemasOf(tracer).ofInput(contract.body), schemasOf(tracer)))
    contract.body.schema = documented.body
  noteDocumented(contract, schemasOf(tracer), documented.answers)
}

/** `String crash() { throw new IllegalStateException(); }` */
const failsAlways = ({ body }: FunctionCode): boolean =>
  body.at(-1)?.is === 'throw' && !JSON.stringify(body).includes('"is":"return"')

/** What runs before each handler of a controller and reads the request, too: `@ModelAttribute Car car(@PathVariable Long id)` */
export function readBefore(
  reading: Reading,
  type: TypeCode,
  method: Located<'function'>,
  dialect: Dialect,
): void {
  const { module } = method.scope
  const marks = new Marks(reading.tracer, module, type)
  const args = method.code.parameters.map((parameter) =>
    argumentFor(reading, marks, parameter, method, dialect, undefined),
  )
  reading.tracer.call(method, args, module)
}

/** `@RequestBody Map<String, Price> prices`: where the code looks for no names in it, its type says what there is. */
function describeMap(
  { contract }: Reading,
  { code, scope, bound }: Located<'function'>,
  args: readonly Value[],
) {
  const { body } = contract
  const at = args.findIndex((one) => one.is === 'input' && one.input === body)
  const type = code.parameters[at]?.type
  if (typeName(type) !== 'Map' || !type || body.typed) return
  const held = type.is === 'named' ? type.of[1] : undefined
  if (held && !isVague(held))
    for (const one of body.members.values()) one.typed ??= { type: held, module: scope.module, bound }
  if (body.members.size > 0) return
  // Code that wasn't followed may look for names.
  const mayAsk = contract.isUnfinished || body.isPassedOn
  if (held && (!isVague(held) || !mayAsk)) body.typed = { type, module: scope.module, bound }
}

/** `ResponseEntity<List<User>>` answers with a list of users. */
const answered = (type: Type): Type =>
  type.is === 'named' &&
  /^(?:ResponseEntity|HttpEntity|HttpResponse|MutableHttpResponse|Mono|Single|Maybe|CompletableFuture|CompletionStage|Uni|RestResponse|Callable|DeferredResult)$/.test(
    type.name,
  )
    ? type.of[0]
      ? answered(type.of[0])
      : { is: 'unknown' }
    : type

/** `return gson.toJson(cars)`: a text that is sent as JSON holds what it was made of, if that is known. */
function textAsJson(
  tracer: Tracing,
  body: Value,
  isText: boolean,
  mediaType = 'application/json',
): Pick<Reply, 'value' | 'schema' | 'mediaType'> | undefined {
  if (!isText || !mediaType.includes('json')) return undefined
  const written = allOf(body).flatMap((one) => (one.is === 'outside' && one.path === jsonText ? [one] : []))
  if (written.length === 0) return undefined
  const value = eitherOf(written.map(({ data }) => data as Value))
  if (!written.some(({ maker }) => maker === 'gson')) return { value, mediaType }
  // Gson asks no getters for what an object holds.
  const schemas = schemasOf(tracer)
  const { hasOnlyFields = false } = schemas.habits
  schemas.habits.hasOnlyFields = true
  const schema = schemas.ofValue(value)
  schemas.habits.hasOnlyFields = hasOnlyFields
  return { schema, mediaType }
}

const isNothing = (type: Type | undefined): boolean =>
  type !== undefined && /^(?:void|Void|Completable)$/.test(typeName(answered(type)))

/** What an answer holds, and how Spring and its like send it where the method doesn't say that. */
function holding(
  tracer: Tracing,
  said: Typed | undefined,
  value: Value,
): Pick<Reply, 'value' | 'typed' | 'schema' | 'mediaType'> {
  const schemas = schemasOf(tracer)
  const named = said && withNames(schemas, schemas.ofType(said), value)
  if (named) return { schema: named, mediaType: 'application/json' }
  const filled = said ? filling(tracer, said, value) : value
  const isFilled = isKnown(filled) || !said
  const schema = isFilled ? schemas.ofValue(filled) : schemas.ofType(said)
  const { type, format } = schemas.resolved(schema)
  if (type === 'string' && (format === 'binary' || format === 'byte'))
    return { schema: binary, mediaType: 'application/octet-stream' }
  const isText = type === 'string' && format === undefined && !schemas.resolved(schema).enum
  const mediaType = isText ? 'text/plain' : 'application/json'
  return isFilled ? { value: filled, mediaType } : { typed: said, mediaType }
}

const isString = (type: Type) => type.is === 'named' && type.name === 'String'

/** `Map.of("token", token)`: `Map<String, String>` says less than the names that the code gives. */
function withNames(schemas: Schemas, said: JsonObject, value: Value): JsonObject | undefined {
  const { additionalProperties: each, properties: told } = schemas.resolved(said)
  if (!isRecord(each) || isEmpty(each) || told) return undefined
  const { properties, additionalProperties, ...rest } = schemas.resolved(schemas.ofValue(value))
  const names = Object.keys(recordOf(properties))
  if (names.length === 0 || additionalProperties || rest['x-discovery-incomplete']) return undefined
  return { ...rest, properties: Object.fromEntries(names.map((name) => [name, each])) }
}

/** What the code puts into an answer whose type leaves that open: `Result`, `Result<?>`, `Map<String, Object>`. */
function filling(tracer: Tracing, typed: Typed, value: Value): Value {
  const schemas = schemasOf(tracer)
  const said = schemas.ofType(typed)
  const isNone = value.is === 'constant' && value.value === null
  if (isNone || (!holdsUnknown(said, schemas) && !saysOnlyObject(schemas.resolved(said)))) return unknown
  return saysNothing(schemas.ofValue(value)) ? unknown : value
}

/** There is something, or several of them. */
const saysNothing = (schema: JsonObject): boolean =>
  isEmpty(schema) || (schema.type === 'array' && saysNothing(recordOf(schema.items)))

/** `Response` of JAX-RS may hold anything; one of the program's own is a type like others. */
const saysMore = ({ meanings }: Tracing, typed: Typed): boolean =>
  !isVague(typed.type) &&
  !(
    typed.type.is === 'named' &&
    /^(?:Response|ModelAndView|RedirectView|Object|\?)$/.test(typed.type.name) &&
    meanings.of(typed).is !== 'defined'
  )

/** `@Operation(summary = …)` and `@Tag(name = …)` */
function noteWords(reading: Reading, marks: Marks, type: TypeCode, code: FunctionCode): void {
  const { contract } = reading
  const about = marks.find(code, 'Operation', 'ApiOperation')
  contract.summary = marks.text(about, 'summary', 'value') ?? contract.summary
  contract.description = plainTextOf(marks.named(about, 'description'))
  const tag = marks.text(marks.find(type, 'Tag'), 'name')
  if (tag) contract.tags = [tag]
  contract.deprecated = marks.find(code, 'Deprecated') !== undefined
  const scheme = marks.text(
    marks.find(code, 'SecurityRequirement') ?? marks.find(type, 'SecurityRequirement'),
    'name',
  )
  if (scheme) contract.documentedSignIns = [signInBy(/basic/i.test(scheme) ? 'basicAuth' : 'bearerAuth')]
}

function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  method: Located<'function'>,
  dialect: Dialect,
  consumes: string | undefined,
): Value {
  const { contract, tracer } = reading
  const { module } = method.scope
  const typed: Typed | undefined = parameter.type && { type: parameter.type, module, bound: method.bound }
  const resolver = resolverFor(tracer, module.path, parameter)
  if (resolver) {
    if (!resolver.isOfUser) resolved(tracer, resolver)
    return typed ? tracer.instance(typed) : unknown
  }
  const schemas = schemasOf(tracer)
  const written = typed ? schemas.ofType(typed) : {}
  const said = dialect.argument(parameter, marks, reading, written)
  const { name = parameter.name, isOptional } = said
  // Spring takes parameters out of forms, too, and here it takes nothing else.
  const isOfPage = dialect.isOfPages === true && contract.method === 'POST'
  const isForm = said.from === 'query' && (isOfPage || consumes === 'application/x-www-form-urlencoded')
  const from = isForm ? 'form' : said.from
  const isInAddress = isOfText(from) || from === 'fields'
  const schema =
    typed && isInAddress
      ? isConverted(tracer, module.path, typed)
        ? { type: 'string' }
        : schemas.inAddress(typed)
      : written
  const instance = typed ? tracer.instance(typed) : unknown
  const note = (input: Input): Value => {
    const { type: kind, ...rest } = isOfText(from) ? asText(schema, schemas) : schema
    input.schema = {
      ...(kind !== undefined && { type: Array.isArray(kind) ? kind[0] : kind }),
      ...rest,
      ...javaLimits(parameter),
    }
    if (!isOptional) input.required = true
    else if (hasDefault(parameter)) input.required = false
    return instance
  }
  switch (from) {
    case 'path':
    case 'query':
    case 'header':
    case 'cookie':
      if (said.isHidden && from !== 'path') {
        contract.gaps.add(from === 'header' ? 'header-unknown' : 'query-unknown')
        return instance
      }
      // `@RequestParam Map<String, String> all` has whatever comes: asked for is what the code takes of it.
      if (said.name === undefined && /Map$|^HttpHeaders$/.test(typeName(parameter.type)))
        return { is: 'input', input: contract[from] }
      return note(contract[from].get(name))
    case 'body': {
      // `@Body("name") String name` is one member of it.
      if (said.name) return note(contract.bodyAs(consumes ?? 'application/json').get(name))
      const isBytes = schema.format === 'byte' || schema.format === 'binary'
      const usual = isBytes ? 'application/octet-stream' : schema.type === 'string' ? 'text/plain' : undefined
      const input = contract.bodyAs(consumes ?? usual ?? 'application/json')
      contract.bodyRequired = !isOptional
      // What may hold anything is known by what the code looks for.
      if (schema.type === 'string' && !schema.enum) {
        // The text of some JSON says nothing of what stands in it.
        if (isBytes || !consumes?.includes('json')) input.schema = isBytes ? binary : schema
        return { is: 'input', input }
      }
      if (
        /^(?:(?:\w*Hash|MultiValue|Multivalued)?Map|JsonNode|ObjectNode|(?:JSON|Json)Object)$/.test(
          typeName(parameter.type),
        )
      )
        return { is: 'input', input }
      if (typed) {
        input.typed = sentInstead(tracer, typed) ?? typed
        noteNumbers(tracer, contract, typed)
      }
      contract.groups = groupsChecked(tracer, marks, parameter)
      return instance
    }
    case 'file':
      if (schema.$ref) contract.groups = groupsChecked(tracer, marks, parameter)
      contract.bodyTypes.delete('application/x-www-form-urlencoded')
      return note(contract.bodyAs('multipart/form-data').get(name))
    case 'form':
      return note(contract.bodyAs(formOf(contract)).get(name))
    case 'fields': {
      const whole = schemas.resolved(schema)
      const properties = Object.entries(recordOf(whole.properties)).map(
        ([name, one]) => [name, sentFor(recordOf(one))] as const,
      )
      // An object with a file comes as a form.
      if (properties.some(([, one]) => one.format === 'binary')) contract.bodyAs('multipart/form-data')
      const isSent = isOfPage || contract.bodyTypes.has('multipart/form-data') || isOfForm(consumes)
      const sent = isSent ? contract.bodyAs(formOf(contract)) : contract.query
      if (properties.length === 0) return note(sent.get(name))
      const binding = typed && bindingOf(tracer, typed)
      const own = new Map<string, string[]>()
      const meaning = typed && tracer.meanings.of(typed)
      const type = meaning?.is === 'defined' ? meaning.code : undefined
      const asked = askedIn(whole, groupsChecked(tracer, marks, parameter))
      for (const [one, property] of properties) {
        if (property.readOnly === true) continue
        const field = type ? fieldBehind(type, one) : one
        if (binding?.isBound(field) === false || said.closed?.includes(field)) continue
        // `/cars/{id}` fills the `id` of an object, too.
        if (templateNames(reading.route.path).includes(field)) {
          contract.path.get(field).schema = property
          continue
        }
        const inner = partsOf(property, schemas)
        for (const [name, part] of inner ?? []) sent.get(`${field}.${name}`).schema = part
        own.set(
          field,
          (inner ?? []).map(([name]) => `${field}.${name}`),
        )
        if (inner) continue
        own.set(field, [field])
        const input = sent.get(field)
        input.schema = property
        const isNeeded = asked.includes(one) || binding?.isNeeded(field)
        if (isNeeded && !isToldErrors(method.code, parameter)) input.required = true
      }
      filled.set(contract, [...(filled.get(contract) ?? []), { parameter, sent, names: own }])
      return instance
    }
    default: {
      const name = typeName(parameter.type)
      if (name === 'AsyncResponse') return asyncResponse
      return name === 'HttpServletResponse' ? servletResponse : instance
    }
  }
}

/** Objects that a request has filled field by field, with what each field is called there. */
const filled = new WeakMap<Contract, { parameter: Parameter; sent: Input; names: Map<string, string[]> }[]>()

/** Takes out fields that a handler never looks at. */
function forgetUnread(contract: Contract, code: FunctionCode): void {
  const kept = new Set<string>()
  const dropped: [Input, string][] = []
  for (const { parameter, sent, names } of filled.get(contract) ?? []) {
    const read = fieldsRead(contract, code, parameter)
    const fields = new Set([...names.keys()].map((one) => one.toLowerCase()))
    // What is no field may look at any.
    const isAll = !read || [...read].some((one) => !fields.has(one))
    for (const [field, all] of names)
      for (const name of all)
        if (isAll || read.has(field.toLowerCase()) || sent.get(name).required) kept.add(name)
        else dropped.push([sent, name])
  }
  for (const [sent, name] of dropped) if (!kept.has(name)) sent.members.delete(name)
}

const isOfForm = (consumes: string | undefined) => /form/.test(consumes ?? '')

const formOf = ({ bodyTypes }: Reading['contract']): string =>
  bodyTypes.has('multipart/form-data') ? 'multipart/form-data' : 'application/x-www-form-urlencoded'

/** Addresses say `shop.town` of an object within another; what stands deeper is rarely meant. */
function partsOf(schema: JsonObject, schemas: Schemas): [string, JsonObject][] | undefined {
  const { items, properties } = schemas.resolved(schema)
  const isNested = (one: JsonObject) => {
    const whole = schemas.resolved(one)
    return (whole.properties ?? schemas.resolved(recordOf(whole.items)).properties) !== undefined
  }
  if (!isNested(schema)) return undefined
  return Object.entries(items ? {} : recordOf(properties)).flatMap(([name, one]) => {
    const part = sentFor(recordOf(one))
    return isNested(part) ? [] : [[name, part]]
  })
}

/** Addresses name the fields themselves, whatever Jackson calls them: `car_name` is `?carName=`. */
function fieldBehind({ fields }: TypeCode, name: string): string {
  if (fields.some((one) => one.name === name)) return name
  const plain = (one: string) => one.replace(/[-_]/g, '').toLowerCase()
  const isMeant = ({ name: own, marks }: Field) =>
    plain(own) === plain(name) || textArgument(markOf({ marks }, 'JsonProperty'), 'value') === name
  return fields.find(isMeant)?.name ?? name
}

/** `@RequestParam(defaultValue = "1")`, `@DefaultValue("1")`, `boolean whole` */
const hasDefault = ({ marks, type }: Parameter): boolean =>
  /^[a-z]+$/.test(typeName(type)) ||
  marks.some(({ name, args }) => name === 'DefaultValue' || args.some((one) => one.name === 'defaultValue'))

const isOfText = (from: Argument['from']) => /^(?:path|query|header|cookie)$/.test(from)

/** `@PathParam("name") ShopName name`: an object that is made of a text, there, is sent as that. */
function asText(schema: JsonObject, schemas: Schemas): JsonObject {
  const whole = schemas.resolved(schema)
  const { type, items, properties, allOf, oneOf } = whole
  if (type === 'array') return { type, items: asText(recordOf(items), schemas) }
  return isEmpty(whole) || properties || allOf || oneOf ? { type: 'string' } : schema
}

/**
 * `Responses.orNotFound(user)`: what a helper of a package is given alone is what it answers with. But `client.find(id)`
 * doesn't answer with what it looks for.
 */
function wrapped({ meanings }: Tracing, value: Value): Value {
  const [only, another] = value.is === 'outside' ? (value.args ?? []) : []
  const isData = allOf(only).some((one) =>
    one.is === 'instance' ? meanings.of(one.typed).is === 'defined' : /^(?:object|list)$/.test(one.is),
  )
  return only && isData && !another && value.is === 'outside' && answersWith.test(value.path) ? only : value
}
const answersWith = /ok|success|respon[sd]|result|wrap|json|not_?found|entity|answer|reply|data/i

/** `Response<Car>` of a package has more than the car. */
function isEnvelope({ meanings }: Tracing, typed: Typed): boolean {
  const { type } = typed
  const meaning = meanings.of(typed)
  return (
    type.is === 'named' &&
    type.of.length > 0 &&
    answered(type) === type &&
    meaning.is === 'foreign' &&
    !heldBy(meaning, 'java') &&
    !wrappedBy(meaning)
  )
}

/** Exceptions become answers where their type or an exception handler gives them a status. */
function replyToExceptions({ tracer, contract }: Reading): void {
  for (const error of [...tracer.thrown]) {
    const one = oneOf(error)
    // `class Missing extends WebApplicationException { Missing() { super(NOT_FOUND) } }`
    const built = builtIn(one) ?? builtIn(membersOf(one).get('super'))
    const typed =
      one.is === 'object' || one.is === 'instance' ? (one.is === 'object' ? one.type : one.typed) : undefined
    const meaning = typed && tracer.meanings.of(typed)
    const type = meaning?.is === 'defined' ? meaning : undefined
    const handler = errorsHandled(tracer).get(
      type?.code.name ?? (one.is === 'outside' ? one.path.replace('()', '') : ''),
    )
    const mark = type?.code.marks.find(({ name }) => name === 'ResponseStatus')
    const said = type && mark && statusOf(new Marks(tracer, type.module).value(mark, 'value', 'code'))
    const isAsked = !built?.status && !said && handler?.isTold
    const handled = isAsked ? handler.answer(one) : handler?.usual
    const status =
      built?.status ??
      said ??
      handled?.status ??
      (type ? statusOfBase(tracer, type) : undefined) ??
      (one.is === 'outside' ? statusNamed(one.path.replace('()', '')) : undefined)
    if (!status || contract.replies.some((reply) => reply.status === status)) continue
    const value = handled?.value
    contract.replies.push({ status, ...(value && { value, mediaType: 'application/json' }) })
  }
  tracer.thrown = []
}

/** Those of JAX-RS have the names of their statuses. */
const usualErrors =
  /^(?:BadRequest|Forbidden|InternalServerError|Not(?:Acceptable|Allowed|Authorized|Found|Supported)|ServiceUnavailable)Exception$/

/** `class Taken extends ErrorResponseException { Taken() { super(HttpStatus.CONFLICT) } }`, and those below it */
function statusOfBase(tracer: Tracing, type: Meaning, depth = 0): string | undefined {
  if (type.is !== 'defined' || depth > 5) return undefined
  const { code, module } = type
  const ofPackage = code.bases.map(typeName).find((name) => usualErrors.test(name))
  if (ofPackage && module.code.imports.some(({ from }) => from.endsWith('ws.rs')))
    return statusNamed(ofPackage)
  if (code.bases.some((one) => /^(?:ErrorResponse|ResponseStatus)Exception$/.test(typeName(one)))) {
    const source = tracer.program.excerpt(module.path, code.line, code.lastLine)
    return statusNamed(/\bsuper\(\s*(?:HttpStatus\.)?([A-Z_]+)\b/.exec(source)?.[1] ?? '')
  }
  for (const base of tracer.meanings.bases(type)) {
    const found = statusOfBase(tracer, tracer.meanings.of(base), depth + 1)
    if (found) return found
  }
  return undefined
}

/** What an error is answered with, which may depend on what that says. */
interface Handler {
  usual: Built | undefined
  /** `ResponseEntity.status(error.getStatus())` */
  isTold: boolean
  answer(error: Value): Built | undefined
}

/** `@ExceptionHandler(NotFound.class)`: what an error of that type is answered with. */
const errorsHandled = once((): Map<string, Handler> => new Map())

export function noteHandlers(tracer: Tracing, type: TypeCode, module: Module): void {
  const marks = new Marks(tracer, module)
  const known = errorsHandled(tracer)
  for (const code of type.methods) {
    const mark = marks.find(code, 'ExceptionHandler')
    if (!mark) continue
    const handled = marks.value(mark, 'value', 'exception')
    const names = (handled?.is === 'list' ? handled.items : [handled ?? unknown]).flatMap((one) =>
      one.is === 'type' ? [one.code.name] : one.is === 'outside' ? [typeName(one.types?.[0]?.type)] : [],
    )
    if (names.length === 0) names.push(typeName(code.parameters[0]?.type))
    let isTold = false
    const [parameter] = code.parameters
    const usualError = parameter?.type ? tracer.instance({ type: parameter.type, module }) : unknown
    const answer = (error?: Value): Built | undefined => {
      // Several handlers may have one name: which of them is meant depends on what they are given.
      const errors = parameter ? [error ?? usualError] : []
      const value = tracer.call(methodOf(code, type, module), errors, module)
      const response = allOf(value).map(builtIn).find(Boolean)
      if (!error) isTold = response?.isUntold === true
      const status =
        response?.status ?? statusOf(marks.value(marks.find(code, 'ResponseStatus'), 'value', 'code'))
      const body = response ? response.value : value
      return status ? { status, ...(body && { value: body }) } : undefined
    }
    const usual = answer()
    for (const name of names) if (usual || !known.has(name)) known.set(name, { usual, isTold, answer })
  }
}

const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
