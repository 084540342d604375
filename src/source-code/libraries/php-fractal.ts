import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { once } from '../program/once'
import { isKnown, list, oneOf, outside, shaped, unknown, type Value } from '../program/values'
import { each, integer, string } from '../types/basics'
import { schemasOf } from '../types/schemas'

// A package that makes answers of models: a transformer says what is shown of each, and a serializer what stands around
// that.

interface Resource {
  of: Value
  isList: boolean
  isPaged: boolean
  transformer?: Value | undefined
}

interface Manager {
  serializer?: Value | undefined
  resource?: Resource | undefined
  /** What is said beside the things themselves: `->addMeta(['total' => 3])` */
  meta?: Value | undefined
}

const resourceIn = (value: Value | undefined): Resource | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'fractal.resource' ? (one.data as Resource) : undefined
}

const isPage = (value: Value): boolean => {
  const one = oneOf(value)
  return one.is === 'outside' && /Paginator$/.test(one.path)
}

/** Undefined where that can't be told. */
function isMany(value: Value | undefined): boolean | undefined {
  const one = oneOf(value)
  if (one.is === 'list' || isPage(one)) return true
  const isThing = one.is === 'instance' || (one.is === 'object' && Boolean(one.type ?? one.like))
  return isThing ? false : undefined
}

const made = ([of = unknown, transformer]: readonly Value[], isList: boolean): Resource => ({
  of,
  isList,
  isPaged: isList && isPage(of),
  transformer,
})

/** `new Collection($orders, new OrderTransformer())`; others have collections, too. */
const resource =
  (isList: boolean): Native =>
  ({ args }) =>
    args.length > 1 ? outside('fractal.resource', { data: made(args, isList) }) : args[0]

const managerIn = ({ self }: Pick<Call, 'self'>): Manager | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' && one.path === 'fractal' ? (one.data as Manager) : undefined
}

/** Each of these methods gives back what it was called on. */
const changing =
  (change: (call: Call, before: Manager) => Partial<Manager>): Native =>
  (call) => {
    const manager = managerIn(call) ?? {}
    Object.assign(manager, change(call, manager))
    return managerIn(call) ? call.self : outside('fractal', { data: manager })
  }

/** What a transformer shows of a model. */
function shownBy(tracer: Tracing, { of, isList, transformer }: Resource): Value {
  const one = oneOf(transformer)
  const [model = unknown] = isList ? tracer.itemsOf(of) : [of]
  if (one.is === 'function') return tracer.call(one, [model], one.scope.module)
  const owner = one.is === 'type' ? oneOf(tracer.call(one, [], one.module)) : one
  const transform = methodOf(tracer, owner, 'transform')
  return transform ? tracer.call(transform, [model], transform.scope.module) : unknown
}

function methodOf(tracer: Tracing, owner: Value, name: string) {
  const typed = owner.is === 'object' ? owner.type : owner.is === 'instance' ? owner.typed : undefined
  const found = typed ? oneOf(tracer.member(owner, name, typed.module)) : unknown
  return found.is === 'function' ? found : undefined
}

const making = /[sS]erializer\s*(?:=|\()\s*new\s+\\?(?:\w+\\)*(\w+)/g

/** The name of the serializer that a program makes, if it is always the same. */
const usualSerializer = once(({ program }: Tracing): string | undefined => {
  const names = program.paths.flatMap((path) => {
    const isLikely = /(?:Controller|Service|Provider|Fractal|Transformer)\w*\.php$/.test(path)
    const text = isLikely ? program.excerpt(path, 1, Number.POSITIVE_INFINITY) : ''
    return Array.from(text.matchAll(making), ([, name]) => name!)
  })
  const [first = 'DataArraySerializer', ...others] = new Set(names)
  return others.length > 0 ? undefined : first
})

const listed = (items: JsonObject): JsonObject => ({ type: 'array', items })
const objectOf = (properties: JsonObject): JsonObject => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
})

/** As JSON:API has them. */
function asResource(schema: JsonObject): JsonObject {
  const { id: _, links, ...properties } = recordOf(schema.properties)
  const required = listOf(schema.required).filter((name) => name !== 'id' && name !== 'links')
  const attributes = { ...schema, properties, ...(required.length > 0 && { required }) }
  const own = links === undefined ? {} : { links: { type: 'object', additionalProperties: true } }
  return objectOf({ type: string, id: string, attributes, ...own })
}

/** What each serializer makes of one thing, and of a list of them. */
const writes: Record<string, (one: JsonObject, isList: boolean) => JsonObject> = {
  ArraySerializer: (one, isList) => (isList ? objectOf({ data: listed(one) }) : one),
  DataArraySerializer: (one, isList) => objectOf({ data: isList ? listed(one) : one }),
  JsonApiSerializer: (one, isList) => objectOf({ data: isList ? listed(asResource(one)) : asResource(one) }),
}

const pages = objectOf({
  pagination: objectOf({
    ...each('total count per_page current_page total_pages', integer),
    links: { type: 'object', properties: each('previous next', string) },
  }),
})

/** Pages have their numbers beside them. */
const withPages = (schema: JsonObject): JsonObject => ({
  ...schema,
  properties: { ...recordOf(schema.properties), meta: pages },
  required: [...listOf(schema.required), 'meta'],
})

/** `class ShopSerializer extends ArraySerializer` */
function ownSerializer(tracer: Tracing, name: string | undefined): Value {
  const types = name ? tracer.program.defining('php', name).flatMap((one) => one.types.get(name) ?? []) : []
  return types[0] ? oneOf(tracer.call(types[0], [], types[0].module)) : unknown
}

function serialized(tracer: Tracing, resource: Resource, serializer: Value | undefined): Value {
  const schemas = schemasOf(tracer)
  const shown = shownBy(tracer, resource)
  if (!isKnown(shown)) return unknown
  const { isList, isPaged } = resource
  const given = oneOf(serializer)
  const name = given.is === 'outside' ? given.path.replace(/\(\)$/, '') : usualSerializer(tracer)
  const own = given.is === 'object' ? given : ownSerializer(tracer, name)
  const method = methodOf(tracer, own, isList ? 'collection' : 'item')
  const args = [shaped(string), isList ? list([shown], true) : shown]
  const whole = method
    ? schemas.ofValue(tracer.call(method, args, method.scope.module))
    : writes[name ?? '']?.(schemas.ofValue(shown), isList)
  if (!whole) return unknown
  return shaped(isPaged ? withPages(whole) : whole)
}

const answer: Native = (call) => {
  const { resource, serializer, meta } = managerIn(call) ?? {}
  const whole = resource ? serialized(call.tracer, resource, serializer) : unknown
  if (!meta || whole.is !== 'shaped') return whole
  const { properties, required } = whole.schema
  const before = recordOf(recordOf(properties).meta)
  const more = schemasOf(call.tracer).ofValue(meta)
  const all = {
    ...more,
    properties: { ...recordOf(before.properties), ...recordOf(more.properties) },
    required: [...listOf(before.required), ...listOf(more.required)],
  }
  return shaped({
    ...whole.schema,
    properties: { ...recordOf(properties), meta: all },
    required: [...new Set([...listOf(required), 'meta'])],
  })
}

/** `fractal($order, new OrderTransformer())->respond(201)` */
const respond: Native = (call) =>
  call.tracer.invoke(outside('JsonResponse'), { ...call, args: [answer(call) ?? unknown, ...call.args] })

const held = (isList: boolean): Native => changing(({ args }) => ({ resource: made(args, isList) }))

export const fractalLibrary: Knowledge = {
  calls: {
    Item: resource(false),
    Collection: resource(true),
    'fractal.resource.setPaginator': ({ self }) => {
      const found = resourceIn(self)
      if (found) found.isPaged = true
      return self
    },
    ...each('Manager Fractal.create', () => outside('fractal', { data: {} })),
    // `fractal($orders, new OrderTransformer())` finds out itself whether these are several.
    fractal: ({ args }) => {
      const isList = isMany(args[0])
      return outside('fractal', { data: isList === undefined ? {} : { resource: made(args, isList) } })
    },
    ...methodsOf(['fractal', 'Fractal', 'Manager'], {
      ...each(
        'setSerializer serializeWith',
        changing(({ args }) => ({ serializer: args[0] })),
      ),
      item: held(false),
      collection: held(true),
      transformWith: changing(({ args }, { resource = made([], false) }) => ({
        resource: { ...resource, transformer: args[0] },
      })),
      createData: changing(({ args }) => ({ resource: resourceIn(args[0]) })),
      ...each('toArray jsonSerialize', answer),
      respond,
      addMeta: changing(({ args }) => ({ meta: args[0] })),
      ...each(
        'parseIncludes parseExcludes withResourceName limitRecursion paginateWith',
        ({ self }: Call) => self,
      ),
    }),
  },
}
