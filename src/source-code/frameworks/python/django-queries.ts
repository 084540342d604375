/*
 * Works out, without running a program, what queries on Django models give; one thing stands for
 * all that a query finds. `Order.objects` is an outside value that holds its model. Methods such
 * as `filter` turn it into a list of one instance, so one table of methods serves both forms along
 * a chain. On the way, values that a client sent are noted with the types of the fields they are
 * compared with. Expressions such as `F('price')` wait as functions until a query hands them its
 * thing.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import type { Argument } from '../../code'
import { Contract } from '../../program/contract'
import {
  type Call,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../../program/natives'
import { once } from '../../program/once'
import { Shape } from '../../program/shape'
import { storedAs } from '../../program/stored'
import {
  asText,
  eitherOf,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  list,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, integer, number, string } from '../../types/basics'
import { allWritten } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { methodNamed } from '../marks'
import { attribute, typeOf } from './django-classes'
import { isFiltering } from './django-filters'

// What the models of Django are asked for: `Order.objects.filter(owner=owner).values('id', 'price')`.

const objects = 'django.objects'
/** All of a model: `Order.objects` */
export const objectsOf = (model: Value): Value => outside(objects, { data: model })

/**
 * As little of a model as lookups need, so that a class found in the program and the defined
 * meaning of a type both fit.
 */
type Model = Pick<Located<'type'>, 'code' | 'module'>

/** What a query goes through, or a manager has. */
function thingIn(self: Value | undefined): Value | undefined {
  // Both forms of a query end here: a manager makes a fresh instance of its model, and a list
  // gives its first item. All else, an empty list too, gives undefined, which callers have to
  // handle.
  const one = oneOf(self)
  if (one.is === 'outside' && one.path === objects) {
    const model = one.data as Value | undefined
    return model?.is === 'type' ? instanceOf(model) : undefined
  }
  return one.is === 'list' ? one.items[0] : undefined
}

function modelIn(tracer: Tracing, thing: Value | undefined): Located<'type'> | undefined {
  // An annotated thing is a new object, so its model is found by way of the thing that it is like.
  const one = thing?.is === 'object' && thing.like?.[0] ? thing.like[0] : thing
  const type = one && typeOf(tracer, one)
  return type?.is === 'type' ? type : undefined
}

/** `price__gte`, `name__icontains`: how a field is compared is no part of another model. */
const compares =
  /^(?:i?(?:exact|contains|startswith|endswith|regex)|[gl]te?|range|date|year|month|day|search|overlap|has_keys?)$/

/** The type of what finds things by this: `filter(owner__name=name, id__in=ids)` */
function kindOf(tracer: Tracing, model: Model, lookup: string): JsonObject | undefined {
  // `owner__id__in` on an order: `owner` is looked up here, `id` remains as the inner path and is
  // asked of the owner's model, and `in` makes an array of that type. With `price__gte` nothing
  // remains inside, so the type of `price` itself counts.
  const [first = '', ...rest] = lookup.split('__')
  const found = tracer.member(instanceOf(model), first === 'pk' ? 'id' : first, model.module)
  // `owner__isnull=True` is compared with a boolean, whatever the type of the field, so this comes
  // before that type is looked for.
  if (rest.includes('isnull')) return boolean
  const inner = rest.filter((one) => one !== 'in' && !compares.test(one))
  const other = found.is === 'outside' ? found.types?.[0] : undefined
  const meaning = other && inner.length > 0 ? tracer.meanings.of(other) : undefined
  const schema =
    inner.length === 0
      ? schemasOf(tracer).ofValue(found)
      : meaning?.is === 'defined'
        ? kindOf(tracer, meaning, inner.join('__'))
        : undefined
  // The inner path has lost its `in` by now, so the array is put around the type once, out here,
  // and not again in the call for the other model.
  return schema && rest.includes('in') ? { type: 'array', items: schema } : schema
}

/** What was sent is of the types of the fields that it is compared with, or put into. */
function noteSent({ tracer, named }: Call, model: Model | undefined): void {
  for (const [name, value] of model ? named : []) {
    // Values that the program makes itself say nothing about a request, so they are passed over.
    if (oneOf(value).is !== 'input') continue
    const schema = kindOf(tracer, model!, name)
    if (schema) storedAs(value, schema)
  }
}

/**
 * For methods that give another query: the answer is a list of the same thing, whatever the filter
 * says. Where no thing can be told, the query goes on as it came.
 */
const same: Native = (call) => {
  const thing = thingIn(call.self)
  noteSent(call, modelIn(call.tracer, thing))
  return thing ? list([thing], true) : (call.self ?? unknown)
}

/**
 * Like `same`, but the thing comes without a list around it. `create(price=price)` also passes
 * here, so what is put into a field is noted just as what is searched for.
 */
const single: Native = (call) => {
  const thing = thingIn(call.self)
  noteSent(call, modelIn(call.tracer, thing))
  return thing ?? unknown
}

/**
 * Each step first goes into a query, if it stands on one: for `orders__price`, `orders` may be a
 * manager, and `price` is then asked of the thing in it. `pk` is read as `id`.
 */
const fieldOf = ({ tracer, module }: Call, thing: Value, path: string): Value =>
  path
    .split('__')
    .reduce((of, name) => tracer.member(thingIn(of) ?? of, name === 'pk' ? 'id' : name, module), thing)

/** `F('owner__name')`: what that is shows when things are asked for it. */
const expression = 'django.expression'
/**
 * An expression that still lacks its thing; it is kept as the `data` of an outside value.
 */
type Found = (thing: Value) => Value | undefined

/**
 * A text counts as a path to a field, a waiting expression is run with this thing, and any other
 * value stands for itself. Expressions within expressions are resolved by the same way back
 * through here.
 */
function valueIn(call: Call, thing: Value, one: Value | undefined): Value {
  const said = oneOf(one)
  const path = plainTextOf(said)
  if (path !== undefined) return fieldOf(call, thing, path)
  const isLater = said.is === 'outside' && said.path === expression
  return (isLater ? (said.data as Found)(thing) : one) ?? unknown
}

/**
 * Makes a native of a rule that needs the thing. The rule gets `of`, which resolves an argument
 * against that thing, and runs only when `valueIn` calls the stored function.
 */
const later =
  (find: (call: Call, of: (one: Value | undefined) => Value) => Value | undefined): Native =>
  (call) => {
    // A type that the program states, as `output_field` or as the last argument, needs no thing,
    // so it is answered at once and the rule is never run.
    const said = Shape.in(call.named.get('output_field') ?? call.args.at(-1))
    if (said) return said.value
    const data: Found = (thing) => find(call, (one) => valueIn(call, thing, one))
    return outside(expression, { data })
  }

/**
 * These have the type of their first argument; for `Coalesce('price', 0)` that is the type of
 * `price`.
 */
const first = later(({ args }, of) => of(args[0]))
const expressions = {
  ...each('F Min Max Coalesce ExpressionWrapper Greatest Least', first),
  ...each('Count', () => shaped(integer)),
  ...each('Avg StdDev Variance', () => shaped(number)),
  Sum: later(({ args }, of) => {
    // A sum has the type of what is added; where that can't be told, it is still a number.
    const sum = of(args[0])
    return sum.is === 'unknown' ? shaped(number) : sum
  }),
  Func: later(({ named, args }, of) =>
    /^count$/i.test(plainTextOf(named.get('function')) ?? '') ? shaped(integer) : of(args[0]),
  ),
  Exists: () => shaped(boolean),
  Value: (({ args: [one] }) => (plainTextOf(one) === undefined ? one : shaped(string))) as Native,
  When: later(({ named }, of) => of(named.get('then'))),
  Case: later(({ args, named }, of) =>
    eitherOf([...args, ...(named.has('default') ? [named.get('default')] : [])].map(of)),
  ),
  // It finds the only field of the first thing.
  Subquery: (({ args }) => {
    // With more than one member there is no telling which is meant, so nothing is answered.
    const one = oneOf(itemsOf(args[0])[0])
    return one.is === 'object' && one.members.size === 1 ? [...one.members.values()][0] : undefined
  }) as Native,
  ArrayAgg: later(({ args }, of) => list([of(args[0])], true)),
}

/**
 * Names and values of the keyword arguments, with each value resolved against the thing:
 * `total=Sum('price')` becomes `total` with the type of `price`.
 */
const allIn = (call: Call, thing: Value) =>
  [...call.named].map(([name, value]): [string, Value] => [name, valueIn(call, thing, value)])

/** `annotate(sales=Count('orders'))`: each of them has that, too. */
const annotated: Native = (call) => {
  const thing = thingIn(call.self)
  if (!thing) return call.self ?? unknown
  // The new members lie on an object of their own, and `like` keeps the fields of the thing and
  // the way back to its model for later calls in the chain.
  return list([{ ...object(allIn(call, thing)), like: [thing] } as Value], true)
}

/** All fields of a thing, also those that a query has added. */
function namesOf(tracer: Tracing, thing: Value): string[] {
  const schemas = schemasOf(tracer)
  return Object.keys(recordOf(schemas.resolved(schemas.ofValue(thing)).properties))
}

/** `values('id', 'owner__name')` gives dictionaries, `values_list` gives their values alone. */
const valuesOf =
  (isList: boolean): Native =>
  (call) => {
    const thing = thingIn(call.self)
    const said = call.args.flatMap((one) => plainTextOf(one) ?? [])
    // One argument that isn't a plain text would leave a field out unnoticed, so the query then
    // stays as it is.
    if (!thing || said.length < call.args.length) return call.self
    const names = said.length > 0 ? said : namesOf(call.tracer, thing)
    const found = names.map((name): [string, Value] => [name, fieldOf(call, thing, name)])
    // Keys are the paths as written: `values('id', 'owner__name')` has a member `owner__name`, not
    // an `owner` with a name inside.
    if (!isList) return list([object([...found, ...allIn(call, thing)])], true)
    const values = found.map(([, value]) => value)
    // With `flat=True` each item is the first value itself, as in `values_list('id', flat=True)`;
    // otherwise it is a list of the values in the order they were asked for.
    return list([isTrue(call.named.get('flat')) ? values[0]! : list(values)], true)
  }

/**
 * A pair, as in `order, created = ...`: the thing, and whether it was made just now.
 */
const madeOrFound: Native = (call) => list([single(call) ?? unknown, shaped(boolean)])

/**
 * Shared by managers and lists. `values` is left out here and added where the table is used, as
 * lists of another language have a method of that name.
 */
const queries = {
  ...each(
    'all filter exclude order_by distinct select_related prefetch_related only defer using none select_for_update reverse iterator union',
    same,
  ),
  ...each('get first last create earliest latest aget afirst acreate', single),
  ...each('get_or_create update_or_create', madeOrFound),
  annotate: annotated,
  values_list: valuesOf(true),
  ...each('count acount update', () => shaped(integer)),
  ...each('exists aexists', () => shaped(boolean)),
  // `aggregate(Sum('price'))` gives that a name of its own.
  aggregate: ((call) => {
    // Only named results can be given as members; with a positional argument nothing is answered.
    const thing = thingIn(call.self)
    return thing && call.args.length === 0 ? object(allIn(call, thing)) : undefined
  }) as Native,
}

/** The view that a method was called on, also by way of `super()`. */
function viewIn(tracer: Tracing, self: Value | undefined): Located<'type'> | undefined {
  const one = oneOf(self)
  const object = one.is === 'outside' && one.path === 'super' ? oneOf(one.self) : one
  const type = typeOf(tracer, object)
  return type.is === 'type' ? type : undefined
}

/** `self.get_queryset()`, as the view says it or a package does */
const allOfView: Native = ({ tracer, self }) => {
  const view = viewIn(tracer, self)
  return view && attribute(tracer, view, 'queryset')
}

const oneOfView: Native = ({ tracer, self }) => {
  const view = viewIn(tracer, self)
  if (!view) return undefined
  const { contract } = tracer
  // The 404 has to be noted before the contract is swapped below, or it would be lost with the
  // temporary one.
  contract.replies.push({ status: '404' })
  const own = methodNamed(tracer, view, 'get_queryset')
  // What that reads for other requests is no part of this one.
  tracer.contract = Object.assign(new Contract(contract.method), { isAnswering: true })
  // A `queryset` on the class goes first; `get_queryset` is followed only where there is none.
  const all =
    attribute(tracer, view, 'queryset') ?? (own && tracer.call({ ...own, self: self! }, [], view.module))
  // The tracer is shared, so the view's own contract must be back before anything else is noted.
  tracer.contract = contract
  return itemsOf(all)[0]
}

/** `objects = LiveManager()`: what it finds is of the model that it is asked through, which may build on this one. */
const manager = 'django.manager'
/**
 * The model comes from the owner handed to `__get__`, not from the class in which the manager is
 * written.
 */
const managed: Native = ({ tracer, args: [owner = unknown] }) => {
  const model = typeOf(tracer, owner)
  return model.is === 'type' ? objectsOf(model) : undefined
}

/** What leads back to a model from those that name it: `order.items`, where `Item` has `ForeignKey(Order, related_name='items')`. */
const leadingBack = once(({ program }: Tracing) => {
  // Keys are the model's name and the name that leads back. `ForeignKey(Order,
  // related_name='items')` in `Item` is kept as `Order.items`; without the name it is
  // `Order.item_set`, and for a `OneToOneField` it is `Order.item`.
  const found = new Map<string, { type: Located<'type'>; isOne: boolean }>()
  for (const path of program.paths) {
    if (!/(?:^|\/)models(?:\/[\w/]+)?\.py$/.test(path)) continue
    for (const type of program.module(path)?.types.values() ?? []) {
      for (const { value } of type.code.fields) {
        if (value?.is !== 'call' || (value.to.is !== 'name' && value.to.is !== 'member')) continue
        const [, kind] = /^(ForeignKey|OneToOneField|ManyToManyField)$/.exec(value.to.name) ?? []
        if (!kind) continue
        const said = (name: string) => value.args.find((one: Argument) => one.name === name)?.value
        const to = said('to') ?? value.args[0]?.value
        // `'shop.Order'` is cut to `Order`, since classes are looked up by name alone. `'self'` is
        // turned into the name of the class itself below.
        const model =
          to?.is === 'text' ? to.value.split('.').at(-1)! : to?.is === 'name' ? to.name : undefined
        const name = said('related_name')
        const own = type.code.name.toLowerCase()
        const isOne = kind === 'OneToOneField'
        const back = name?.is === 'text' ? name.value : isOne ? own : `${own}_set`
        if (model) found.set(`${model === 'self' ? type.code.name : model}.${back}`, { type, isOne })
      }
    }
  }
  return found
})

/** `user.mailbox`, where `Mailbox` has `OneToOneField(User)`: some have none. */
export const mayBeMissing = (tracer: Tracing, { code }: Model, name: string): boolean =>
  leadingBack(tracer).get(`${code.name}.${name}`)?.isOne === true

const relatedBy: Property = (self, tracer, name) => {
  const model = modelIn(tracer, self)
  const back = model && leadingBack(tracer).get(`${model.code.name}.${name}`)
  // The many side comes back as a manager, so that `order.items.filter(...)` goes on like any
  // query.
  return back && (back.isOne ? instanceOf(back.type) : objectsOf(back.type))
}

/** What a package has put into a model: `user.username` of an `AbstractUser` */
const inherited: Property = (self, tracer, name) => {
  const model = modelIn(tracer, self)
  const schemas = schemasOf(tracer)
  const all = model ? schemas.resolved(schemas.ofValue(instanceOf(model))) : {}
  // `readOnly` is taken out before the test, so a property that says nothing else counts as
  // unknown.
  const { readOnly: _, ...schema } = recordOf(recordOf(all.properties)[name])
  return isEmpty(schema) ? undefined : shaped(schema)
}

/** A member of a model that stands nowhere in its class. */
export const beyondClass: Property = (self, tracer, name) =>
  name.startsWith('_') ? undefined : (relatedBy(self, tracer, name) ?? inherited(self, tracer, name))

/** `get_object_or_404(Order, id=id)`, also of a query */
const foundOrMissing: Native = (call) => {
  const [first] = call.args
  call.tracer.contract.replies.push({ status: '404' })
  // A class is asked as `Order.objects` would be; a query that is handed in is used as it is.
  return single({ ...call, self: oneOf(first).is === 'type' ? objectsOf(oneOf(first)) : first })
}

/** The columns of a thing, as helpers of the framework write them. */
function columnsOf({ tracer, named, args }: Call, thing: Value): JsonObject {
  const { properties, required } = allWritten(schemasOf(tracer).resolved(schemasOf(tracer).ofValue(thing)))
  const [only, not] = [named.get('fields') ?? args[1], named.get('exclude')].map((one) =>
    itemsOf(one).flatMap((name) => plainTextOf(name) ?? []),
  )
  // An empty `fields` means all, and `exclude` wins: with `fields=['id', 'price']` and
  // `exclude=['id']`, only `price` is left.
  const isLeft = (name: string) => (only!.length === 0 || only!.includes(name)) && !not!.includes(name)
  const left = Object.entries(recordOf(properties)).filter(([name]) => isLeft(name))
  return {
    type: 'object',
    properties: Object.fromEntries(left),
    required: listOf(required).filter((name) => isLeft(`${name}`)),
  }
}

/** `model_to_dict(order, fields=['id', 'price'])` */
const dictionaryOf: Native = (call) => {
  const thing = oneOf(call.args[0])
  return modelIn(call.tracer, thing) && shaped(columnsOf(call, thing))
}

/** `serializers.serialize('json', Order.objects.all())` is a text with its own form of each. */
const textOfAll: Native = (call) => {
  const { tracer, args, named } = call
  const thing = itemsOf(args[1] ?? named.get('queryset'))[0]
  const model = modelIn(tracer, thing)
  if (plainTextOf(args[0]) !== 'json' || !thing || !model) return asText(unknown)
  // The second argument here is the query, which `columnsOf` would read as its `fields`; hence the
  // empty arguments.
  const { properties, required } = columnsOf({ ...call, args: [] }, thing)
  // The key stands beside the fields as `pk`, so `id` is taken from among them, and from the
  // required names, too. Without a known `id` it is an integer.
  const { id = integer, ...fields } = recordOf(properties)
  const inner = {
    type: 'object',
    properties: fields,
    required: listOf(required).filter((one) => one !== 'id'),
  }
  const one = object([
    ['model', shaped(string)],
    ['pk', shaped(recordOf(id))],
    ['fields', shaped(inner)],
  ])
  return asText(list([one], true))
}

export const queryKnowledge: Required<Pick<Knowledge, 'calls'>> = {
  calls: {
    'django.forms.models.model_to_dict': dictionaryOf,
    'django.core.serializers.serialize': textOfAll,
    ...methodsOf([objects], { ...queries, values: valuesOf(false) }),
    ...methodsOf(['list'], queries),
    // Lists of scripts have values, too.
    'list.values': (call) => (call.module.language === 'python' ? valuesOf(false)(call) : call.self),
    ...methodsOf(['any'], {
      get_queryset: allOfView,
      get_object: oneOfView,
      filter_queryset: ({ tracer, args }) => {
        // Leaves a mark for this tracer that filters are at work, then hands the query on
        // unchanged.
        isFiltering.set(tracer, true)
        return args[0]
      },
      as_manager: () => outside(manager),
    }),
    'django.shortcuts.get_object_or_404': foundOrMissing,
    ...each('django.db.models.Manager django.db.models.Manager.new', () => outside(manager)),
    [`${manager}.__get__`]: managed,
    ...methodsOf(
      ['django.db.models', 'django.db.models.functions', 'django.contrib.postgres.aggregates'],
      expressions,
    ),
  },
}
