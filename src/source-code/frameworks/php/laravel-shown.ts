/*
 * Works out what a model shows to a client, and registers that with the calls on models. A
 * property is looked for in three places, in this order: an accessor method, a column, then a
 * method that returns an attribute or a relation. Written out as a whole, a model is either what
 * its own `toArray` returns or its columns with the added and loaded names, less the hidden ones.
 * The two ways meet: an own `toArray` is traced, and where it calls `parent::toArray()` it gets
 * the plain columns back. A set of the types being traced, shared through the tracer, ends the
 * recursion.
 */
import { type JsonObject, listOf } from '../../../base/record'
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
import { once } from '../../program/once'
import {
  instanceOf,
  type Located,
  list,
  oneOf,
  outside,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, integer } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { allMethods, classOf } from '../marks'
import { chosen, collectionCalls, modelCalls } from './laravel-collections'
import { saving } from './laravel-created'
import { columnIn, filling, heldBy } from './laravel-models'
import { pageCalls } from './laravel-pages'
import { foundBy, isQuery, models, notFound, queryCalls, relationOf } from './laravel-queries'
import { tableCalls } from './laravel-tables'

// What a model shows: its columns, what it works out of them, and what belongs to it.

/** All that it holds but for what it hides. */
function schemaOf(tracer: Tracing, type: Located<'type'>): JsonObject {
  const { columns, isUntold, hidden, added, loaded } = heldBy(tracer, type)
  const self = instanceOf(type)
  const schemas = schemasOf(tracer)
  // A loaded name with no relation behind it still shows up, with an empty schema that says
  // nothing about it.
  const found = (name: string) => {
    const query = relationOf(tracer, self, name)
    return query ? schemas.ofValue(foundBy(tracer, query)) : {}
  }
  // With equal names the last one wins, so a loaded relation replaces a column called the same.
  // `orders.items` and `orders:id` are both cut to `orders`.
  const all: [string, JsonObject][] = [
    ...columns,
    ...added.map((name): [string, JsonObject] => [
      name,
      schemas.ofValue(madeBy(self, tracer, name) ?? unknown),
    ]),
    ...loaded.map((name): [string, JsonObject] => [
      name.replace(/[.:].*$/, ''),
      found(name.replace(/[.:].*$/, '')),
    ]),
  ]
  // Hidden names go out after merging, so hiding works for columns, added and loaded names alike.
  return {
    type: 'object',
    properties: Object.fromEntries(all.filter(([name]) => !hidden(name))),
    ...(isUntold && { 'x-discovery-incomplete': ['properties'] }),
  }
}

const inProgress = once((): Set<TypeCode> => new Set())

/** A model may change what it is written as: `return array_merge(parent::toArray(), ['total' => …])`. */
const model: Derived = (type, _, tracer) => {
  const own = allMethods(tracer, type).find(({ code }) => code.name === 'toArray')
  const now = inProgress(tracer)
  // A model whose `toArray` leads back to its own type gets the plain columns in that inner round,
  // or tracing would not end.
  if (!own || now.has(type.code)) return schemaOf(tracer, type)
  now.add(type.code)
  const schemas = schemasOf(tracer)
  const made = schemas.resolved(
    schemas.ofValue(tracer.call({ ...own, self: instanceOf(type) }, [], own.scope.module)),
  )
  // The type has to stay in the set until the schema is made, as making it may come upon the same
  // type again.
  now.delete(type.code)
  return made
}

/** `$order->count`: what the table of its model has there, what the model makes of that, or what belongs to it. */
const propertyOf: Property = (self, tracer, name) =>
  tracer.isStarting
    ? undefined
    : (accessed(self, tracer, name) ?? columnIn(self, tracer, name) ?? madeBy(self, tracer, name))

/** What an accessor gets; most of them ask first whether there is anything. */
function readIn(self: Value, tracer: Tracing, name: string): Value {
  const column = oneOf(columnIn(self, tracer, name))
  const types = column.is === 'shaped' ? listOf(column.schema.type).filter((one) => one !== 'null') : []
  // `['string', 'null']` becomes `'string'`. With two types left besides null, the column stays as
  // it is.
  return column.is === 'shaped' && types.length === 1 ? shaped({ ...column.schema, type: types[0] }) : column
}

/** `getNameAttribute($name)` takes the place of what the column holds. */
function accessed(self: Value, tracer: Tracing, name: string): Value | undefined {
  const type = classOf(tracer, self)
  // `first_name` becomes `getfirstnameattribute`, which `getFirstNameAttribute` matches once in
  // lower case.
  const wanted = `get${name.replace(/_/g, '')}attribute`.toLowerCase()
  const accessor = type && allMethods(tracer, type).find(({ code }) => code.name.toLowerCase() === wanted)
  return (
    accessor && oneOf(tracer.call({ ...accessor, self }, [readIn(self, tracer, name)], accessor.scope.module))
  )
}

/** `name(): Attribute`, or `customer()`, which says how it is found. */
function madeBy(self: Value, tracer: Tracing, name: string): Value | undefined {
  // `schemaOf` comes here directly for added names, without `propertyOf`, so accessors have to be
  // tried here, too.
  const own = accessed(self, tracer, name)
  if (own) return own
  const type = classOf(tracer, self)
  const plain = name.replace(/_/g, '').toLowerCase()
  const method = type && allMethods(tracer, type).find(({ code }) => code.name.toLowerCase() === plain)
  // `withCount('orders')` puts `orders_count` there.
  if (!method && type && /_count$/.test(name)) return shaped(integer)
  // Reading a property passes nothing, so a method with a parameter that has no default can't be
  // what is meant.
  if (!method || method.code.parameters.some(({ value }) => !value)) return undefined
  const made = oneOf(tracer.call({ ...method, self }, [], method.scope.module))
  if (made.is === 'outside' && made.path === 'laravel.Attribute')
    return tracer.call(made.data as Value, [readIn(self, tracer, name)], method.scope.module)
  // The relation is looked up by the method's own name: for `line_items` that is `lineItems`. What
  // is neither an attribute nor a query is no property.
  return isQuery(made) ? foundBy(tracer, relationOf(tracer, self, method.code.name) ?? made) : undefined
}

/**
 * Stands for the framework's own `toArray`, so it goes to `schemaOf` and not through `model`.
 */
const whole: Native = ({ tracer, self }) => {
  const type = classOf(tracer, self)
  return type ? shaped(schemaOf(tracer, type)) : self
}

const entity = ({ self, tracer }: Call): Value => {
  const type = classOf(tracer, self)
  return type ? instanceOf(type) : unknown
}

export const laravelData: Knowledge = {
  members: methodsOf(models, { '*': propertyOf }),
  derived: each(models.join(' '), model),
  calls: tableCalls,
  requests: {
    ...queryCalls,
    ...pageCalls,
    ...saving(models),
    ...methodsOf(models, {
      ...each('fill forceFill', ((call) => {
        // Filling is noted for its effect, and the model itself goes back so that calls can be
        // chained.
        filling(call)
        return call.self
      }) as Native),
      update: (call) => {
        filling(call)
        return shaped(boolean)
      },
      only: chosen,
      // `parent::toArray()`
      ...each('toArray attributesToArray jsonSerialize', whole),
      ...each('getKey getRouteKey', ({ tracer, self = unknown, module }: Call) =>
        tracer.member(self, 'id', module),
      ),
      getAttribute: ({ tracer, self = unknown, args, module }) =>
        tracer.member(self, String(args[0]?.is === 'text' ? args[0].text : ''), module),
    }),
    // `Attribute::make(get: fn () => …)`
    ...each('Attribute.make Attribute.get Attribute', (({ args, named }) => {
      // The getter is only kept here; `madeBy` calls it with the column's value when the property
      // is read.
      const get = named.get('get') ?? args[0]
      return get ? outside('laravel.Attribute', { data: get }) : unknown
    }) as Native),
    'laravel.Attribute.*': ({ self }) => self,
    ...collectionCalls,
    ...modelCalls,
    // `$this->orders->findOrFail($id)` of a repository, which a package may have written
    ...each('any.findOrFail any.firstOrFail', (({ tracer }) => {
      // The lookup may fail, which is noted although the model that it finds is unknown.
      tracer.thrown.push(notFound)
      return unknown
    }) as Native),
    ModelNotFoundException: () => notFound,
    ...each('any.can any.cannot any.cant any.canAny', () => shaped(boolean)),
    // `OrderData::collect($orders)`
    ...each('Data.collect Data.collection Resource.collect Resource.collection', ((call) =>
      list([entity(call)], true)) as Native),
    ...each('Data.from Resource.from', entity as Native),
  },
}
