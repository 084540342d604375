import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import type { TypeCode } from '../../code'
import {
  type Call,
  type Derived,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../../program/natives'
import { Noted, once } from '../../program/once'
import { heldIfThere, maybeThere, Shape } from '../../program/shape'
import {
  allOf,
  eitherOf,
  instanceOf,
  isKnown,
  type Located,
  list,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, integer } from '../../types/basics'
import { withoutNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import { allMethods, classOf, methodOf } from '../marks'
import { around, createdAs, mark } from './laravel-created'
import { isModel, type Model } from './laravel-models'
import { besideResources, kindOfPage } from './laravel-pages'

// The resources of Laravel: what is shown of models.

/** `toArray()` says what a resource shows of its model: the one of the same name. */
const jsonResource: Derived = (type, _, tracer) => {
  const shown = type.code.methods.find(({ name }) => name === 'toArray')
  const of = modelOf(type, tracer)
  const schema = of ? schemasOf(tracer).resolved(schemasOf(tracer).ofValue(of)) : {}
  if (!shown) return schema
  const method = methodOf(shown, type.code, type.module)
  const model = of?.is === 'type' ? instanceOf(of) : undefined
  const self: Located<'object'> = {
    is: 'object',
    members: new Map(model && [['resource', model]]),
    type: { type: { is: 'named', name: type.code.name, of: [] }, module: type.module },
    // It hands on to its model what it doesn't know itself.
    like: [model ?? shaped(schema)],
  }
  // What is documented above it, the model itself knows better: `@property mixed $id`
  for (const { name, value, hidden } of model ? type.code.fields : []) {
    const known = value || hidden ? unknown : tracer.member(model!, name, type.module)
    if (isKnown(known) && known.is !== 'outside') self.members.set(name, known)
  }
  for (const name of [...conditions.split(' '), ...Object.keys(workedOut)])
    self.members.set(name, outside(`any.${name}`, { self }))
  for (const name of merging.split(' ')) self.members.set(name, outside(`laravel.Shown.${name}`, { self }))
  // `if (!$this->owner) return 'gone'`: whatever it gives, a resource is no text.
  const given = tracer.call({ ...method, self }, [], type.module)
  const parts = allOf(given).filter(({ is }) => is !== 'text')
  return schemasOf(tracer).ofValue(parts.length === allOf(given).length ? given : eitherOf(parts))
}

/** What resources were made of, by their classes: `new BlocklistResource($sender)` */
const shownBy = once((): Map<TypeCode, Value> => new Map())

/** Notes what a resource shows, if the program makes it of something that is known. */
function noteShown(tracer: Tracing, resource: Value, shown: Value | undefined): void {
  const type = oneOf(resource)
  const found = modelIn(tracer, shown)
  const known = shownBy(tracer)
  if (type.is === 'type' && found && !known.has(type.code)) known.set(type.code, found)
}

function modelIn(tracer: Tracing, shown: Value | undefined): Value | undefined {
  const one = oneOf(shown && (heldIfThere(shown) ?? shown))
  const type = classOf(tracer, one)
  if (type) return isModel(tracer, type.code, type.module) ? type : undefined
  return one.is === 'object' && one.like?.length === 1 ? modelIn(tracer, one.like[0]) : undefined
}

/** @param isNamed whether only what its own code says of it counts: one class may show many models */
function modelOf({ code, module }: Located<'type'>, tracer: Tracing, isNamed = false): Value | undefined {
  const above = tracer.program.excerpt(module.path, Math.max(code.line - 15, 1), code.line)
  const [, said] = /@(?:mixin\s+|property(?:-read)?\s+(?=\S+\s+\$resource\b))([\w\\]+)/.exec(above) ?? []
  const told = said && tracer.names.find(module, said, 'type')
  const known = told || (isNamed ? undefined : shownBy(tracer).get(code))
  if (known) return known
  const name = code.name.replace(/(?:Resource|Collection)$/, '')
  // A resource may have the same name as its model: `App\\Http\\Resources\\Auth\\User`.
  const homes = tracer.program
    .defining('php', name)
    .flatMap((other: Module) => other.types.get(name) ?? [])
    .filter((one) => one.code !== code)
  const space = module.code.space.split('\\').at(-1)!
  const isNear = (one: Located<'type'>) => one.module.code.space.endsWith(`\\${space}`)
  const models = homes.filter((one) => isModel(tracer, one.code, one.module))
  return (
    models.find(isNear) ??
    models[0] ??
    homes[0] ??
    modelCalled(tracer, name) ??
    tracer.names.find(module, name, 'type')
  )
}

/** `OrderDetailsResource` shows an `Order`, if nothing is called by more of that name. */
function modelCalled(tracer: Tracing, name: string): Located<'type'> | undefined {
  const shorter = name.replace(/[A-Z][a-z\d]*$/, '')
  if (shorter === name || !shorter) return undefined
  const types = tracer.program.defining('php', shorter).flatMap(({ types }) => types.get(shorter) ?? [])
  return types.find((one) => isModel(tracer, one.code, one.module)) ?? modelCalled(tracer, shorter)
}

/** `(new OrderResource($order))->toArray($request)`: what a resource doesn't know itself, its model does. */
const shownOf: Property = (self, tracer, name) => {
  if (self.is === 'type' || ownMethods.test(name)) return undefined
  const type = classOf(tracer, self)
  const of = type && modelOf(type, tracer)
  if (of?.is !== 'type' || of.code === type?.code) return undefined
  // `$this->sisters()` is something else than `$this->sisters`: one that holds its model asks that itself.
  const hasModel = self.is === 'object' && self.like !== undefined
  if (hasModel && allMethods(tracer, of).some(({ code }) => code.name === name)) return undefined
  const found = name === 'resource' ? instanceOf(of) : tracer.member(instanceOf(of), name, of.module)
  return isKnown(found) ? found : undefined
}
const ownMethods = /^(?:when|unless|merge|attributes$|additional$|re(?:solve|sponse)$|with|to[A-Z]|json)/

const wrapped = (schema: JsonObject, name = 'data'): JsonObject => ({
  type: 'object',
  properties: { [name]: schema },
  required: [name],
})

/** `public static $wrap = 'order'`; null where a class says that it stands alone */
function wrapOf(tracer: Tracing, { code, module }: Model): string | null | undefined {
  const said = code.fields.find(({ name }) => name === '$wrap')?.value
  if (said) return plainTextOf(tracer.evaluate(said, module.scope)) ?? null
  for (const type of code.bases) {
    const base = tracer.meanings.of({ type, module })
    const found = base.is === 'defined' && base.code !== code ? wrapOf(tracer, base) : undefined
    if (found !== undefined) return found
  }
  return undefined
}

/** The program says that no resource is wrapped. */
const standAlone = new Noted<true>()
/** A resource puts what it holds under `data` or what its class says, unless the program says that none does. */
export function resourceOf(tracer: Tracing, schema: JsonObject, typed?: Typed): JsonObject {
  const meaning = typed && tracer.meanings.of(typed)
  const said = meaning?.is === 'defined' ? wrapOf(tracer, meaning) : undefined
  const name = said === undefined && !standAlone.in(tracer) ? 'data' : said
  const beside = meaning?.is === 'defined' ? saidBeside(tracer, meaning) : undefined
  const under = name ?? (beside ? 'data' : undefined)
  // What has such a part already isn't wrapped once more.
  const isWrapped = under && Object.hasOwn(recordOf(schemasOf(tracer).resolved(schema).properties), under)
  const whole = under && !isWrapped ? wrapped(schema, under) : schema
  return beside ? joinedWith(schemasOf(tracer).resolved(whole), beside) : whole
}

/** `with($request)` puts more beside what a resource holds: `return ['meta' => …]`. */
function saidBeside(tracer: Tracing, type: Model): JsonObject | undefined {
  const method = allMethods(tracer, type).find(({ code }) => code.name === 'with')
  if (!method) return undefined
  const schemas = schemasOf(tracer)
  return schemas.resolved(schemas.ofValue(tracer.call(method, [unknown], method.scope.module)))
}

const joinedWith = (one: JsonObject, other: JsonObject): JsonObject => ({
  ...one,
  properties: { ...recordOf(one.properties), ...recordOf(other.properties) },
  required: [...new Set([...listOf(one.required), ...listOf(other.required)])],
})

/** Only where it is the whole answer, a list of resources stands under `data`, with the numbers of its page beside it. */
class Listed extends Shape {
  constructor(
    schema: JsonObject,
    readonly whole: JsonObject,
  ) {
    super(schema)
  }
}

/** What is answered with resources, if that is all. */
export function answeredWith(value: Value | undefined): JsonObject | undefined {
  const one = oneOf(value)
  return one.is === 'outside' && one.data instanceof Listed ? one.data.whole : undefined
}

function listed(
  tracer: Tracing,
  shown: JsonObject,
  of: Value | undefined,
  item: Value,
  typed?: Typed,
): Value {
  const pages = allOf(of ?? unknown).map(kindOfPage)
  const kind = pages.find((one) => one !== undefined)
  const isWrapped = recordOf(schemasOf(tracer).resolved(shown).properties).data !== undefined
  const under = isWrapped ? schemasOf(tracer).resolved(shown) : wrapped(shown)
  const beside = kind ? besideResources(kind) : {}
  const whole = kind
    ? {
        ...under,
        properties: { ...recordOf(under.properties), ...beside },
        // Pages keep their numbers beside it.
        required: pages.includes(undefined) ? ['data'] : ['data', ...Object.keys(beside)],
      }
    : isWrapped
      ? under
      : resourceOf(tracer, shown, typed)
  return outside('laravel.Resources', { data: new Listed(shown, whole), each: item })
}

/** `new OwnerResource($this->whenLoaded('owner'))` is there only if that is. */
const asThereAs = (shown: Value | undefined, made: Value): Value =>
  shown && heldIfThere(shown) ? maybeThere(made) : made

const collection: Native = ({ self = unknown, args, tracer }) => {
  // Before, the tables of models aren't complete.
  if (!tracer.contract.isAnswering) return unknown
  const one = oneOf(self)
  noteShown(tracer, self, tracer.itemsOf(args[0] ?? unknown)[0])
  const item = one.is === 'type' ? instanceOf(one) : unknown
  const shown = listed(tracer, { type: 'array', items: schemasOf(tracer).ofValue(self) }, args[0], item)
  return asThereAs(args[0], shown)
}

/** `class OrderCollection extends ResourceCollection` shows each as `OrderResource` does. */
const ownCollection: Native = ({ self, args, tracer }) => {
  const type = oneOf(self)
  if (type.is !== 'type') return unknown
  const { code, module } = type
  const said = code.fields.find((one) => one.name === 'collects')?.value
  const short = code.name.replace(/Collection$/, '')
  const named = said
    ? classOf(tracer, tracer.evaluate(said, module.scope))
    : [`${short}Resource`, short]
        .flatMap((name) =>
          tracer.program.defining('php', name).flatMap((other) => other.types.get(name) ?? []),
        )
        .find((one) => one.module.code.space === module.code.space)
  const item = named ? instanceOf(named) : (tracer.itemsOf(args[0] ?? unknown)[0] ?? unknown)
  const items = list([item], true)
  const made: Located<'object'> = {
    is: 'object',
    members: new Map<string, Value>([
      ['collection', items],
      ['resource', args[0] ?? unknown],
    ]),
    type: { type: { is: 'named', name: code.name, of: [] }, module },
  }
  const shown = code.methods.find(({ name }) => name === 'toArray')
  const value = shown ? tracer.call({ ...methodOf(shown, code, module), self: made }, [], module) : items
  return listed(tracer, schemasOf(tracer).ofValue(value), args[0], item, made.type)
}

const conditions = 'when unless whenNotNull whenHas whenLoaded whenAppended whenPivotLoaded whenPivotLoadedAs'
/** What queries have worked out of others. */
const workedOut = { whenCounted: integer, whenExistsLoaded: boolean }

/** `$this->when($isAdmin, fn () => $this->mail)`, `$this->whenLoaded('owner')` */
const onCondition: Native = ({ tracer, self, args, module }) => {
  const [first = unknown, then] = args
  const name = then ? undefined : plainTextOf(first)
  const value = then ?? (name === undefined ? first : tracer.member(self ?? unknown, name, module))
  return maybeThere(value.is === 'function' ? tracer.call(value, [], module) : value)
}

const unlessNull: Native = (call) => {
  const found = heldIfThere(onCondition(call) ?? unknown)
  return found?.is === 'shaped' ? maybeThere(shaped(withoutNull(found.schema))) : maybeThere(found ?? unknown)
}

const merging = 'merge mergeWhen mergeUnless'

/** `$this->mergeWhen($isOwner, fn () => ['mail' => $this->mail])` */
const merged = (value: Value | undefined, { tracer, module }: Call): Value => {
  const one = oneOf(value)
  return one.is === 'function' ? oneOf(tracer.call(one, [], module)) : one
}

const mergedOnCondition: Native = (call) => {
  const more = merged(call.args[1], call)
  if (more.is !== 'object') return more
  return { ...more, members: new Map([...more.members].map(([name, one]) => [name, maybeThere(one)])) }
}

/** `->additional(['meta' => …])` puts more beside what is under `data`. */
const additional: Native = ({ self = unknown, args, tracer }: Call) => {
  const schemas = schemasOf(tracer)
  const own = answeredWith(self) ?? schemas.resolved(schemas.ofValue(self))
  const isWhole = answeredWith(self) !== undefined || self.is === 'shaped'
  const whole = isWhole && recordOf(own.properties).data ? own : wrapped(schemas.ofValue(self))
  const properties = { ...recordOf(whole.properties) }
  const more = schemas.resolved(schemas.ofValue(args[0]))
  for (const [name, schema] of Object.entries(recordOf(more.properties))) {
    const before = properties[name]
    const isBoth = isRecord(before) && isRecord(schema) && isRecord(schema.properties)
    properties[name] = isBoth
      ? {
          ...before,
          ...schema,
          properties: { ...recordOf(before.properties), ...recordOf(schema.properties) },
          required: [...new Set([...listOf(before.required), ...listOf(schema.required)])],
        }
      : schema
  }
  const required = [...new Set([...listOf(whole.required), ...listOf(more.required)])]
  return mark(shaped({ ...whole, properties, required }), createdAs(self))
}

export const resources: Knowledge = {
  derived: {
    ...each('JsonResource', jsonResource),
    // Of another package: it names what it shows in lists, and answers with documents of JSON:API.
    ...each('JsonApiResource', () => ({})),
  },
  members: { 'JsonResource.*': shownOf },
  calls: {
    ...methodsOf(['any'], { ...each(conditions, onCondition), whenNotNull: unlessNull }),
    ...Object.fromEntries(
      Object.entries(workedOut).map(([name, schema]): [string, Native] => [
        `any.${name}`,
        (call) => (call.args.length > 1 ? onCondition(call) : maybeThere(shaped(schema))),
      ]),
    ),
    'laravel.Shown.merge': (call) => merged(call.args[0], call),
    ...each('laravel.Shown.mergeWhen laravel.Shown.mergeUnless', mergedOnCondition),
    ...methodsOf(['any', 'shaped'], { additional }),
    ...each('JsonResource.withoutWrapping ResourceCollection.withoutWrapping', (({ tracer }) => {
      standAlone.set(tracer, true)
      return unknown
    }) as Native),
    'JsonResource.collection': collection,
    // `new AnonymousResourceCollection($orders, static::class)`
    ...each('AnonymousResourceCollection AnonymousResourceCollection.new', ((call) =>
      collection({ ...call, self: call.args[1] })) as Native),
    // `parent::toArray($request)`
    'JsonResource.toArray': ({ tracer, self = unknown }) => {
      const own = classOf(tracer, self)
      const type = own && classOf(tracer, modelOf(own, tracer, true))
      return type && isModel(tracer, type.code, type.module)
        ? shaped(schemasOf(tracer).resolved(schemasOf(tracer).ofValue(instanceOf(type))))
        : unknown
    },
    ...each('ResourceCollection.make ResourceCollection.new ResourceCollection', ownCollection),
    // `parent::toArray($request)`
    'ResourceCollection.toArray': ({ tracer, self = unknown, module }) =>
      tracer.member(self, 'collection', module),
    ...each('JsonResource.make JsonResource.new', (({ tracer, self = unknown, args }) => {
      const one = oneOf(self)
      noteShown(tracer, self, args[0])
      return one.is === 'type' ? asThereAs(args[0], around(instanceOf(one), args[0])) : unknown
    }) as Native),
  },
}
