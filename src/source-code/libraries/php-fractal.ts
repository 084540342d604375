/*
 * Works out the JSON schema of answers that are built with Fractal. A call that makes a resource
 * or a manager gives an `outside` value whose `data` holds a `Resource` or a `Manager`, and the
 * chained setters write into that same object, so what was set before a closing `toArray`,
 * `jsonSerialize` or `respond` is what these see. They lead to `serialized`, which runs the
 * transformer on one model, lets `withIncludes` add what is included, and then wraps the result as
 * the serializer does. `serialized` and `withIncludes` call each other for included resources,
 * with `depth` as the bound.
 */
import { type JsonObject, listOf, recordOf } from '../../base/record'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { once } from '../program/once'
import {
  allOf,
  isKnown,
  itemsOf,
  type Located,
  list,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../program/values'
import { each, integer, someObject, string } from '../types/basics'
import { holdsUnknown } from '../types/left-open'
import { schemasOf } from '../types/schemas'

// A package that makes answers of models: a transformer says what is shown of each, and a serializer what stands around
// that.

interface Resource {
  of: Value
  isList: boolean
  /**
   * Set by `made` where the list is a paginator, or later by `setPaginator`; it decides whether
   * `meta.pagination` is added.
   */
  isPaged: boolean
  transformer?: Value | undefined
}

interface Manager {
  /**
   * Undefined as long as none was set on this manager; `usualSerializer` then decides by the rest
   * of the program.
   */
  serializer?: Value | undefined
  resource?: Resource | undefined
  /** What is said beside the things themselves: `->addMeta(['total' => 3])` */
  meta?: Value | undefined
}

/**
 * The path has to be tested before `data` is cast, since other `outside` values hold other things
 * there, such as a `Manager`.
 */
const resourceIn = (value: Value | undefined): Resource | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === 'fractal.resource' ? (one.data as Resource) : undefined
}

/**
 * Only the end of the path is compared, so `Paginator` and `LengthAwarePaginator` both count.
 */
const isPage = (value: Value): boolean => {
  const one = oneOf(value)
  return one.is === 'outside' && /Paginator$/.test(one.path)
}

/** Undefined where that can't be told. */
function isMany(value: Value | undefined): boolean | undefined {
  const one = oneOf(value)
  if (one.is === 'list' || isPage(one)) return true
  // An object with neither a type nor a `like` may be a keyed list as well as one thing, so it
  // stays undecided.
  const isThing = one.is === 'instance' || (one.is === 'object' && Boolean(one.type ?? one.like))
  return isThing ? false : undefined
}

/**
 * Takes the arguments in Fractal's order, first the data and then the transformer. A single item
 * is not paged, even if a paginator is given for it.
 */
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

/**
 * Gives the manager itself, not a copy: what `changing` assigns to it is seen by the later calls
 * of the chain.
 */
const managerIn = ({ self }: Pick<Call, 'self'>): Manager | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' && one.path === 'fractal' ? (one.data as Manager) : undefined
}

/** Each of these methods gives back what it was called on. */
const changing =
  (change: (call: Call, before: Manager) => Partial<Manager>): Native =>
  (call) => {
    // On a manager the change is made in place and `self` goes on through the chain. On anything
    // else, such as a class called statically, a new manager is begun and given back.
    const manager = managerIn(call) ?? {}
    Object.assign(manager, change(call, manager))
    return managerIn(call) ? call.self : outside('fractal', { data: manager })
  }

/**
 * The first item stands for all of a list. An empty list has none, so its model is unknown.
 */
const modelOf = (tracer: Tracing, { of, isList }: Resource): Value =>
  (isList ? tracer.itemsOf(of)[0] : of) ?? unknown

const transformerOf = (tracer: Tracing, { transformer }: Resource): Value => {
  const one = oneOf(transformer)
  // A transformer given as a class, `OrderTransformer::class`, is made into an object without
  // arguments; a closure or an object is taken as it is.
  return one.is === 'type' ? oneOf(tracer.call(one, [], one.module)) : one
}

/** What a transformer shows of a model. */
function shownBy(tracer: Tracing, resource: Resource): Value {
  // A closure is called with the model directly, an object through its `transform`. With neither,
  // the result is unknown and `serialized` gives up there.
  const owner = transformerOf(tracer, resource)
  const model = modelOf(tracer, resource)
  if (owner.is === 'function') return tracer.call(owner, [model], owner.scope.module)
  const transform = methodOf(tracer, owner, 'transform')
  return transform ? tracer.call(transform, [model], transform.scope.module) : unknown
}

function methodOf(tracer: Tracing, owner: Value, name: string) {
  const typed = owner.is === 'object' ? owner.type : owner.is === 'instance' ? owner.typed : undefined
  const found = typed ? oneOf(tracer.member(owner, name, typed.module)) : unknown
  return found.is === 'function' ? found : undefined
}

/**
 * In `setSerializer(new \App\Http\ShopSerializer())` this captures `ShopSerializer`, without its
 * namespace. The `g` flag is needed, as `matchAll` throws without it.
 */
const making = /[sS]erializer\s*(?:=|\()\s*new\s+\\?(?:\w+\\)*(\w+)/g

/** The name of the serializer that a program makes, if it is always the same. */
const usualSerializer = once(({ program }: Tracing): string | undefined => {
  const names = program.paths.flatMap((path) => {
    // Only files whose names end in such a word, with or without more letters after it, have their
    // text read; the others add no names.
    const isLikely = /(?:Controller|Service|Provider|Fractal|Transformer)\w*\.php$/.test(path)
    const text = isLikely ? program.excerpt(path, 1, Number.POSITIVE_INFINITY) : ''
    return Array.from(text.matchAll(making), ([, name]) => name!)
  })
  // The set leaves each name once, so ten uses of `ArraySerializer` are still one answer. Two
  // different names give undefined, and none at all gives Fractal's own default.
  const [first = 'DataArraySerializer', ...others] = new Set(names)
  return others.length > 0 ? undefined : first
})

const listed = (items: JsonObject): JsonObject => ({ type: 'array', items })
/**
 * Each property given becomes required, so a schema with optional ones can't be built with this;
 * `withIncludes` makes its own.
 */
const objectOf = (properties: JsonObject): JsonObject => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
})

/** As JSON:API has them. */
function asResource(schema: JsonObject): JsonObject {
  // `id` and `links` move out of the attributes: fields `id`, `name` and `links` become
  // `attributes: { name }` with `id` and `links` beside it. They have to leave `required` too, or
  // the attributes would ask for fields they no longer have.
  const { id: _, links, ...properties } = recordOf(schema.properties)
  const required = listOf(schema.required).filter((name) => name !== 'id' && name !== 'links')
  const attributes = { ...schema, properties, ...(required.length > 0 && { required }) }
  const own = links === undefined ? {} : { links: { type: 'object', additionalProperties: true } }
  return objectOf({ type: string, id: string, attributes, ...own })
}

/** What each serializer makes of one thing, and of a list of them. */
const writes: Record<string, (one: JsonObject, isList: boolean) => JsonObject> = {
  // A single thing stays bare here, while a list still goes under `data`.
  ArraySerializer: (one, isList) => (isList ? objectOf({ data: listed(one) }) : one),
  DataArraySerializer: (one, isList) => objectOf({ data: isList ? listed(one) : one }),
  JsonApiSerializer: (one, isList) => objectOf({ data: isList ? listed(asResource(one)) : asResource(one) }),
}

/**
 * `previous` and `next` are not required within `links`, since the first page has none before it
 * and the last none after it.
 */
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
  // Looks for a class of that name in the program and makes an object of the first one found,
  // without arguments. Where there is none the result is unknown, and `serialized` turns to
  // `writes`.
  const types = name ? tracer.program.defining('php', name).flatMap((one) => one.types.get(name) ?? []) : []
  return types[0] ? oneOf(tracer.call(types[0], [], types[0].module)) : unknown
}

/** So deep things are shown that others include. */
const deepest = 2

/** The names in `$defaultIncludes`, which are always shown, and in `$availableIncludes`, which a request may ask for. */
function includesOf(tracer: Tracing, resource: Resource): { usual: string[]; more: string[] } {
  const owner = transformerOf(tracer, resource)
  const typed = owner.is === 'object' ? owner.type : owner.is === 'instance' ? owner.typed : undefined
  const named = (name: string) =>
    typed ? itemsOf(tracer.member(owner, name, typed.module)).flatMap((one) => plainTextOf(one) ?? []) : []
  return { usual: named('defaultIncludes'), more: named('availableIncludes') }
}

/**
 * In `$data['relations'][$name] = $value` this captures `relations`, the key under which a
 * serializer gathers what is included.
 */
const under = /\['(\w+)'\]\[\$\w+\]\s*=/

/** `includeTasks(Order $order)` of a transformer adds them to each order, mostly beside its own fields. */
function withIncludes(
  tracer: Tracing,
  resource: Resource,
  serializer: Value | undefined,
  own: Value,
  schema: JsonObject,
  depth: number,
): JsonObject {
  const { usual, more } = includesOf(tracer, resource)
  // What a request may ask for is followed only from the outermost resource; below that, just the
  // default includes are.
  const names = depth === 0 ? new Set([...usual, ...more]) : new Set(usual)
  const properties: JsonObject = {}
  // With `deepest` at 2, an order shows its tasks and a task its user, but what the user includes
  // is left out. This also ends the recursion where two transformers include each other.
  for (const name of depth < deepest ? names : []) {
    const called = `include${name.charAt(0).toUpperCase()}${name.slice(1)}`
    const method = methodOf(tracer, transformerOf(tracer, resource), called)
    const made = method && tracer.call(method, [modelOf(tracer, resource)], method.scope.module)
    // A method may have several outcomes, such as null or a resource; the first resource among
    // them is taken.
    const found = allOf(made).flatMap((one) => resourceIn(one) ?? [])[0]
    const value = found ? serialized(tracer, found, serializer, depth + 1) : unknown
    const shown = value.is === 'shaped' ? value.schema : {}
    // Of what only some requests ask for, not all has to be known.
    properties[name] = !usual.includes(name) && holdsUnknown(shown, schemasOf(tracer)) ? someObject : shown
  }
  // The very same object has to be given back here, since `serialized` compares by identity to
  // learn whether anything was added.
  if (Object.keys(properties).length === 0) return schema
  // A serializer with its own `mergeIncludes` may put the includes under one key. That key is read
  // from the method's source text; without a match they stand beside the other fields.
  const merge = methodOf(tracer, own, 'mergeIncludes')
  const [, around] = (merge && under.exec(sourceOf(tracer, merge))) ?? []
  // Only default includes are required. If just available ones exist, the key around them isn't
  // required either.
  const required = Object.keys(properties).filter((name) => usual.includes(name))
  const all = { type: 'object', properties, ...(required.length > 0 && { required }) }
  const whole = schemasOf(tracer).resolved(schema)
  return {
    ...whole,
    properties: { ...recordOf(whole.properties), ...(around ? { [around]: all } : properties) },
    required: [...listOf(whole.required), ...(around ? (required.length > 0 ? [around] : []) : required)],
  }
}

const sourceOf = ({ program }: Tracing, { code, scope }: Located<'function'>): string =>
  program.excerpt(scope.module.path, code.line, code.lastLine)

function serialized(tracer: Tracing, resource: Resource, serializer: Value | undefined, depth = 0): Value {
  const schemas = schemasOf(tracer)
  const shown = shownBy(tracer, resource)
  if (!isKnown(shown)) return unknown
  const { isList, isPaged } = resource
  const given = oneOf(serializer)
  // `ArraySerializer()` loses its brackets to fit the keys of `writes`. If the given serializer
  // isn't such a value, the usual one of the program is taken.
  const name = given.is === 'outside' ? given.path.replace(/\(\)$/, '') : usualSerializer(tracer)
  const own = given.is === 'object' ? given : ownSerializer(tracer, name)
  const method = methodOf(tracer, own, isList ? 'collection' : 'item')
  const alone = schemas.ofValue(shown)
  const schema = withIncludes(tracer, resource, serializer, own, alone, depth)
  // With no includes the traced value goes on as it was, instead of one made again from its
  // schema.
  const full = schema === alone ? shown : shaped(schema)
  // Fractal's `item` and `collection` take a resource key first and the data second.
  const args = [shaped(string), isList ? list([full], true) : full]
  const whole = method
    ? schemas.ofValue(tracer.call(method, args, method.scope.module))
    : writes[name ?? '']?.(schema, isList)
  // Happens where the serializer has no method to trace and `writes` has no entry for its name, as
  // when the program uses several.
  if (!whole) return unknown
  return shaped(isPaged ? withPages(whole) : whole)
}

const answer: Native = (call) => {
  const { resource, serializer, meta } = managerIn(call) ?? {}
  const whole = resource ? serialized(call.tracer, resource, serializer) : unknown
  if (!meta || whole.is !== 'shaped') return whole
  const { properties, required } = whole.schema
  // A paged answer already has a `meta`. With `addMeta(['total' => 3])` the result holds both
  // `pagination` and `total`, and on equal names the added one wins.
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

/**
 * Methods that only give back `self`, such as `parseIncludes`, leave the schema alone: the
 * available includes are shown whatever a request asks for.
 */
export const fractalLibrary: Knowledge = {
  calls: {
    ...each('Item TransformerAbstract.item', resource(false)),
    ...each('Collection TransformerAbstract.collection', resource(true)),
    'fractal.resource.setPaginator': ({ self }) => {
      // The resource itself is changed, so a `createData` that gets it afterwards sees the pages.
      const found = resourceIn(self)
      if (found) found.isPaged = true
      return self
    },
    ...each('Manager Fractal.create', () => outside('fractal', { data: {} })),
    // `fractal($orders, new OrderTransformer())` finds out itself whether these are several.
    fractal: ({ args }) => {
      // Where this can't be told, the manager begins without a resource, and its answer is unknown
      // until `item` or `collection` sets one.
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
