/*
 * Follows database queries through their chains of calls and works out what the rows they find
 * look like. A query is an outside value whose `data` is an `Asked` record; calls such as `select`
 * and `with` write into that record and hand the same query on. Calls that end a chain, such as
 * `get`, `first` or `paginate`, have `rowOf` turn the record into one sample row, which then
 * stands alone, in a list or in a page. Relations are queries as well, and `foundBy` reads them
 * where they are loaded. As the record changes in place, a row shows only what was asked before it
 * was made.
 */
import { recordOf } from '../../../base/record'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { partlyKnown } from '../../program/partly-known'
import {
  allOf,
  constant,
  instanceOf,
  isKnown,
  type Located,
  list,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { boolean, each, integer, number, string } from '../../types/basics'
import { orNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import { allMethods, classOf } from '../marks'
import { pluralOf } from '../plural'
import { createdAs, creating, mark } from './laravel-created'
import { filling, heldBy, keyOf } from './laravel-models'
import { kindOfPage, pageOf } from './laravel-pages'
import { listOfTexts } from './laravel-rules'
import { columnAt, tablesOf } from './laravel-tables'

// `Order::with('items')->select('id')->get()`: what a query finds has what was asked for, and no more.

const path = 'laravel.Query'

/**
 * Without `only`, all columns are there. An entry of `only` without a value is a column of the
 * model or table itself, whose type is read there; one with a value comes from elsewhere or has
 * another name.
 */
interface Asked {
  /** The model that it finds, or the columns of a table. */
  of: Value
  /** The columns that are asked for, if that aren't all; of those that a table doesn't have, what they hold. */
  only?: Map<string, Value | undefined>
  /** `orders.*` asks for all columns, whatever else is asked for. */
  isWhole?: boolean
  /** The queries of relations that are loaded with it. */
  loaded: Map<string, Outside>
  /** What is worked out for each: `items_count`. */
  more: Map<string, Value>
  /** Some of what it asks for can't be read. */
  isOpen: boolean
  /** Of a relation: whether it finds any number of things, one, or perhaps one. */
  finds: 'many' | 'one' | 'maybe one'
  /** The table that connects two others. */
  between?: string
  /** The column by which a relation finds its only one. */
  key?: string | undefined
}

/**
 * The maps are made anew for each query, so that two queries never write into the same ones. What
 * is handed in replaces these defaults.
 */
const asking = (of: Value, more: Partial<Asked> = {}): Outside => {
  const data: Asked = { of, loaded: new Map(), more: new Map(), isOpen: false, finds: 'many', ...more }
  return outside(path, { data })
}
/**
 * This gives the record itself and no copy: whoever writes into it changes the query.
 */
const askedIn = (value: Value | undefined): Asked | undefined => {
  const one = oneOf(value)
  return one.is === 'outside' && one.path === path ? (one.data as Asked) : undefined
}

export const isQuery = (value: Value): boolean => askedIn(value) !== undefined

/** The query that a method is called on; that of a model begins there. */
export const queryOf = ({ self, tracer }: Pick<Call, 'self' | 'tracer'>): Outside => {
  // A query that has begun is handed back, so that a chain gathers everything in one record. Only
  // something else, such as the class in `Order::with(…)`, starts a new one.
  const one = oneOf(self)
  return askedIn(one) ? (one as Outside) : asking(classOf(tracer, one) ?? unknown)
}

/**
 * `orderItems` becomes `order_items`, as columns and loaded relations are named in answers.
 */
const snake = (name: string) => name.replace(/(?<=[a-z\d])(?=[A-Z])/g, '_').toLowerCase()

/** One of the things that a query finds. */
function rowOf(tracer: Tracing, { of, only, loaded, more, isOpen }: Asked): Value {
  const whole = of.is === 'type' ? instanceOf(of) : of
  const members = new Map<string, Value>()
  const columns = of.is === 'type' ? [...heldBy(tracer, of).columns.keys()] : Object.keys(rowIn(of))
  // With the columns `id`, `name` and `open`, `select('id')` marks `name` and `open` as unset.
  // `id` has no value in `only`, so it isn't set here and is left to the model in `like`.
  if (only) for (const name of columns) if (!only.has(name)) members.set(name, unset)
  for (const [name, value] of [...(only ?? []), ...more]) if (value) members.set(name, value)
  const methods = of.is === 'type' ? allMethods(tracer, of) : []
  // PHP doesn't tell capitals in the names of methods apart, so both sides are compared in lower
  // case.
  const hasAccessor = (name: string) =>
    methods.some(({ code }) => code.name.toLowerCase() === `get${name.toLowerCase()}attribute`)
  // `getOpenAttribute()` says what `$order->open` is, whatever was loaded under that name.
  for (const [name, query] of loaded) if (!hasAccessor(name)) members.set(snake(name), foundBy(tracer, query))
  // Where nothing was narrowed, added or left unread, the plain model is enough, and no row of its
  // own is needed.
  if (members.size === 0 && !isOpen) return whole
  const row: Value = { ...object(members), like: [whole] }
  if (isOpen) partlyKnown(tracer).add(row)
  return row
}

/**
 * For a query of a bare table, the columns are the properties of its schema; a value without a
 * schema has none to tell.
 */
const rowIn = (value: Value) => (value.is === 'shaped' ? recordOf(value.schema.properties) : {})

/** What a relation gives: `$order->items`, `$order->customer`. */
export function foundBy(tracer: Tracing, query: Value): Value {
  const asked = askedIn(query)
  if (!asked) return unknown
  const one = rowOf(tracer, asked)
  // One sample row stands for any number of them. For `maybe one`, null is the other possibility.
  if (asked.finds === 'many') return list([one], true)
  return asked.finds === 'one' ? one : { is: 'either', of: [one, constant(null)] }
}

/** The query of a relation that a model names in a method. */
export function relationOf(tracer: Tracing, owner: Value, name: string): Outside | undefined {
  const type = classOf(tracer, owner)
  const method = type && allMethods(tracer, type).find(({ code }) => code.name === name)
  // The method is called without arguments below, so one with a parameter that has no default
  // can't be read as a relation.
  if (!method || method.code.parameters.some(({ value }) => !value)) return undefined
  const made = oneOf(tracer.call({ ...method, self: instanceOf(type) }, [], method.scope.module))
  const asked = askedIn(made)
  if (!asked) return undefined
  // The column is named after the method, not after the model: `author()` with
  // `belongsTo(User::class)` looks at `author_id`, unless the relation names a key.
  const column = oneOf(tracer.member(instanceOf(type), asked.key ?? `${snake(name)}_id`, type.module))
  // A nullable column has a list of types, such as `integer` and `null`. Then, or if the column
  // isn't known, a relation to one thing may find none.
  const mayLack = column.is !== 'shaped' || Array.isArray(column.schema.type)
  if (asked.finds === 'one' && mayLack) asked.finds = 'maybe one'
  return made as Outside
}

// ---- What stands in a query

/** `with('items.product:id,name', ['customer' => fn ($query) => …])` */
function load(call: Call, query: Outside, said: Value): void {
  // Arrays of PHP may mix both forms: in `['items', 'customer' => fn …]` the first entry has the
  // key `0`, and its value is the name. Under a key that is a name, a function gets the query of
  // that relation, so its `select` or `with` narrows the relation and not the outer query; any
  // other value is loaded within it.
  const asked = query.data as Asked
  const one = oneOf(said)
  const name = plainTextOf(one)
  if (one.is === 'list') for (const item of one.items) load(call, query, item)
  else if (one.is === 'object') {
    for (const [key, how] of one.members) {
      const inner = /^\d+$/.test(key) ? undefined : loadNamed(call, asked, key)
      if (/^\d+$/.test(key)) load(call, query, how)
      else if (inner && how.is === 'function') call.tracer.call(how, [inner], call.module)
      else if (inner) load(call, inner, how)
    }
  } else if (name === undefined) asked.isOpen = true
  else loadNamed(call, asked, name)
}

function loadNamed(call: Call, asked: Asked, said: string): Outside | undefined {
  // `items.product:id,name` splits into the path `items.product` and the columns `id,name`. The
  // path is followed one name at a time, and the recursive call gets it without the columns, so
  // these are chosen once, on the query of `product`.
  const [names = '', columns] = said.split(':')
  const [first = '', ...rest] = names.split('.')
  // A relation that is loaded already keeps its query: `items.product` and `items.tax` both add to
  // the one of `items`, instead of the second replacing the first.
  const query = asked.loaded.get(first) ?? relationOf(call.tracer, asked.of, first)
  if (!query) {
    // The name isn't a relation that can be read, so the row is marked as partly known rather than
    // shown as complete.
    asked.isOpen = true
    return undefined
  }
  asked.loaded.set(first, query)
  const inner = rest.length > 0 ? loadNamed(call, query.data as Asked, rest.join('.')) : query
  if (columns && inner) for (const name of columns.split(',')) choose(call, inner.data as Asked, name)
  return inner
}

/** What functions of a database give. */
const workedOut = {
  integer: /^[\s(]*(?:count|year|month|day|hour|length)\s*\(/i,
  number: /\b(?:sum|avg|round|count)\s*\(/i,
  string: /^[\s(]*(?:date|date_format|concat|lower|upper|group_concat|substr\w*|to_char|strftime)\s*\(/i,
}

/** `select('id', 'customers.name as customer', DB::raw('count(*) as total'))` */
function choose(call: Call, asked: Asked, said: Value | string): void {
  const one = typeof said === 'string' ? said : oneOf(said)
  if (typeof one !== 'string' && one.is === 'list') {
    for (const item of one.items) choose(call, asked, item)
    return
  }
  // `addSelect(['last' => Order::select('id')->latest()])`
  if (typeof one !== 'string' && one.is === 'object') {
    // Each key names a subquery. Its result is not worked out, but the row still has a field of
    // that name.
    for (const name of one.members.keys()) asked.more.set(name, unknown)
    return
  }
  const isRaw = typeof one !== 'string' && one.is === 'outside'
  const text = typeof one === 'string' ? one : plainTextOf(isRaw ? one.args?.[0] : one)
  // `customers.name as customer` gives the table `customers`, the column `name` and the alias
  // `customer`. Anything with brackets or operators doesn't match, and is handled as an expression
  // below.
  const [, table, column, alias] = /^\s*(?:(\w+)\.)?(\w+|\*)(?:\s+as\s+(\w+))?\s*$/i.exec(text ?? '') ?? []
  const own = asked.of.is === 'type' ? instanceOf(asked.of) : asked.of
  if (column === '*') {
    // Named extras such as `customer` move to `more` before `only` goes, or they would be lost.
    // Columns without a value need no move, since all of them are there now.
    for (const [name, value] of asked.only ?? []) if (value) asked.more.set(name, value)
    asked.isWhole = true
    delete asked.only
    return
  }
  // After a `*`, `only` isn't made again: a later choice adds to the whole row through `more`, and
  // doesn't narrow it.
  if (!asked.isWhole) asked.only ??= new Map()
  const chosen = asked.only ?? asked.more
  if (!column) {
    // `count(*) as total`, `COALESCE(SUM(size), 0) as size`
    const [, worked = '', name] = /^([\s\S]+)\s+as\s+['"`]?(\w+)['"`]?\s*$/i.exec(text ?? '') ?? []
    // The first pattern that fits decides. `count(*)` begins with `count` and is an integer;
    // `COALESCE(SUM(size), 0)` begins with something else, but has a `sum(` inside and is a
    // number. An expression that fits none keeps its name, with an unknown value.
    const given = Object.entries(workedOut).find(([, how]) => how.test(worked))?.[0]
    if (name) chosen.set(name, given ? shaped({ type: given }) : unknown)
    else asked.isOpen = true
    return
  }
  const name = alias ?? column
  const elsewhere = table && columnAt(call.tracer, table, column)
  const value = elsewhere ? shaped(elsewhere) : call.tracer.member(own, column, call.module)
  // A column under its own name is noted without a value, so the model goes on to say what it
  // holds. An alias needs the value, because the model has no such column.
  const isOwn = name === column && (own.is === 'instance' ? isKnown(value) : Object.hasOwn(rowIn(own), name))
  if (isOwn) asked.only?.set(name, undefined)
  else chosen.set(name, value)
}

/**
 * `how` gets the relation in snake case and gives the usual name of the field with its value.
 * `withCount('items')` adds `items_count`, while `withCount('items as sold')` adds `sold`.
 */
const naming =
  (how: (name: string, call: Call) => [string, Value]): Native =>
  (call) => {
    const query = queryOf(call)
    const { more } = query.data as Asked
    // In `['items' => fn …, 'notes']`, the first name is a key and the second a value under a
    // number, so keys made of digits are followed to their values.
    const names = (value: Value): string[] => {
      const one = oneOf(value)
      if (one.is === 'object')
        return [...one.members].flatMap(([key, item]) => (/^\d+$/.test(key) ? names(item) : [key]))
      return one.is === 'list' ? listOfTexts(one) : [plainTextOf(one) ?? ''].filter(Boolean)
    }
    const [first = unknown, ...others] = call.args
    for (const said of [first, ...others.filter(({ is }) => is === 'text')].flatMap(names)) {
      const [name = '', alias] = said.split(/\s+as\s+/i)
      const [usual, value] = how(snake(name), call)
      more.set(alias ?? usual, value)
    }
    return query
  }

/**
 * `withSum('items', 'price')` adds `items_sum_price`. It may be null, because a database gives
 * null for a sum over no rows.
 */
const aggregated =
  (how: string): Native =>
  (call) => {
    const query = queryOf(call)
    const [relation = '', column = ''] = call.args.map(plainTextOf)
    ;(query.data as Asked).more.set(
      `${snake(relation)}_${how}_${column}`,
      shaped({ type: ['number', 'null'] }),
    )
    return query
  }

/**
 * Only a list chooses columns. `make` comes here too, by way of `one`, and the named attributes
 * that it gets must not narrow the row.
 */
const withColumns = (call: Call, columns: Value | undefined): Outside => {
  const query = queryOf(call)
  const one = oneOf(columns)
  if (one.is === 'list') for (const item of one.items) choose(call, query.data as Asked, item)
  return query
}

const one = (call: Call): Value => rowOf(call.tracer, withColumns(call, call.args[0]).data as Asked)

/** `Car::find($id)`, and `Car::find($ids)`, which finds as many. */
const found: Native = (call) => {
  const query = withColumns(call, call.args[1])
  const asked = query.data as Asked
  const id = oneOf(call.args[0])
  // Several are found for a list, or for an input that is known to hold one. Otherwise an input is
  // a single key, and takes the type of the key of the model.
  const isMany =
    id.is === 'list' ||
    (id.is === 'input' && (id.input.item !== undefined || id.input.schema?.type === 'array'))
  if (isMany) return list([rowOf(call.tracer, asked)], true)
  if (id.is === 'input' && asked.of.is === 'type') id.input.becomes(keyOf(call.tracer, asked.of))
  return rowOf(call.tracer, asked)
}

/** There may be none; unless the program catches that, the answer is 404. */
export const notFound = outside('ModelNotFoundException()', { args: [constant(404)] })

const missing =
  (make: Native): Native =>
  (call) => {
    // The error is noted before the row is made, so the 404 is among the outcomes of each such
    // call.
    call.tracer.thrown.push(notFound)
    return make(call)
  }

const paged =
  (kind: string, parameter: string, schema = integer): Native =>
  (call) => {
    // Making a page also changes the contract: the request gets a query parameter `page` or
    // `cursor`, though the program never reads it itself. Columns are the second argument here,
    // after the size of a page.
    call.tracer.contract.query.get(parameter).schema = schema
    return pageOf(kind, rowOf(call.tracer, withColumns(call, call.args[1]).data as Asked), call)
  }

/**
 * The column is read from the row and not from the model, so that an alias or a count that the
 * query added is found, too. Of `orders.total`, the part after the last dot counts.
 */
const columnOf = (call: Call): Value => {
  const asked = queryOf(call).data as Asked
  return call.tracer.member(
    rowOf(call.tracer, asked),
    plainTextOf(call.args[0])?.split('.').at(-1) ?? '',
    call.module,
  )
}

/**
 * `scopeOpen($query)` of a model is what `Order::open()` does, and `$query->open()`. All else narrows what is found; what
 * it is handed may read the request.
 */
const narrowed: Native = (call) => {
  const { tracer, module, args } = call
  const query = queryOf(call)
  const { of } = query.data as Asked
  const called = String(call.data)
  const name = `scope${called.charAt(0).toUpperCase()}${called.slice(1)}`
  const scope = of.is === 'type' ? oneOf(tracer.member(instanceOf(of), name, module)) : unknown
  if (scope.is !== 'function') {
    // Functions handed to calls like `whereHas` may ask about other things. They run on an empty
    // query, which shows what they read from the request without changing what this one finds.
    const other = asking(unknown)
    for (const one of args) if (one.is === 'function') tracer.call(one, [other], module)
    return query
  }
  const found = tracer.call(scope, [query, ...args], module)
  const isFound = (value: Value) =>
    isQuery(value) || kindOfPage(value) !== undefined || /^(?:list|shaped|instance|object)$/.test(value.is)
  // A scope may return nothing after it changed the query. Its result counts only if every
  // possible one is a query, a page or something found; otherwise the chain goes on with the
  // query.
  return allOf(found).every(isFound) ? found : query
}

/** `$query->when($request->mail, fn ($query, $mail) => $query->where('mail', $mail))` */
const continued: Native = (call) => {
  const query = queryOf(call)
  const [first = unknown] = call.args
  // Both the function for a condition that holds and the one for the other case run on this same
  // query, so what either adds is kept. The condition itself is their second argument.
  for (const one of call.args) if (one.is === 'function') call.tracer.call(one, [query, first], call.module)
  return query
}

const finding: Record<string, Native> = {
  ...each('when unless tap', continued),
  // There is a function of this name, too.
  join: queryOf,
  ...each('all get cursor', ((call) => list([one(call)], true)) as Native),
  find: found,
  ...each('first make', one),
  // The arguments are conditions here, and `one` would take a list among them for columns.
  firstWhere: (call) => one({ ...call, args: [] }),
  ...creating((call) => filling({ ...call, self: (queryOf(call).data as Asked).of })),
  findOrFail: missing(found),
  ...each('firstOrFail sole', missing(one)),
  paginate: paged('LengthAwarePaginator', 'page'),
  simplePaginate: paged('Paginator', 'page'),
  cursorPaginate: paged('CursorPaginator', 'cursor', string),
  ...each('count increment decrement', () => shaped(integer)),
  ...each('sum avg', () => shaped(number)),
  ...each('max min', columnOf),
  ...each('exists doesntExist', () => shaped(boolean)),
  toSql: () => shaped(string),
  // `Order::pluck('id')`, `$query->value('name')`
  pluck: (call) =>
    call.args.length > 1
      ? shaped({ type: 'object', additionalProperties: schemasOf(call.tracer).ofValue(columnOf(call)) })
      : list([columnOf(call)], true),
  value: columnOf,
  ...each('with withWhereHas', ((call) => {
    const query = queryOf(call)
    for (const said of call.args) load(call, query, said)
    return query
  }) as Native),
  ...each('select addSelect', ((call) => {
    const query = queryOf(call)
    for (const said of call.args) choose(call, query.data as Asked, said)
    return query
  }) as Native),
  selectRaw: (call) => {
    const query = queryOf(call)
    // Commas split only outside of brackets: `COALESCE(size, 0) as size, id` has two parts. A text
    // that can't be read gives one empty part, by which `choose` marks the query as open.
    const parts = plainTextOf(call.args[0])?.split(/,(?![^()]*\))/) ?? ['']
    for (const part of parts) choose(call, query.data as Asked, part)
    return query
  },
  withCount: naming((name) => [`${name}_count`, shaped(integer)]),
  withExists: naming((name) => [`${name}_exists`, shaped(boolean)]),
  ...Object.fromEntries(
    ['sum', 'avg', 'min', 'max'].map((how) => [
      `with${how[0]!.toUpperCase()}${how.slice(1)}`,
      aggregated(how),
    ]),
  ),
}

// ---- Relations, and changes to what was found

/** `$this->hasMany(Comment::class)` asks for those that belong to it. */
const relation =
  (finds: Asked['finds']): Native =>
  ({ args, tracer }) => {
    // The key is kept only for `belongsTo`, whose column is in the table of the model that names
    // the relation. For `hasMany` or `hasOne` it belongs to the other table, and says nothing
    // about whether there may be none.
    const key = plainTextOf(args[1])
    return asking(classOf(tracer, args[0]) ?? unknown, { finds, ...(key && finds === 'one' && { key }) })
  }

/** What connects two things comes along with each. */
const connected =
  (isOfAnyKind: boolean): Native =>
  ({ self, args, tracer }) => {
    const of = classOf(tracer, args[0])
    const owner = classOf(tracer, self)
    const keyFor = (type: Located<'type'> | undefined) => `${snake(type?.code.name ?? '')}_id`
    const [, second, third, fourth] = args.map(plainTextOf)
    const keys = isOfAnyKind ? [`${second}_id`, keyFor(of)] : [third ?? keyFor(owner), fourth ?? keyFor(of)]
    // Without a name of its own, the connecting table has both models in alphabetical order:
    // `User` and `Role` give `role_user`.
    const names = [owner, of].map((type) => snake(type?.code.name ?? '')).toSorted()
    const between = isOfAnyKind ? pluralOf(second ?? '') : (second ?? names.join('_'))
    const table = tablesOf(tracer).get(between)
    // The types come from the table if it is known; a key that isn't found there counts as an
    // integer.
    const members = keys.map((name) => [name, shaped(table?.get(name)?.schema ?? integer)] as const)
    const kind = [`${second}_type`, shaped(string)] as const
    return asking(of ?? unknown, {
      more: new Map([['pivot', object(isOfAnyKind ? [...members, kind] : members)]]),
      between,
    })
  }

const withPivot: Native = ({ self, args, tracer }) => {
  const { more, between = '' } = askedIn(self) ?? {}
  const pivot = oneOf(more?.get('pivot'))
  const table = tablesOf(tracer).get(between)
  for (const name of args.flatMap((said) => plainTextOf(said) ?? listOfTexts(said))) {
    const column = table?.get(name)
    const value = column ? shaped(column.isNullable ? orNull(column.schema) : column.schema) : unknown
    // The columns go into the `pivot` that `connected` made, so rows made from this relation
    // afterwards have them. A query without a `pivot` stays as it is.
    if (pivot.is === 'object') pivot.members.set(name, value)
  }
  return self
}

/** `$order->load('items');` changes the thing itself, whatever it is called there. */
export function changed({ scope, self }: Call, value: Value): Value {
  // Names are compared by the value they hold, through all outer scopes, so each variable that
  // holds the same thing sees the change.
  for (let inner = scope; inner; inner = inner.parent)
    for (const [name, one] of inner.names) if (one === self) inner.names.set(name, value)
  return value
}

const loading: Native = (call) => {
  const { self = unknown, tracer, args } = call
  const one = oneOf(self)
  const type = classOf(tracer, one.is === 'list' ? one.items[0] : one)
  if (!type) return self
  // A query of its own serves only to gather the relations; they are then laid over each row
  // through `like`, which keeps what the row had before. For a list, the first item tells the
  // model of all.
  const query = asking(type)
  for (const said of args) load(call, query, said)
  const { loaded, isOpen } = query.data as Asked
  const members = [...loaded].map(([name, inner]): [string, Value] => [snake(name), foundBy(tracer, inner)])
  const more = (row: Value): Value => {
    const made: Value = { ...object(members), like: [row] }
    if (isOpen) partlyKnown(tracer).add(made)
    // The new value takes over the mark of the row it replaces, so that loading relations doesn't
    // hide how the row was created.
    return mark(made, createdAs(row))
  }
  return changed(call, one.is === 'list' ? { ...one, items: one.items.map(more) } : more(one))
}

export const models = ['Model', 'Authenticatable', 'Pivot', 'User']

const table: Native = ({ tracer, args }) => {
  // `orders as o` is looked up as `orders`.
  const columns = tablesOf(tracer).get(plainTextOf(args[0])?.split(/\s/)[0] ?? '')
  // A row of its own has dates as the store writes them, and flags as numbers or not.
  const plain = ([name, { schema, isNullable }]: [string, { schema: object; isNullable: boolean }]) => {
    const { type } = recordOf(schema)
    // Only the type is kept: a nullable `date-time` becomes a string or null, without its format.
    return [name, type === 'boolean' ? {} : { type: isNullable ? [type, 'null'] : type }]
  }
  const properties = columns && Object.fromEntries([...columns].map(plain))
  return asking(properties ? shaped({ type: 'object', properties }) : unknown)
}

/**
 * Names without an entry of their own fall to `*`. For models, that is a query only when called on
 * the class, as in `Order::open()`; a call on a single model gives undefined here. Relations are
 * listed under `any`, whatever they are called on.
 */
export const queryCalls: Record<string, Native> = {
  ...methodsOf([...models, path], finding),
  ...each(models.map((name) => `${name}.*`).join(' '), ((call) =>
    oneOf(call.self).is === 'type' ? narrowed(call) : undefined) as Native),
  [`${path}.*`]: narrowed,
  [`${path}.withPivot`]: withPivot,
  [`${path}.withTimestamps`]: (call) =>
    withPivot({
      ...call,
      args: [list(['created_at', 'updated_at'].map((name): Value => ({ is: 'text', text: name })))],
    }),
  'DB.table': table,
  ...methodsOf(['any'], {
    ...each('hasMany hasManyThrough morphMany', relation('many')),
    belongsToMany: connected(false),
    ...each('morphToMany morphedByMany', connected(true)),
    belongsTo: relation('one'),
    ...each('hasOne morphOne hasOneThrough', relation('maybe one')),
    // The row itself names the model it belongs to, so the model stays unknown here.
    morphTo: () => asking(unknown, { finds: 'maybe one' }),
    ...each('load loadMissing', loading),
  }),
}
