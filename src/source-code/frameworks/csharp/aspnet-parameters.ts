import { type JsonObject, recordOf } from '../../../base/record'
import type { FunctionCode, Parameter, TypeCode } from '../../code'
import { formType } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  type Input,
  type Located,
  type Module,
  outside,
  plainTextOf,
  type Typed,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { binary } from '../../types/basics'
import { withoutNull } from '../../types/combined'
import { csharpName } from '../../types/csharp'
import { isReference } from '../../types/csharp-references'
import { askedIn } from '../../types/given'
import { asNeeded } from '../../types/needed-fields'
import { type Schemas, schemasOf } from '../../types/schemas'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { isStrict, noteAsked, sets } from './aspnet-asked'
import { boundBy, foundBy } from './aspnet-binders'
import { madeOf } from './aspnet-marks'

// Where ASP.NET takes the parameters of a handler from.

/**
 * How classes come of which nothing says that: pages get what a form holds, and what has `[ApiController]` a body
 * whatever the method is. Elsewhere `either` has them in the address or in a body, as the method wants it. Without a
 * controller, they are services where there is no body.
 */
export type Sent = 'form' | 'body' | 'either' | undefined

type Place =
  | 'path'
  | 'query'
  | 'header'
  | 'body'
  | 'form'
  | 'fields'
  | 'parts'
  /** A class reads the request itself. */
  | 'bound'
  /** The same, out of sight. */
  | 'unread'
  | 'raw'
  | 'nothing'

const provided =
  /^(?:HttpContext|HttpRequest|HttpResponse|ClaimsPrincipal|CancellationToken|LinkGenerator|ILogger|IMediator|ISender|IMapper|\w*DbContext|I[A-Z]\w*(?:Service|Repository|Store|Manager|Factory|Client|Validator|Handler|Provider))$/

const adds =
  /\.(?:Try)?Add(?:Keyed)?(?:Singleton|Scoped|Transient|HttpClient|DbContext(?:Pool|Factory)?)(?:<([\w.]+)(?:,\s*([\w.]+))?[^>]*>|\((?:[^(),]+,\s*)?(?:new\s+|typeof\()([\w.]+))/g

/** `services.AddSingleton<CarCache>()`: the program hands these in itself. */
const services = once(({ program }: Tracing): ReadonlySet<string> => {
  return new Set(
    program.paths.flatMap((path) =>
      path.endsWith('.cs')
        ? [...program.excerpt(path, 1, Number.POSITIVE_INFINITY).matchAll(adds)].flatMap(([, ...names]) =>
            names.flatMap((one) => one?.split('.').at(-1) ?? []),
          )
        : [],
    ),
  )
})

const sources: Record<string, Place> = {
  FromRoute: 'path',
  FromQuery: 'query',
  FromHeader: 'header',
  FromForm: 'form',
  FromBody: 'body',
  FromServices: 'nothing',
  FromKeyedServices: 'nothing',
  BindNever: 'nothing',
  AsParameters: 'parts',
}

interface Source {
  place: Place
  /** The name that a request has it by, where an attribute says one. */
  name: string | undefined
}

/** What `[FromHeader(Name = "X-Tenant")]` says, or an attribute of the program's own that builds on such a one. */
export function sourceOf(
  tracer: Tracing,
  marks: Marks,
  { marks: all }: Pick<Parameter, 'marks'>,
): Source | undefined {
  for (const mark of all) {
    const name = plainTextOf(marks.named(mark, 'Name'))
    if (Object.hasOwn(sources, mark.name)) return { place: sources[mark.name]!, name }
    const own = madeOf(tracer, marks, marks.module, mark, /^From\w+Attribute$/)
    const place = own && sources[own.base.replace(/Attribute$/, '')]
    if (place) return { place, name: name ?? plainTextOf(tracer.member(own.made, 'Name', marks.module)) }
  }
  return undefined
}

const isOneValue = ({ type, enum: choices }: JsonObject): boolean =>
  choices !== undefined || /^(?:string|integer|number|boolean)$/.test(`${type}`)

const staticOf = ({ methods }: TypeCode, name: string): FunctionCode | undefined =>
  methods.find((one) => one.name === name && one.fixed)

function placeOf(
  parameter: Parameter,
  marks: Marks,
  reading: Reading,
  schema: JsonObject,
  module: Module,
  sent: Sent,
  isRead: boolean,
): { place: Place; name?: string | undefined } {
  const source = sourceOf(reading.tracer, marks, parameter)
  const binder = parameter.marks.find(({ name }) => name === 'ModelBinder')
  const name =
    source?.name ?? plainTextOf(marks.named(binder ?? marks.find(parameter, 'BindProperty'), 'Name'))
  const { method } = reading.contract
  const whole = recordOf(schemasOf(reading.tracer).resolved(schema))
  const isPlain = isOneValue(whole)
  const own = parameter.type?.is === 'nullable' ? parameter.type.of : parameter.type
  const meaning = own && reading.tracer.meanings.of({ type: own, module })
  const code = meaning?.is === 'defined' ? meaning.code : undefined
  // `static bool TryParse(string text, out Point point)`
  const isParsed = code !== undefined && staticOf(code, 'TryParse') !== undefined
  const isComplex = typeof schema.$ref === 'string' && !isPlain && !isParsed
  const isBound = binder?.args.some((one) => one.name !== 'Name') ?? false
  if (!isRead && (isBound || code?.marks.some((one) => one.name === 'ModelBinder')))
    return { place: 'unread' }
  if (source) return { place: source.place === 'query' && isComplex ? 'fields' : source.place, name }
  const type = parameter.type?.is === 'named' ? parameter.type.name : ''
  const inPath = new RegExp(`\\{\\**${name ?? parameter.name}\\b`, 'i')
  if (inPath.test(writtenPath(reading))) {
    // `Cars/Edit/{id?}`: pages also find it at `Cars/Edit?id=1`, or in a form.
    const isElsewhere = sent === 'form' && isPlain && !inPath.test(reading.path)
    return { place: isElsewhere ? 'query' : 'path' }
  }
  if (provided.test(type) || services(reading.tracer).has(type)) return { place: 'nothing' }
  if (/^(?:Stream|PipeReader)$/.test(type)) return { place: 'raw' }
  if (JSON.stringify(schema).includes('"format":"binary"')) return { place: 'form' }
  if (code && staticOf(code, 'BindAsync')) return { place: 'bound' }
  if (isParsed || (!isComplex && schema.type !== 'array' && schema.type !== 'object'))
    return { place: isParsed || Object.keys(schema).length > 0 ? 'query' : 'nothing', name }
  // Services are handed in, too: they are classes that do things and hold no data.
  const isService = code !== undefined && (code.sort === 'interface' || isDatabase(code))
  if (isService) return { place: 'nothing' }
  if (method === 'DELETE' && sent === 'body' && !isLeftOpen(reading.tracer)) return { place: 'body' }
  if (/^(?:GET|DELETE|HEAD)$/.test(method)) {
    if (schema.type === 'array') return { place: 'query', name }
    return { place: sent === undefined ? 'nothing' : 'fields' }
  }
  return { place: 'body' }
}

/** `[ApiController]` says where all parameters come from, unless the program wants to have them from anywhere. */
const isLeftOpen = sets(/\bSuppressInferBindingSourcesForParameters\s*=\s*true/)

const isDatabase = ({ bases, fields, methods }: TypeCode) =>
  /DbContext/.test(JSON.stringify(bases)) || (methods.length > 0 && fields.every((one) => one.hidden))

/** With what the groups around a route put before it. */
const writtenPath = ({ written, route }: Reading): string => written ?? route.path

const nameInPath = (path: string, name: string): string =>
  new RegExp(`\\{\\**(${name})\\b`, 'i').exec(path)?.[1] ?? name

type Defined = Meaning & { is: 'defined' }

/** The fields of a type and of those that it builds on, as parameters. */
function* partsOf(tracer: Tracing, owner: Defined, depth = 0): Generator<[Parameter, Defined]> {
  for (const { name, type, marks, value, optional, fixed, computed, hidden } of owner.code.fields) {
    const part = {
      name: csharpName(name),
      marks,
      ...(type && { type }),
      ...(value && { value }),
      ...(optional && { optional }),
    }
    if (!fixed && !computed && !hidden) yield [part, owner]
  }
  for (const base of depth < 5 ? tracer.meanings.bases(owner) : []) {
    const above = tracer.meanings.of(base)
    if (above.is === 'defined' && above.code.sort === 'class') yield* partsOf(tracer, above, depth + 1)
  }
}

/** A part of a type as a parameter of its own. */
function notePart(reading: Reading, [part, { module, code, bound }]: [Parameter, Defined], sent: Sent): void {
  argumentFor(reading, new Marks(reading.tracer, module, code), part, { scope: module.scope, bound }, sent)
}

/** `[FromHeader(Name = "X-Tenant")] public string Tenant { get; set; }` of a controller holds for all that it answers. */
export function noteOwnParts(reading: Reading, owner: Located<'type'>, sent: Sent): void {
  const { tracer, contract } = reading
  const isBound = ([part, { module, code }]: [Parameter, Defined]) =>
    /^(?:path|query|header)$/.test(sourceOf(tracer, new Marks(tracer, module, code), part)?.place ?? '') ||
    part.marks.some(
      ({ name, args }) =>
        name === 'BindProperty' &&
        contract.method === 'GET' &&
        args.some((one) => one.name === 'SupportsGet'),
    )
  for (const one of partsOf(tracer, { ...owner, is: 'defined', bound: new Map() })) {
    const [part, of] = one
    // `[BindProperty(SupportsGet = true)] public DateTime Since { get; set; } = DateTime.Today;`
    const isUsual = part.value !== undefined && !(part.value.is === 'constant' && part.value.value === null)
    if (isBound(one)) notePart(reading, [isUsual ? { ...part, optional: true } : part, of], sent)
  }
}

/** What a handler gets for a parameter; where that comes from is noted in the contract. */
export function argumentFor(
  reading: Reading,
  marks: Marks,
  parameter: Parameter,
  { scope: { module }, bound: types }: Pick<Located<'function'>, 'scope' | 'bound'>,
  sent: Sent,
): Value {
  const { contract, tracer } = reading
  const schemas = schemasOf(tracer)
  // `[FromQuery] Filter? filter = null` is read like one that has to come.
  const type = parameter.type?.is === 'nullable' ? parameter.type.of : parameter.type
  const typed: Typed | undefined = type && { type, module, bound: types }
  const usual = typed ? schemas.ofType(typed) : {}
  const meaning = typed && tracer.meanings.of(typed)
  const binder =
    marks.find(parameter, 'ModelBinder') ??
    (meaning?.is === 'defined' ? marks.find(meaning.code, 'ModelBinder') : undefined)
  const bound = boundBy(tracer, binder, schemas.resolved(usual))
  const found = bound === 'as usual' ? undefined : (bound ?? (typed && foundBy(tracer, typed)))
  const schema = found ?? usual
  const { place: said, name = parameter.name } = placeOf(
    parameter,
    marks,
    reading,
    schema,
    module,
    sent,
    bound !== undefined,
  )
  const isPage = sent === 'form'
  const isSent = said === 'body' && isPage && !parameter.marks.some((one) => one.name === 'FromBody')
  const place = isSent ? 'form' : said
  const isNullable = parameter.type?.is === 'nullable'
  const isOptional = parameter.optional || isNullable
  const instance = typed ? tracer.instance(typed) : unknown
  const isMet = ({ type, items }: JsonObject, name: string): boolean => {
    // A missing list or map is read as empty, and controllers read a missing flag as `false` and a number as 0, with which
    // only keys find nothing.
    if (type === 'array' || type === 'object') return recordOf(items).format === binary.format
    if (typed && isReference(tracer, typed)) return !isPage && isStrict(tracer, module) !== false
    if (sent === undefined || sent === 'either') return true
    const isChoice = meaning?.is === 'defined' && meaning.code.sort === 'enum'
    return (
      !isChoice &&
      (!/^(?:boolean|integer|number)$/.test(`${type}`) || (type !== 'boolean' && /id$/i.test(name)))
    )
  }
  const note = (input: Input, own = typed && !found ? schemas.inAddress(typed) : schema): Value => {
    const { type, ...rest } = own
    const isText = meaning?.is === 'defined' && staticOf(meaning.code, 'TryParse') !== undefined
    input.schema = isText
      ? texts
      : { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...rest }
    const isMarked = parameter.marks.some(({ name }) => /^(?:Bind)?Required$/.test(name))
    input.required = parameter.optional
      ? false
      : isMarked || (!isNullable && isMet(own, name) ? true : undefined)
    return instance
  }
  switch (place) {
    case 'path':
      return note(contract.path.get(nameInPath(writtenPath(reading), name)))
    case 'query':
    case 'header':
      return note(contract[place].get(name))
    case 'body':
    case 'form': {
      const only = namesBound(marks, parameter)
      const isForm = place === 'form'
      const fields = JSON.stringify(schemas.resolved(schema))
      const isPlain = isPage && !fields.includes('"format":"binary"')
      if (!isForm) contract.bodyRequired = !isOptional
      const mediaType = isForm ? (isPlain ? formType : 'multipart/form-data') : 'application/json'
      const whole = schemas.resolved(schema)
      if (typed && only) contract.bodyAs(mediaType).schema = partOf(whole, only)
      // The fields of a form are flat: `Owner.Name`.
      else if (
        typed &&
        isForm &&
        Object.values(recordOf(whole.properties)).some((one) => isNested(schemas, one))
      ) {
        noteAsked(tracer, typed, sent === 'body')
        const asked = schemas.resolved(asNeeded(schemas, schema, typed, contract.needed))
        noteFields(reading, asked, partsNamed(tracer, meaning), { into: contract.bodyAs(mediaType) })
      } else if (typed && (!isForm || (schema.$ref && !isOneValue(schemas.resolved(schema)))))
        contract.bodyAs(mediaType).typed = typed
      else if (isForm) {
        // One file makes the whole form one with parts.
        const hasParts =
          JSON.stringify(schema).includes('"format":"binary"') ||
          contract.bodyTypes.has('multipart/form-data')
        if (hasParts) contract.bodyTypes.clear()
        note(contract.bodyAs(hasParts ? 'multipart/form-data' : formType).get(name), schema)
      }
      return instance
    }
    // `[AsParameters] Search search`: each part is a parameter.
    case 'parts':
      if (meaning?.is === 'defined') for (const one of partsOf(tracer, meaning)) notePart(reading, one, sent)
      return instance
    case 'fields': {
      if (typed) noteAsked(tracer, typed, sent === 'body')
      const own = typed ? asNeeded(schemas, schemas.inAddress(typed), typed, contract.needed) : schema
      const isOfQuery = marks.find(parameter, 'FromQuery') !== undefined
      noteFields(reading, schemas.resolved(own), partsNamed(tracer, meaning), { isOfQuery })
      return instance
    }
    // `static ValueTask<Place> BindAsync(HttpContext context)`
    case 'bound': {
      const { code, module } = meaning as Defined
      tracer.call(methodOf(staticOf(code, 'BindAsync')!, code, module), [outside('HttpContext')], module)
      return instance
    }
    case 'unread':
      contract.gaps.add('query-unknown')
      return instance
    case 'raw':
      contract.bodyAs('application/octet-stream').schema = binary
      return unknown
    default:
      return typed ? instance : unknown
  }
}

const isNested = (schemas: Schemas, part: unknown): boolean =>
  schemas.resolved(withoutNull(recordOf(part))).properties !== undefined

/** `[Bind("Name,Price")] Car car` takes no more than these. */
function namesBound(marks: Marks, parameter: Parameter): string[] | undefined {
  const mark = marks.find(parameter, 'Bind')
  const said = mark?.args.filter(({ name }) => !name || name === 'Include') ?? []
  const names = said.flatMap(({ value }) => (value.is === 'text' ? value.value.split(/[,\s]+/) : []))
  return names.length > 0 ? names.map((one) => csharpName(one)) : undefined
}

const partOf = (schema: JsonObject, names: readonly string[]): JsonObject => {
  const required = askedIn(schema).filter((one) => names.includes(`${one}`))
  const kept = Object.entries(recordOf(schema.properties)).filter(([name]) =>
    names.includes(csharpName(name)),
  )
  return { type: 'object', properties: Object.fromEntries(kept), ...(required.length > 0 && { required }) }
}

interface Part {
  name: string
  isHeader: boolean
  isOfPath: boolean
  isNeeded: boolean
  isLeftOut: boolean
  /** What stands for it in a request, if that is no part of its type. */
  schema?: JsonObject | undefined
}

/** `[FromQuery(Name = "page_size")]`, `[BindRequired]` above a property of what a request holds. */
export function partsNamed(tracer: Tracing, meaning: Meaning | undefined): Record<string, Part> {
  if (meaning?.is !== 'defined') return {}
  return Object.fromEntries(
    [...partsOf(tracer, meaning)].reverse().map(([part, { module, code, bound }]): [string, Part] => {
      const marks = new Marks(tracer, module, code)
      const source = sourceOf(tracer, marks, part)
      const own = {
        name: source?.name ?? plainTextOf(marks.named(marks.find(part, 'BindProperty'), 'Name')) ?? part.name,
        isHeader: source?.place === 'header',
        isOfPath: source?.place === 'path',
        isNeeded: marks.find(part, 'BindRequired') !== undefined,
        isLeftOut: marks.find(part, 'BindNever', 'FromServices') !== undefined,
        schema: part.type && foundBy(tracer, { type: part.type, module, bound }),
      }
      return [part.name, own]
    }),
  )
}

interface Holding {
  /** Names what holds these: `range.least` */
  start?: string
  /** Where those go that don't say it: into the address, unless a form has them. */
  into?: { get(name: string): Input }
  /** What holds them is there in each request. */
  isThere?: boolean
  /** `[FromQuery] Search search` finds nothing in the path, unless a field says so. */
  isOfQuery?: boolean
}

/** Each part of a type as an input of its own. */
export function noteFields(
  reading: Reading,
  schema: JsonObject,
  parts: Record<string, Part>,
  { start = '', into = reading.contract.query, isThere = true, isOfQuery = false }: Holding = {},
): void {
  const { contract, tracer } = reading
  const path = writtenPath(reading)
  const asked = new Set(askedIn(schema))
  for (const [own, said] of Object.entries(recordOf(schema.properties))) {
    const {
      name = own,
      isHeader = false,
      isOfPath = false,
      isNeeded = false,
      isLeftOut = false,
      schema: property = recordOf(said),
    } = parts[own] ?? {}
    if (isLeftOut) continue
    const isAsked = isThere && asked.has(own)
    const inner = schemasOf(tracer).resolved(withoutNull(property))
    if (inner.properties && start.split('.').length < 4) {
      noteFields(reading, inner, {}, { start: `${start}${name}.`, into, isThere: isAsked })
      continue
    }
    const inPath = nameInPath(path, name)
    // `search/{page?}` is also an address without it.
    const isNamed = new RegExp(`\\{\\**${inPath}\\b`)
    const isInPath = !start && (isOfPath || !isOfQuery) && isNamed.test(path) && isNamed.test(reading.path)
    const { type, ...more } = property
    const rest = isHeader ? contract.header : into
    const input: Input = isInPath ? contract.path.get(inPath) : rest.get(start + name)
    input.schema = { ...(type !== undefined && { type: Array.isArray(type) ? type[0] : type }), ...more }
    if (isNeeded || isAsked) input.required = true
  }
}
