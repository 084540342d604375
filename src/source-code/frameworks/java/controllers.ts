import { isRecord, type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode, Type, TypeCode } from '../../code'
import { jsonText } from '../../libraries/java-json'
import type { Reply } from '../../program/contract'
import { heldBy, wrappedBy } from '../../program/holding'
import type { Tracing } from '../../program/natives'
import { isVague } from '../../program/vague'
import {
  allOf,
  constant,
  eitherOf,
  isKnown,
  type Located,
  plainTextOf,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { handlers } from '../../sign-in/anonymous/ways'
import { signInBy } from '../../sign-in/sign-ins'
import { binary } from '../../types/basics'
import { holdsUnknown, isEmpty, saysOnlyObject } from '../../types/left-open'
import { type Schemas, schemasOf } from '../../types/schemas'
import { noteDocumented } from '../documented-answers'
import { failsAlways } from '../handler-code'
import { Marks } from '../marks'
import type { Reading } from '../routes'
import { adviceGives, areWrapped } from './answer-wraps'
import { resumed } from './async-answers'
import { builtIn, leadsOn } from './built-responses'
import type { Dialect } from './dialect'
import { documentedBy } from './documented'
import { replyToExceptions } from './exceptions'
import { annotated } from './filter-outcomes'
import { argumentFor, forgetUnread } from './handler-arguments'
import { handlerAlone } from './handler-guard'
import { viewsOf, wrapperOf } from './jackson'
import { noteJson } from './json-habits'
import { promisedBy, promisedIn } from './promised-answers'
import { servletResponse } from './servlet-answers'
import { mayCheckLater, noteConstraints } from './validation'
import { namesWriter } from './view-beans'

// Controllers of Java: a class for each part of an API, with marks that say what its methods answer.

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
  annotated.set(tracer, {
    method: code.marks,
    type: type.marks,
    parameters: code.parameters.flatMap((one) => (typeName(one.type) === 'Optional' ? [] : one.marks)),
  })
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
  // `response.setStatus(201); return car`, but that of an error is for some requests alone.
  const hasStatus =
    contract.status !== undefined &&
    !/^[45]/.test(contract.status) &&
    !isNothing(code.returns) &&
    !allOf(value).some((one) => builtIn(one))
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
  const isUsual =
    !marks.find(code, 'ResponseStatus') && mayHaveStatus.test(JSON.stringify(code.returns ?? ''))
  const isOfEvents = /"(?:SseEmitter|ServerSentEvent)"/.test(JSON.stringify(code.returns ?? ''))
  const usualType = dialect.produces(code, type, marks) ?? (isOfEvents ? 'text/event-stream' : undefined)
  // An answer may say its own: `ResponseEntity.ok().contentType(IMAGE_PNG).body(picture)`
  let mediaType = usualType
  const typed = code.returns && !isLater && { type: code.returns, module, bound: method.bound }
  const said = typed && saysMore(tracer, { ...typed, type: answered(typed.type) }) ? typed : undefined
  const isText = said !== undefined && isString(answered(said.type))
  const isVoid = typed && isNothing(typed.type)
  // A page is made of what the method returns.
  const isPage = usualType?.startsWith('text/html') === true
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
    const isWords = /^\s*[^\s{["]/.test(plainTextOf(body) ?? '')
    const isJson = !isPage && mediaType?.includes('json') && held.mediaType === 'text/plain' && !isWords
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
    mediaType = response.mediaType ?? usualType
    if (!body || own === '204' || isVoid || (isNothing && !(isGood && said))) contract.reply(known)
    else contract.reply({ ...known, ...(isGood ? holds(body) : holding(tracer, undefined, body)) })
    isAnswered = true
  }
  mediaType = usualType
  const isFailing = failsAlways(code)
  if (pages.some((one) => namesWriter(tracer, one))) contract.gaps.add('response-unknown')
  else if ((!isAnswered || pages.length > 0) && !(isVoid && isWritten) && !isFailing) {
    const known = hasStatus ? {} : { status, isUsual }
    const nothing = constant(null)
    // `void about()` shows the page of that name.
    const isSentEmpty = isVoid && !isPage && adviceGives(tracer, module, code, nothing) === nothing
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

/** What a method gives as anything else has the status of its framework, whatever people are told. */
const mayHaveStatus =
  /"name":"(?:[\w.]+\.)?(?:ResponseEntity|(?:Mutable)?HttpResponse|RestResponse|ServerResponse|Response|Object|\?)"/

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

/** `void`, `Uni<Void>` */
export const isNothing = (type: Type | undefined): boolean =>
  type !== undefined && /^(?:void|Void|Completable)$/.test(typeName(answered(type)))

/** What an answer holds, and how Spring and its like send it where the method doesn't say that. */
function holding(
  tracer: Tracing,
  said: Typed | undefined,
  value: Value,
): Pick<Reply, 'value' | 'typed' | 'schema' | 'mediaType'> {
  const schemas = schemasOf(tracer)
  const named = said && withNames(schemas, schemas.ofType(said), schemas.ofValue(value))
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

/** `Map.of("token", token)`, also in a list: `Map<String, String>` says less than the names that the code gives. */
function withNames(schemas: Schemas, said: JsonObject, given: JsonObject): JsonObject | undefined {
  const { additionalProperties: each, properties: told, type, items } = schemas.resolved(said)
  const { properties, additionalProperties, ...rest } = schemas.resolved(given)
  if (type === 'array' && rest.type === 'array') {
    const named = withNames(schemas, recordOf(items), recordOf(rest.items))
    return named && { type, items: named }
  }
  if (!isRecord(each) || isEmpty(each) || told) return undefined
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
  const said = scheme && saysScheme.exec(scheme)
  contract.documentedSignIns = said
    ? [signInBy(said[1] ? 'basicAuth' : 'bearerAuth')]
    : (promisedBy(code.marks)?.signIns ?? [])
}
/** Whatever else such a scheme is called, its name doesn't say what to send. */
const saysScheme = /(basic)|bearer|jwt|oauth|open_?id|^auth/i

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

const typeName = (type: Type | undefined) => (type?.is === 'named' ? type.name : '')
