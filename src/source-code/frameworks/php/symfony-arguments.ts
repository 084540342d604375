/*
 * Works out what a controller's parameter holds while a program is traced, and writes into the
 * route's contract what a request brings for it. `argumentFor` tries the signs in a fixed order:
 * an attribute that maps the request, the request object, the current user, an entity behind the
 * address, a path variable of the same name, and at last a class that a resolver fills. The
 * `note…` functions return nothing and speak through the shared `contract`. `noteFetched` and
 * `argumentCalls` belong together too: the first records parameters declared on a method, the
 * second finds them again by name when the code fetches them.
 */
import { recordOf } from '../../../base/record'
import { type FunctionCode, type Mark, named, type Parameter, type TypeCode } from '../../code'
import type { Meaning } from '../../program/meanings'
import type { Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  type Input,
  isFalse,
  isTrue,
  type Module,
  membersOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { binary, each } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { classOf, type Marks } from '../marks'
import { typeOfCondition } from '../path-styles'
import type { Reading } from '../routes'
import { partsOf } from './symfony-parts'

// What controllers are given: parts of the request, entities that stand behind an address, services.

export const variablesIn = (path: string) => [...path.matchAll(/\{!?(\w+)/g)].map(([, name]) => name!)

interface Given {
  reading: Reading
  marks: Marks
  mark: Mark
  parameter: Parameter
  /** What it takes, without null. */
  typed: Typed | undefined
  isOptional: boolean
}

/** `#[MapQueryParameter(name: 'sort_by')]` */
const nameOf = ({ marks, mark, parameter }: Given): string =>
  plainTextOf(marks.named(mark, 'name')) ?? plainTextOf(marks.value(mark)) ?? parameter.name

/**
 * The keys are the names of attributes, and `argumentFor` takes the first mark of a parameter that
 * is among them. Each entry only changes the contract; the value of the argument is chosen
 * afterwards.
 */
const mapped: Record<string, (given: Given) => void> = {
  MapRequestPayload({ reading: { contract }, marks, mark, typed, isOptional }) {
    contract.bodyRequired = !isOptional
    const isForm = plainTextOf(marks.named(mark, 'acceptFormat')) === 'form'
    const body = contract.bodyAs(isForm ? 'application/x-www-form-urlencoded' : 'application/json')
    // A PHP `array` doesn't say what it holds, so the `type` of the attribute goes before the type
    // of the parameter. It keeps its own module, because a class name means something only where
    // it is written.
    const item = marks.named(mark, 'type')
    // `#[MapRequestPayload(type: Order::class)] array $orders`
    if (item?.is === 'type')
      body.typed = { type: { is: 'list', of: named(item.code.name) }, module: item.module }
    else if (typed) body.typed = typed
  },
  MapQueryString({ reading: { contract, tracer }, typed, isOptional }) {
    if (!typed) return
    contract.query.typed = typed
    // The object as a whole can't be marked as optional in a query, so each of its properties is.
    // With `?Filter $filter` and the properties `page` and `sort`, both become inputs that aren't
    // required; without the `?` their own schema decides.
    const schemas = schemasOf(tracer)
    const { properties } = schemas.resolved(schemas.ofType(typed))
    for (const name of isOptional ? Object.keys(recordOf(properties)) : [])
      contract.query.get(name).required = false
  },
  MapQueryParameter(given) {
    const { reading, typed, isOptional } = given
    const input = reading.contract.query.get(nameOf(given))
    // The bare type `array` tells nothing of its items, so they are taken for texts. Without a
    // type, or a schema for it, the input keeps the schema it had.
    const isList = typed?.type.is === 'named' && typed.type.name === 'array'
    const schema = typed && schemasOf(reading.tracer).ofType(typed)
    if (schema) input.schema = isList ? { type: 'array', items: texts } : schema
    input.required = !isOptional
  },
  MapUploadedFile(given) {
    const { reading, typed, isOptional } = given
    const input = reading.contract.bodyAs('multipart/form-data').get(nameOf(given))
    // Anything but a single `UploadedFile`, even a parameter without a type, counts as a list of
    // files. A list isn't required, since it may be empty.
    const isOne = typed?.type.is === 'named' && /UploadedFile$/.test(typed.type.name)
    input.schema = isOne ? binary : { type: 'array', items: binary }
    input.required = isOne && !isOptional
  },
}

/**
 * Returns the value for one parameter and notes in the contract where it comes from. The order of
 * the checks matters: an entity named like a path variable must be met before the plain variable,
 * or its input would get the schema of the whole class instead of that of its key.
 */
export function argumentFor(reading: Reading, marks: Marks, parameter: Parameter, module: Module): Value {
  const { contract, tracer, route } = reading
  const { type: said } = parameter
  const isNullable = said?.is === 'nullable'
  const type = isNullable ? said.of : said
  const typed = type && { type, module }
  const meaning = typed && tracer.meanings.of(typed)
  const instance = typed ? tracer.instance(typed) : unknown
  // `Object.hasOwn` keeps an attribute called `constructor`, say, from matching what each object
  // inherits; the `!` on the lookup below relies on that.
  const mark = parameter.marks.find(({ name }) => Object.hasOwn(mapped, name))
  if (mark) {
    const isOptional = parameter.optional === true || isNullable
    mapped[mark.name]!({ reading, marks, mark, parameter, typed, isOptional })
    return mark.name === 'MapUploadedFile' ? shaped(binary) : instance
  }
  if (meaning?.is === 'foreign' && /Request$/.test(meaning.name)) return outside('symfony.Request')
  if (parameter.marks.some(({ name }) => name === 'CurrentUser')) return instance
  const variables = variablesIn(route.path)
  // Without variables in the path nothing in the address can find an entity, so such a parameter
  // falls through to the resolvers at the end.
  if (meaning?.is === 'defined' && variables.length > 0 && isEntity(meaning.code)) {
    const [variable, field] = mappedIn(marks, parameter, route.path) ?? []
    // `#[VarName('name')] User $user`: a class of the program finds it, by whatever that is.
    const own = parameter.marks.find(({ name }) => name !== 'MapEntity')
    const named = own && plainTextOf(marks.value(own))
    // `?Order $order` is null where there is none, and the code says what is answered then.
    if (!isNullable) contract.replies.push({ status: '404' })
    // A copy carries `mayBeNone`, so the instance that the tracer gave out isn't changed for
    // others who hold it.
    const found = isNullable && instance.is === 'instance' ? { ...instance, mayBeNone: true } : instance
    if (named && variables.includes(named)) {
      if (!contract.path.get(named).isSaid) contract.path.get(named).schema = texts
      return found
    }
    // The parameter's own name wins over `id`. For `Order $order` in `/shops/{id}/orders/{order}`
    // this gives `order`, and the field looked up is `id`.
    const usual = [parameter.name, 'id'].find((one) => variables.includes(one))
    // Used when neither name stands in the path: for `Order $order` in `/orders/{number}` it gives
    // `number`, which then also serves as the name of the field. Variables such as `_locale` are
    // passed over, because they belong to the framework.
    const last = variables.findLast((one) => !one.startsWith('_'))
    // `/rates/{rate}` brings the key of a `Rate $rate`, not its field of that name.
    noteEntity(reading, typed!, variable ?? usual ?? last, variable || !usual ? field : 'id')
    return found
  }
  if (variables.includes(parameter.name)) {
    const input = contract.path.get(parameter.name)
    if (typed && !input.isSaid) input.schema = schemasOf(tracer).ofType(typed)
    // An object of the program's own class stays an instance, so its members can be followed. Any
    // other value is tied to the path input itself, so what the code does with it can be traced
    // back there.
    return meaning?.is === 'defined' ? instance : { is: 'input', input }
  }
  if (meaning?.is === 'defined') noteResolved(reading, typed!, meaning)
  return instance
}

/** An entity is looked up by what stands in the address. */
function noteEntity(
  { contract, tracer }: Reading,
  typed: Typed,
  variable: string | undefined,
  field = variable,
): void {
  // Nothing is noted without a variable, for an input that is already said, or where the type
  // leads to no class.
  const input = variable === undefined ? undefined : contract.path.get(variable)
  const entity = classOf(tracer, tracer.instance(typed))
  if (!input || input.isSaid || !entity) return
  const parts = partsOf(tracer, entity)
  // A field that the entity doesn't have falls back to `id`; if that is missing too, the input
  // stays as it was.
  const part = parts.find(({ name }) => name === field) ?? parts.find(({ name }) => name === 'id')
  const schemas = part?.types.map((one) => schemasOf(tracer).ofType(one)) ?? []
  // A schema may give one type or a list of them, and the first entry counts: `['integer',
  // 'null']` becomes `integer`. The path needs just this plain type, not the rest of the field's
  // schema.
  const type = schemas.map((one) => [one.type].flat()[0]).find((one) => typeof one === 'string')
  if (type !== undefined) input.schema = { type }
}

/**
 * A variable, and the field for it: `#[MapEntity(mapping: ['username' => 'email'])]`, `#[MapEntity(id: 'order_id')]`, or
 * `{number:order}` in the path
 */
function mappedIn(
  marks: Marks,
  { name, marks: own }: Parameter,
  path: string,
): [variable: string, field?: string] | undefined {
  // Three ways of saying it are tried in turn, and the first that can be read wins: `id`, then the
  // first pair of `mapping`, then the path itself.
  const mark = own.find(({ name }) => name === 'MapEntity')
  const id = plainTextOf(marks.named(mark, 'id'))
  if (id) return [id, 'id']
  const [first] = membersOf(marks.named(mark, 'mapping'))
  if (first) return [first[0], plainTextOf(first[1]) ?? first[0]]
  // `{number:order}` matches as `number`, `order` and nothing, so for `$order` both variable and
  // field are `number`. `{number:order.code}` gives the variable `number` and the field `code`.
  const [, variable, field = variable] =
    [...path.matchAll(/\{!?(\w+):(\w+)(?:\.(\w+))?/g)]
      .map(([, from, to, by]) => [to, from, by] as const)
      .find(([to]) => to === name) ?? []
  return variable === undefined ? undefined : [variable, field]
}

const isEntity = ({ marks }: TypeCode) => marks.some(({ name }) => /^(?:Entity|Document)$/.test(name))

/** Classes of the program that make arguments of requests, by their source text. */
const resolvers = once(({ program }: Tracing): readonly string[] =>
  program.paths.flatMap((path) => {
    // The file name is tested first, so the text of other files isn't fetched at all.
    if (!/(?:Resolver|Converter)\.php$/.test(path)) return []
    const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY)
    // Other interfaces may stand between `implements` and the one looked for, but no `{`, which
    // keeps the match within the head of the class.
    return /implements\s[^{]*\b(?:(?:Argument)?ValueResolver|ParamConverter)Interface\b/.test(source)
      ? [source]
      : []
  }),
)

/** `class DtoResolver implements ValueResolverInterface` fills all that are a `RequestDto`. */
function noteResolved(
  { contract, tracer }: Reading,
  typed: Typed,
  { code }: Meaning & { is: 'defined' },
): void {
  // Resolvers often test for a base instead of the class itself. For `class OrderDto implements
  // RequestDto` the names are `OrderDto` and `RequestDto`, so a resolver with `instanceof
  // RequestDto` is found. Only the bases that the class names itself are tried.
  const names = [code.name, ...code.bases.flatMap((one) => (one.is === 'named' ? one.name : []))]
  const isFor = new RegExp(`\\b(?:${names.join('|')})::class\\b|instanceof\\s+(?:${names.join('|')})\\b`)
  const source = resolvers(tracer).find((one) => isFor.test(one))
  if (!source || code.sort !== 'class') return
  // Where the resolver reads the request's content, its type describes a JSON body, except on a
  // GET route. In all other cases the type is taken for the query.
  const readsBody = /->(?:getContent|toArray|getPayload)\(|->request\b/i.test(source)
  if (readsBody && contract.method !== 'GET') contract.bodyAs('application/json').typed = typed
  else contract.query.typed = typed
}

// ---- Of FOSRestBundle

const places: Record<string, (reading: Reading) => Input> = {
  QueryParam: ({ contract }) => contract.query,
  RequestParam: ({ contract }) => contract.bodyAs('application/json'),
  FileParam: ({ contract }) => contract.bodyAs('multipart/form-data'),
}

/** `#[Rest\QueryParam(name: 'page', requirements: '\d+', default: 1)]`, and bodies that a converter reads */
export function noteFetched(
  reading: Reading,
  marks: Marks,
  { marks: own, parameters }: FunctionCode,
  module: Module,
): void {
  for (const mark of own) {
    if (
      mark.name === 'ParamConverter' &&
      plainTextOf(marks.named(mark, 'converter')) === 'fos_rest.request_body'
    ) {
      // The converter names the parameter it fills, and the type of that parameter is the type of
      // the body. If no parameter has that name, or it has no type, nothing is noted.
      const type = parameters.find(({ name }) => name === marks.text(mark, 'name'))?.type
      if (type) reading.contract.bodyAs('application/json').typed = { type, module }
    }
    const name = Object.hasOwn(places, mark.name) ? plainTextOf(marks.named(mark, 'name')) : undefined
    if (name === undefined) continue
    const said = (option: string) => marks.named(mark, option)
    const input = places[mark.name]!(reading).get(name)
    const rule = plainTextOf(said('requirements'))
    // A rule on the text, such as `\d+`, may tell a narrower type; without one the input is a
    // text.
    const schema = mark.name === 'FileParam' ? binary : (typeOfCondition(rule ?? '') ?? texts)
    input.schema = isTrue(said('map')) ? { type: 'array', items: schema } : schema
    // A `QueryParam` is strict only when told so, the other two unless told otherwise. So
    // `QueryParam(name: 'page')` isn't required, while `RequestParam(name: 'email')` is, as long
    // as it has no default and isn't nullable.
    const isStrict = mark.name === 'QueryParam' ? isTrue(said('strict')) : !isFalse(said('strict'))
    input.required = isStrict && !said('default') && !isTrue(said('nullable'))
  }
}

const fetch: Native = ({ tracer: { contract }, args }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return undefined
  // The body is asked first, and only for names already declared there, which needs `noteFetched`
  // to have run before. Any other name becomes an input of the query.
  const holder = contract.body.members.has(name) ? contract.body : contract.query
  return { is: 'input', input: holder.get(name) }
}

export const argumentCalls: Record<string, Native> = each('ParamFetcherInterface.get ParamFetcher.get', fetch)
