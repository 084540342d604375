/*
 * Follows models from the calls that build their tables to what a request reads and answers. Calls
 * on a schema fill a map of tables, and `heldBy` joins a table with the casts, lists and fields
 * that a class states, which gives the columns, the hidden ones and those that a request may set.
 * Members, the shown shape, keys and filled input all rest on that. Queries are carried as outside
 * values that hold the class in `data`, and `entity` turns them back into an instance. The tables
 * have to be filled before columns are first asked for, as columns are kept by class.
 */
import type { JsonObject } from '../../../base/record'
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
import { partlyKnown } from '../../program/partly-known'
import {
  allOf,
  type Located,
  list,
  type Module,
  membersOf,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { each, format } from '../../types/basics'
import { schemasOf } from '../../types/schemas'
import { allMethods, classOf, Marks } from '../marks'
import { pluralOf } from '../plural'
import { collectionCalls, modelCalls } from './laravel-collections'
import { creating, saving } from './laravel-created'
import { listOfTexts } from './laravel-rules'

// The models of Laravel: what their tables hold, what they show of it, and what a resource makes of that.

interface Column {
  schema: JsonObject
  /**
   * Kept apart from the schema, since `nullable()` is called on a column that has already been
   * made.
   */
  isNullable: boolean
}
type Table = Map<string, Column>

/**
 * Calls on the schema change these maps in place, in the order in which they are traced; all other
 * code only looks things up.
 */
const tablesOf = once((): Map<string, Table> => {
  const made = new Map<string, Table>()
  return made
})

/**
 * Each name is a method of the blueprint. All columns of a kind share one schema object, so a
 * schema must be copied before it is changed.
 */
const kinds: Record<string, JsonObject> = {
  ...each(
    'id bigIncrements increments integer bigInteger smallInteger tinyInteger mediumInteger unsignedInteger unsignedBigInteger unsignedTinyInteger foreignId year',
    { type: 'integer' },
  ),
  ...each('string text longText mediumText char ipAddress rememberToken slug', { type: 'string' }),
  ...each('decimal float double unsignedDecimal', { type: 'number' }),
  boolean: { type: 'boolean' },
  ...each('json jsonb', { type: 'object' }),
  ...each('timestamp timestampTz dateTime datetime dateTimeTz', format('date-time')),
  date: format('date'),
  time: format('time'),
  ...each('uuid foreignUuid', format('uuid')),
  ...each('ulid foreignUlid', { type: 'string' }),
}

const tableIn = ({ self }: Call): Table | undefined => {
  // Only an outside value made by `create` holds a map here; for all else there is no table, and
  // the callers then store nothing.
  const one = oneOf(self) as Outside
  return one.data instanceof Map ? (one.data as Table) : undefined
}

const column =
  (name: string, schema: JsonObject): Native =>
  (call) => {
    // `$table->id()` needs no name. Other columns whose name can't be read are left out of the
    // table, but still give a column, so that the chain goes on.
    const called = plainTextOf(call.args[0]) ?? (name === 'id' ? 'id' : undefined)
    const made: Column = { schema, isNullable: false }
    if (called) tableIn(call)?.set(called, made)
    // This holds the very object that is in the table, so a later `nullable()` reaches the table
    // as well.
    return outside('laravel.Column', { data: made })
  }

const create: Native = ({ tracer, args, module }) => {
  const name = plainTextOf(args[0])
  if (name === undefined) return unknown
  const tables = tablesOf(tracer)
  // A second call for the same name goes on with the columns of the first, so that `Schema::table`
  // adds to what `Schema::create` made.
  const table = tables.get(name) ?? new Map<string, Column>()
  tables.set(name, table)
  tracer.call(args[1] ?? unknown, [outside('Blueprint', { data: table })], module)
  return unknown
}

export const columnAt = (tracer: Tracing, table: string, column: string): JsonObject | undefined =>
  tablesOf(tracer).get(table)?.get(column)?.schema

/**
 * `OrderItem` becomes `order_item`, and its plural is looked up. A name that the model states
 * itself goes first and is taken as it is.
 */
const tableOf = (tracer: Tracing, { name }: TypeCode, said: string | undefined): Table | undefined =>
  tablesOf(tracer).get(said ?? pluralOf(name.replace(/(?<=[a-z0-9])([A-Z])/g, '_$1').toLowerCase()))

/** What a model shows is all that it holds but for what it hides. */
const model: Derived = (type, _, tracer) => {
  const { all, hidden } = heldBy(type, tracer)
  return { type: 'object', properties: Object.fromEntries([...all].filter(([name]) => !hidden.has(name))) }
}

/** What a model says in a field of its own, or one that it builds on. */
function saidIn(tracer: Tracing, { code, module }: Model, name: string): Value | undefined {
  // The class itself wins over its bases, and the first base that says something wins over later
  // ones. A field without a value counts as not said. The comparison with `code` keeps a class
  // that is found as its own base from being read forever.
  const value = code.fields.find((one) => one.name === name)?.value
  if (value) return tracer.evaluate(value, module.scope)
  for (const base of code.bases) {
    const of = tracer.meanings.of({ type: base, module })
    const found = of.is === 'defined' && of.code !== code ? saidIn(tracer, of, name) : undefined
    if (found) return found
  }
  return undefined
}

/**
 * `all` has every name with its schema, hidden ones included; `hidden` is for the caller to leave
 * out; `taken` lists what a request may fill.
 */
const heldBy = (
  { code, module }: Located<'type'>,
  tracer: Tracing,
): { all: Map<string, JsonObject>; hidden: Set<string>; taken: string[] } => {
  const said = (name: string) => saidIn(tracer, { code, module }, name)
  // If there is a `casts()` method, its result is used and the field isn't read.
  const casts = allMethods(tracer, { code, module }).find((one) => one.code.name === 'casts')
  const cast = membersOf(casts ? tracer.call(casts, [], module) : said('casts'))
  const marks = new Marks(tracer, module, code)
  // `protected $hidden = ['password']`, or `#[Hidden(['password'])]`
  const listed = (name: string) => [
    ...listOfTexts(said(name.toLowerCase())),
    ...listOfTexts(marks.value(marks.find(code, name))),
  ]
  const hidden = new Set(listed('Hidden'))
  const table = tableOf(tracer, code, textOf(said('table')))
  // A known table decides alone which columns there are. Without one they are pieced together from
  // what the model names, between the usual `id` and timestamps.
  const columns = table
    ? [...table.keys()]
    : ['id', ...new Set([...listed('Fillable'), ...cast.keys()]), 'created_at', 'updated_at']
  const names = new Set([...columns, ...listed('Appends')])
  const documented = (name: string) => {
    const type = code.fields.find((one) => one.name === name)?.type
    return type && schemasOf(tracer).ofType({ type, module })
  }
  /** What is worked out whenever a model is shown. */
  const worked = (name: string) => {
    // Asked of `madeBy` directly, as the columns are just being worked out here. If nothing is
    // found, the empty schema keeps the name without claiming a type.
    const value = madeBy(instanceOf({ is: 'type', code, module, statics: new Map() }), tracer, name)
    return value ? schemasOf(tracer).ofValue(value) : {}
  }
  const all = new Map<string, JsonObject>()
  for (const name of names) {
    // Names from `Appends` are mostly in no table, so there may be no column. The first source
    // that knows something wins: the cast, the table, the type of a field, the usual columns, and
    // only then what a method returns.
    const known = table?.get(name)
    const schema =
      castSchema(cast.get(name), tracer) ?? known?.schema ?? documented(name) ?? usual[name] ?? worked(name)
    // A nullable `string` column becomes `['string', 'null']`. The schema is copied for that,
    // since other columns share it. One without a single type stays as it is.
    const mayBeNull = known?.isNullable && typeof schema.type === 'string'
    all.set(name, mayBeNull ? { ...schema, type: [schema.type, 'null'] } : schema)
  }
  const fillable = listed('Fillable')
  const guarded = new Set([...listed('Guarded'), 'id', 'created_at', 'updated_at', 'deleted_at'])
  const isOpen = said('guarded') && !guarded.has('*')
  // A list of fillable names wins. Without it, a model that states `guarded` without `*` takes all
  // its names but the guarded ones, and the usual four are left out in any case. If it states
  // neither, nothing is taken.
  const taken = fillable.length > 0 || !isOpen ? fillable : [...names].filter((name) => !guarded.has(name))
  return { all, hidden, taken }
}

/** `$order->fill($request->all())` takes the columns that a model lets requests set. */
const filling: Native = (call) => {
  const { tracer, args } = call
  const one = entity(call)
  const model = classOf(tracer, call.self) ?? classOf(tracer, one)
  // Only a whole request is spread over the columns; a single member of it says nothing about the
  // others.
  const whole = args.map(oneOf).flatMap((arg) => (arg.is === 'input' && !arg.input.isPart ? arg.input : []))
  if (model && whole.length > 0) {
    const { all, taken } = heldBy(model, tracer)
    for (const input of whole) {
      // The program may have lifted that everywhere.
      if (taken.length === 0) input.isPassedOn = true
      for (const name of taken) {
        const schema = all.get(name)
        // What has already been said about an input, such as by a rule, isn't overwritten by the
        // column.
        if (schema && !input.get(name).isSaid) input.get(name).schema = schema
      }
    }
  }
  return one
}

/**
 * Kept by the code of the class, so all instances of a model share one result.
 */
const columnsOf = once(() => new Map<TypeCode, Map<string, JsonObject>>())

/** `$order->count`: what the table of its model has there, what the model makes of that, or what belongs to it. */
const propertyOf: Property = (self, tracer, name) =>
  columnIn(self, tracer, name) ?? (tracer.isStarting ? undefined : madeBy(self, tracer, name))

/** `getNameAttribute()`, `name(): Attribute`, or `customer()`, which says how it is found. */
function madeBy(self: Value, tracer: Tracing, name: string): Value | undefined {
  const type = classOf(tracer, self)
  const find = (one: string) =>
    type && allMethods(tracer, type).find(({ code }) => code.name.toLowerCase() === one.toLowerCase())
  // `full_name` becomes `fullname`, and as case is ignored, it finds `getFullNameAttribute` as
  // well as `fullName()`.
  const plain = name.replace(/_/g, '')
  const accessor = find(`get${plain}Attribute`)
  const method = accessor ?? find(plain)
  // `withCount('orders')` puts `orders_count` there.
  if (!method && type && /_count$/.test(name)) return shaped(integer)
  // A plain method with a parameter that has no default can't be read like a property. An accessor
  // may have one, as it is handed the stored value.
  if (!method || method.code.parameters.some(({ value }) => !accessor && !value)) return undefined
  // The method runs with `self` bound to this model, and the stored value it is handed is unknown.
  const made = oneOf(tracer.call({ ...method, self }, [unknown], method.scope.module))
  if (accessor) return made
  if (made.is !== 'outside') return undefined
  // The outside value only carries the getter, which has to be called for the property itself.
  if (made.path === 'laravel.Attribute')
    return tracer.call(made.data as Value, [unknown], method.scope.module)
  if (made.path !== 'laravel.Query') return undefined
  const one = entity({ self: made })
  // `belongsTo` gives one model, `hasMany` a list of them; the maker is all that tells them apart.
  return made.maker === theOnly ? one : list([one], true)
}

/** Of a relation that finds one thing, and not any number of them. */
const theOnly = 'one'

const columnIn: Property = (self, tracer, name) => {
  const typed = self.is === 'instance' ? self.typed : self.is === 'object' ? self.type : undefined
  // While the tracer is still starting, nothing is looked up, and so nothing is kept that was
  // worked out too early.
  const meaning = typed && !tracer.isStarting ? tracer.meanings.of(typed) : undefined
  if (meaning?.is !== 'defined') return undefined
  const { code, module } = meaning
  const known = columnsOf(tracer)
  // The empty map is put there first because `heldBy` may call accessors, which may read
  // properties of the same model. Those find no column for the moment instead of starting over,
  // and the full map then replaces the empty one.
  if (!known.has(code)) {
    // What works out the columns may ask for one.
    known.set(code, new Map())
    known.set(code, heldBy({ is: 'type', code, module, statics: new Map() }, tracer).all)
  }
  const schema = known.get(code)!.get(name)
  // An empty schema counts as no answer, so that `propertyOf` goes on to the methods of the model.
  return schema && Object.keys(schema).length > 0 ? shaped(schema) : undefined
}

const usual: Record<string, JsonObject> = {
  id: { type: 'integer' },
  created_at: format('date-time'),
  updated_at: format('date-time'),
}

const castKinds: Record<string, JsonObject> = {
  ...each('int integer timestamp', { type: 'integer' }),
  ...each('float double real decimal', { type: 'number' }),
  ...each('bool boolean', { type: 'boolean' }),
  ...each('datetime immutable_datetime', format('date-time')),
  ...each('date immutable_date', format('date')),
  ...each('array json object collection', { type: 'object' }),
  ...each('string hashed encrypted', { type: 'string' }),
}

/**
 * A cast to a class is described by that class. For a text, only what stands before the colon
 * counts: `decimal:2` is looked up as `decimal` and gives a number.
 */
const castSchema = (value: Value | undefined, tracer: Tracing): JsonObject | undefined =>
  value?.is === 'type' ? schemasOf(tracer).ofValue(value) : castKinds[plainTextOf(value)?.split(':')[0] ?? '']

export const instanceOf = (type: Located<'type'>): Value => ({
  is: 'instance',
  typed: { type: { is: 'named', name: type.code.name, of: [] }, module: type.module },
})

/**
 * Takes a class, a query that holds one, or an instance, which is returned as it is. All else is
 * unknown. The tracer is needed only to note what was loaded.
 */
const entity = ({ self, tracer }: Pick<Call, 'self'> & { tracer?: Tracing }): Value => {
  const one = oneOf(self)
  const type = one.is === 'type' ? one : one.is === 'outside' ? (one.data as Value | undefined) : undefined
  if (type?.is !== 'type') return one.is === 'instance' ? one : unknown
  const found = instanceOf(type)
  // What was loaded with it is shown, too.
  if (tracer && one.is === 'outside' && one.args) partlyKnown(tracer).add(found)
  return found
}

/** `Order::with('items')` */
const loading: Native = (call) => {
  const asked = query(call)
  // A copy carries the arguments, so the query that was there before isn't changed. Later
  // conditions return that same copy, and `entity` can still see at the end that something was
  // loaded.
  return asked?.is === 'outside' && call.args.length > 0 ? { ...asked, args: call.args } : asked
}

const query: Native = ({ self }) => {
  const one = oneOf(self)
  // A query passes through unchanged, with its maker and arguments; a class or instance is wrapped
  // into a new one.
  return one.is === 'outside' ? one : outside('laravel.Query', { data: one })
}

/** `scopeOpen($query)` of a model is what `Order::open()` does, and `$query->open()`: it may find them, too. */
const scoped: Native = (call) => {
  const asked = query(call)
  const one = entity({ self: asked })
  const called = String(call.data)
  const name = `scope${called.charAt(0).toUpperCase()}${called.slice(1)}`
  const scope = one.is === 'instance' ? oneOf(call.tracer.member(one, name, call.module)) : unknown
  // Without such a scope it is taken as a condition, which leaves the query as it was.
  if (scope.is !== 'function') return asked
  const found = call.tracer.call(scope, [asked ?? unknown, ...call.args], call.module)
  // A scope may return nothing or something that can't be read. Its result is used only if each
  // possible one is a query or something found; otherwise the query from before goes on.
  const isFound = (value: Value) =>
    value.is === 'outside' ? value.path === 'laravel.Query' : /^(?:list|shaped|instance)$/.test(value.is)
  return allOf(found).every(isFound) ? found : asked
}

/** What a model is found by, in a column of its table: mostly the number that it has there. */
export function keyOf(tracer: Tracing, { code, module }: Model, column?: string): JsonObject {
  // Traits stand among the bases, so their names are searched for there. That holds just for the
  // key itself, not for a column that was asked for.
  if (!column && /HasUuids|HasUlids|Passport/.test(JSON.stringify(code.bases))) return { type: 'string' }
  const { all } = heldBy({ is: 'type', code, module, statics: new Map() }, tracer)
  const known = all.get(column ?? 'id')
  // A nullable column has a list of types and isn't used here. The fallback is then a string for a
  // named column and an integer for the key.
  return typeof known?.type === 'string' ? known : { type: column ? 'string' : 'integer' }
}

export type Model = Pick<Located<'type'>, 'code' | 'module'>

/** `getRouteKeyName()`: addresses may name a model by another column. */
export function routeKeyOf(tracer: Tracing, model: Model): string | undefined {
  const method = allMethods(tracer, model).find(({ code }) => code.name === 'getRouteKeyName')
  // Undefined if no such method is found, or if its result is no plain text.
  return method && plainTextOf(tracer.call(method, [], method.scope.module))
}

/** `Car::find($id)` */
const found: Native = (call) => {
  const value = entity(call)
  const id = oneOf(call.args[0])
  const meaning = value?.is === 'instance' ? call.tracer.meanings.of(value.typed) : undefined
  // An id that comes from the request gets the type of the model's key, here rather than where it
  // was read.
  if (id.is === 'input' && meaning?.is === 'defined') id.input.becomes(keyOf(call.tracer, meaning))
  return value
}

const orFail: Native = (call) => {
  // The reply is noted whatever the id is, as `firstOrFail()` has none and may still find nothing.
  call.tracer.contract.replies.push({ status: '404' })
  return found(call)
}

const integer = { type: 'integer' }
const pageOf = (item: JsonObject): JsonObject => ({
  type: 'object',
  properties: {
    data: { type: 'array', items: item },
    current_page: integer,
    last_page: integer,
    per_page: integer,
    total: integer,
  },
  required: ['data', 'current_page', 'last_page', 'per_page', 'total'],
})

/**
 * `orders.id` is read as `id`, on the model of the query, whatever table stands before the dot.
 */
const columnOf = (
  { self, tracer, module }: Pick<Call, 'self' | 'tracer' | 'module'>,
  name: Value | undefined,
) => tracer.member(entity({ self }), plainTextOf(name)?.split('.').at(-1) ?? '', module)

const stores: Record<string, Native> = {
  ...each('all get cursor', ((call) => list([entity(call)], true)) as Native),
  find: found,
  ...each('first make', entity),
  ...creating(filling),
  ...each('findOrFail firstOrFail sole', orFail),
  ...each('paginate simplePaginate', ((call) => {
    // A page is chosen by the query of the address, even where the program never reads `page`
    // itself.
    call.tracer.contract.query.get('page').schema = integer
    return shaped(pageOf(schemasOf(call.tracer).ofValue(entity(call))))
  }) as Native),
  ...each('count increment decrement', () => shaped(integer)),
  ...each('sum avg max min', () => shaped({ type: 'number' })),
  ...each('exists doesntExist', () => shaped({ type: 'boolean' })),
  // `Order::pluck('id')`, `$query->value('name')`
  pluck: ({ args, ...call }) => (args.length > 1 ? unknown : list([columnOf(call, args[0])], true)),
  value: ({ args, ...call }) => columnOf(call, args[0]),
  ...each(
    'query where whereIn orderBy latest oldest when limit take select has whereHas withCount whereNull newQuery orderByDesc',
    query,
  ),
  with: loading,
}

const models = ['Model', 'Authenticatable', 'Pivot', 'User']

/** Whether a class builds on one of a package that is called like this. */
export const buildsOn = (pattern: RegExp) =>
  function builds(tracer: Tracing, type: TypeCode, module: Module): boolean {
    // Climbs through classes of the program until a base is foreign, and only that name is tested.
    // One match among the bases is enough.
    return type.bases.some((base) => {
      const of = tracer.meanings.of({ type: base, module })
      return of.is === 'foreign'
        ? pattern.test(of.name)
        : of.is === 'defined' && of.code !== type && builds(tracer, of.code, of.module)
    })
  }
export const isModel = buildsOn(/^(?:Model|Eloquent|Authenticatable|Pivot|User)$/)

export const laravelData: Knowledge = {
  members: methodsOf(models, { '*': propertyOf }),
  derived: {
    ...each(models.join(' '), model),
  },
  calls: {
    ...each('Schema.create Schema.table', create),
    'Schema.rename': ({ tracer, args }) => {
      const [from = '', to = ''] = args.map(plainTextOf)
      const tables = tablesOf(tracer)
      const table = tables.get(from)
      if (!table || !to) return unknown
      // The map itself moves, so all columns that were defined under the old name are kept.
      tables.set(to, table)
      tables.delete(from)
      return unknown
    },
    ...methodsOf(['Blueprint'], {
      // `$table->after('name', function (Blueprint $table) { … })`
      after: ({ tracer, self, args, module }) => args[1] && tracer.call(args[1], [self ?? unknown], module),
      ...Object.fromEntries(Object.entries(kinds).map(([name, schema]) => [name, column(name, schema)])),
      // Made anew for each call, as the allowed values are in its second argument.
      enum: (call) => column('enum', { type: 'string', enum: listOfTexts(call.args[1]) })(call),
      ...each('timestamps timestampsTz', ((call) => {
        for (const name of ['created_at', 'updated_at'])
          tableIn(call)?.set(name, { schema: format('date-time'), isNullable: true })
        return unknown
      }) as Native),
      softDeletes: (call) => {
        tableIn(call)?.set('deleted_at', { schema: format('date-time'), isNullable: true })
        return unknown
      },
      dropColumn: (call) => {
        // Takes one name or a list of them; whichever form wasn't used gives nothing.
        for (const name of [plainTextOf(call.args[0]), ...listOfTexts(call.args[0])])
          if (name) tableIn(call)?.delete(name)
        return unknown
      },
      renameColumn: (call) => {
        const [from, to] = call.args.map(plainTextOf)
        const table = tableIn(call)
        const known = table?.get(from ?? '')
        // Both names must be readable and the column known, or the table stays as it is. The
        // column object moves along with its type and whether it may be null.
        if (known && to) table!.set(to, known)
        if (known && to) table!.delete(from!)
        return unknown
      },
    }),
    'laravel.Column.nullable': ({ self }) => {
      ;((self as Outside).data as Column).isNullable = true
      return self
    },
    ...each(
      'laravel.Column.default laravel.Column.unique laravel.Column.index laravel.Column.constrained laravel.Column.cascadeOnDelete laravel.Column.unsigned laravel.Column.useCurrent laravel.Column.comment laravel.Column.after laravel.Column.primary laravel.Column.onDelete laravel.Column.references laravel.Column.on',
      ({ self }: Call) => self,
    ),
  },
  requests: {
    ...methodsOf(['Model', 'Authenticatable', 'laravel.Query', 'Pivot', 'User'], stores),
    // `Order::whereOpen(true)`, `Order::recent()`: conditions by the names of columns, and those that a model names.
    ...each(models.map((name) => `${name}.*`).join(' '), ((call) =>
      oneOf(call.self).is === 'type' ? scoped(call) : undefined) as Native),
    'laravel.Query.*': scoped,
    ...saving(models),
    ...methodsOf(models, {
      ...each('fill forceFill', ((call) => {
        filling(call)
        // The model goes back, so that `fill(…)->save()` can go on with it.
        return call.self
      }) as Native),
      update: (call) => {
        filling(call)
        return shaped({ type: 'boolean' })
      },
    }),
    // `Attribute::make(get: fn () => …)`
    ...each('Attribute.make Attribute.get', (({ args, named }) => {
      // The getter may come by name or as the first argument. With a setter alone there is nothing
      // to show.
      const get = named.get('get') ?? args[0]
      return get ? outside('laravel.Attribute', { data: get }) : unknown
    }) as Native),
    ...each(
      'Attribute.shouldCache laravel.Attribute.shouldCache laravel.Attribute.withoutObjectCaching',
      ({ self }: Call) => self,
    ),
    ...collectionCalls,
    ...modelCalls,
    // `$this->hasMany(Comment::class)` asks for those that belong to it.
    ...methodsOf(
      ['any'],
      each('hasMany belongsToMany hasManyThrough morphMany morphToMany morphedByMany', (({ args }) =>
        outside('laravel.Query', { data: args[0] })) as Native),
    ),
    ...methodsOf(
      ['any'],
      each('hasOne belongsTo morphOne hasOneThrough', (({ args }) =>
        outside('laravel.Query', { data: args[0], maker: theOnly })) as Native),
    ),
    ...methodsOf(
      ['any', 'shaped', 'LengthAwarePaginator', 'Paginator'],
      each('currentPage lastPage perPage total', () => shaped(integer)),
    ),
    // `$this->orders->findOrFail($id)` of a repository, which a package may have written
    ...each('any.findOrFail any.firstOrFail', (({ tracer }) => {
      // What such a repository finds can't be told, but the name is enough to expect a 404.
      tracer.contract.replies.push({ status: '404' })
      return unknown
    }) as Native),
    ...methodsOf(
      ['any'],
      each('can cannot cant', () => shaped({ type: 'boolean' })),
    ),
    // `OrderData::collect($orders)`
    ...each('Data.collect Data.collection Resource.collect Resource.collection', (({ self }) =>
      list([entity({ self })], true)) as Native),
    ...each('Data.from Resource.from', entity),
  },
}
