import type { JsonObject } from '../../../base/record'
import type { TypeCode } from '../../code'
import type { Native, Property, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  constant,
  instanceOf,
  type Located,
  type Module,
  membersOf,
  oneOf,
  plainTextOf,
  shaped,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { anything, each, format, isAnything } from '../../types/basics'
import { orNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import { allMethods, classOf, Marks } from '../marks'
import { pluralOf } from '../plural'
import { listOfTexts } from './laravel-rules'
import { type Table, tablesOf } from './laravel-tables'

// What a model of Laravel says of its table: the columns, what they are read as, and which of them are shown.

export type Model = Pick<Located<'type'>, 'code' | 'module'>

function tableOf(tracer: Tracing, { name }: TypeCode, said: string | undefined): Table | undefined {
  const tables = tablesOf(tracer)
  const own = said ?? name.replace(/(?<=[a-z0-9])([A-Z])/g, '_$1').toLowerCase()
  // `DeviceSettings` are several already.
  return said ? tables.get(own) : (tables.get(pluralOf(own)) ?? tables.get(own))
}

/** What a model says in a field of its own, or one that it builds on. */
function saidIn(tracer: Tracing, { code, module }: Model, name: string): Value | undefined {
  const value = code.fields.find((one) => one.name === name)?.value
  if (value) return tracer.evaluate(value, module.scope)
  for (const base of code.bases) {
    const of = tracer.meanings.of({ type: base, module })
    const found = of.is === 'defined' && of.code !== code ? saidIn(tracer, of, name) : undefined
    if (found) return found
  }
  return undefined
}

interface Held {
  columns: Map<string, JsonObject>
  /** Neither a migration nor the model says which columns there are. */
  isUntold: boolean
  /** Those that an enumeration of the program reads. */
  choices: Map<string, Value>
  /** What a model never shows. */
  hidden: (name: string) => boolean
  /** What it works out whenever it is shown. */
  added: string[]
  /** The relations that are always loaded with it. */
  loaded: string[]
  /** The columns that a request may set. */
  taken: string[]
  /** Migrations may use models, too, before the tables of these are complete. */
  isCurrent: () => boolean
}

/** Steps that suffice to read what a model says of itself. */
const enough = 2000

const heldByAll = once((): Map<TypeCode, Held> => new Map())

export function heldBy(tracer: Tracing, { code, module }: Model): Held {
  const known = heldByAll(tracer)
  const before = known.get(code)
  if (before?.isCurrent()) return before
  // What works out the columns may ask for one.
  const none: Held = {
    columns: new Map(),
    isUntold: false,
    choices: new Map(),
    hidden: () => false,
    added: [],
    loaded: [],
    taken: [],
    isCurrent: () => true,
  }
  known.set(code, none)
  // Whoever asks first may have few steps left.
  const held = tracer.limited(enough, () => readHeld(tracer, { code, module }))
  known.set(code, held)
  return held
}

function readHeld(tracer: Tracing, { code, module }: Model): Held {
  const said = (name: string) => saidIn(tracer, { code, module }, name)
  const method = allMethods(tracer, { code, module }).find((one) => one.code.name === 'casts')
  const casts = new Map([
    ...membersOf(said('casts')),
    ...membersOf(method && tracer.call(method, [], module)),
  ])
  const marks = new Marks(tracer, module, code)
  // `protected $hidden = ['password']`, or `#[Hidden(['password'])]`
  const listed = (name: string) => [
    ...listOfTexts(said(name.toLowerCase())),
    ...listOfTexts(marks.value(marks.find(code, name))),
  ]
  const called = textOf(said('table'))
  const table = tableOf(tracer, code, called)
  const size = table?.size
  const names = table?.isWhole
    ? [...table.keys()]
    : new Set([
        'id',
        ...listed('Fillable'),
        ...casts.keys(),
        ...(table?.keys() ?? []),
        'created_at',
        'updated_at',
      ])
  const documented = (name: string) => {
    const type = code.fields.find((one) => one.name === name)?.type
    return type && schemasOf(tracer).ofType({ type, module })
  }
  const columns = new Map<string, JsonObject>()
  const choices = new Map<string, Value>()
  for (const name of names) {
    const column = table?.get(name)
    const cast = casts.get(name)
    const schema = castSchema(cast, tracer) ?? column?.schema ?? documented(name) ?? usual[name] ?? {}
    columns.set(name, column?.isNullable ? orNull(schema) : schema)
    if (cast?.is !== 'type' || cast.code.sort !== 'enum') continue
    const choice = instanceOf(cast)
    choices.set(name, column?.isNullable ? { is: 'either', of: [choice, constant(null)] } : choice)
  }
  const [hidden, visible] = [new Set(listed('Hidden')), new Set(listed('Visible'))]
  const fillable = listed('Fillable')
  const guarded = new Set([...listed('Guarded'), 'id', 'created_at', 'updated_at', 'deleted_at'])
  const isOpen = said('guarded') && !guarded.has('*')
  return {
    columns,
    isUntold: !table?.isWhole,
    choices,
    hidden: (name) => hidden.has(name) || (visible.size > 0 && !visible.has(name)),
    added: listed('Appends'),
    loaded: listOfTexts(said('with')),
    taken: fillable.length > 0 || !isOpen ? fillable : [...names].filter((name) => !guarded.has(name)),
    isCurrent: () => tableOf(tracer, code, called)?.size === size,
  }
}

const usual: Record<string, JsonObject> = {
  id: { type: 'integer' },
  created_at: format('date-time'),
  updated_at: format('date-time'),
}

const castKinds: Record<string, JsonObject> = {
  ...each('int integer timestamp', { type: 'integer' }),
  ...each('float double real', { type: 'number' }),
  ...each('bool boolean', { type: 'boolean' }),
  ...each('datetime immutable_datetime', format('date-time')),
  ...each('date immutable_date', format('date-time')),
  ...each('object AsArrayObject', { type: 'object' }),
  // They hold lists as well as objects.
  ...each('array json collection AsCollection', anything),
  // A number with a fixed count of digits is kept as a text.
  ...each('string hashed encrypted decimal AsStringable', { type: 'string' }),
}

function castSchema(value: Value | undefined, tracer: Tracing): JsonObject | undefined {
  if (value?.is === 'type') {
    // `class Money implements CastsAttributes { public function get($model, $key, $value, $attributes) { … } }`
    const get = allMethods(tracer, value).find(({ code }) => code.name === 'get')
    const made = get ? tracer.call(get, [unknown, unknown, unknown, unknown], get.scope.module) : value
    return schemasOf(tracer).ofValue(made)
  }
  const type = value?.is === 'outside' ? value.types?.[0]?.type : undefined
  const name =
    type?.is === 'named'
      ? type.name.split('\\').at(-1)
      : plainTextOf(value)
          ?.replace(/^encrypted:/, '')
          .split(':')[0]
  return castKinds[name ?? '']
}

/** `$order->count`: what the table of its model has there. */
export const columnIn: Property = (self, tracer, name) => {
  const type = tracer.isStarting ? undefined : classOf(tracer, self)
  if (!type) return undefined
  const { columns, choices } = heldBy(tracer, type)
  const schema = columns.get(name)
  const isTold = schema && (Object.keys(schema).length > 0 || isAnything(schema))
  return choices.get(name) ?? (isTold ? shaped(schema) : undefined)
}

/** What a model is found by, in a column of its table: mostly the number that it has there. */
export function keyOf(tracer: Tracing, model: Model, column?: string): JsonObject {
  if (!column && /HasUuids|HasUlids|Passport/.test(JSON.stringify(model.code.bases)))
    return { type: 'string' }
  const known = heldBy(tracer, model).columns.get(column ?? 'id')
  return typeof known?.type === 'string' ? known : { type: column ? 'string' : 'integer' }
}

/** `getRouteKeyName()`: addresses may name a model by another column. */
function routeKeyOf(tracer: Tracing, model: Model): string | undefined {
  const method = allMethods(tracer, model).find(({ code }) => code.name === 'getRouteKeyName')
  return method && plainTextOf(tracer.call(method, [], method.scope.module))
}

/** How an address names a model: `resolveRouteBinding($value)` may look elsewhere, or for what the value stands for. */
export function foundBy(tracer: Tracing, model: Model, column?: string): JsonObject {
  const own = allMethods(tracer, model).find(({ code }) => code.name === 'resolveRouteBinding')
  const source = own ? tracer.program.excerpt(own.scope.module.path, own.code.line, own.code.lastLine) : ''
  const [, place, sought = ''] = /where\(\s*['"](\w+)['"]\s*,\s*([^\n]*)/.exec(source) ?? []
  if (/^[\w>:$-]+\(\s*\$value/.test(sought)) return { type: 'string' }
  return keyOf(tracer, model, column ?? place ?? routeKeyOf(tracer, model))
}

/** `Route::bind('car', fn ($plate) => Car::withPlate($plate))`: what finds a model that an address names. */
export const finders = once((): Map<string, Located<'function'>> => new Map())

/** `$order->fill($request->all())` takes the columns that a model lets requests set. */
export const filling: Native = ({ tracer, self, args }) => {
  const model = classOf(tracer, self)
  if (!model) return unknown
  const { columns, taken } = heldBy(tracer, model)
  for (const arg of args.map(oneOf)) {
    // `['name' => $request->input('name')]`
    for (const [name, value] of arg.is === 'object' ? arg.members : []) {
      const schema = columns.get(name)
      if (value.is === 'input' && schema && Object.keys(schema).length > 0) value.input.becomes(schema)
    }
    if (arg.is !== 'input' || arg.input.isPart) continue
    // The program may have lifted that everywhere.
    if (taken.length === 0) arg.input.isPassedOn = true
    for (const name of taken) {
      const schema = columns.get(name)
      if (schema && !arg.input.written.has(name) && !arg.input.get(name).isSaid)
        arg.input.get(name).schema = schema
    }
  }
  return instanceOf(model)
}

/** Whether a class builds on one of a package that is called like this. */
export const buildsOn = (pattern: RegExp) =>
  function builds(tracer: Tracing, type: TypeCode, module: Module): boolean {
    return type.bases.some((base) => {
      const of = tracer.meanings.of({ type: base, module })
      return of.is === 'foreign'
        ? pattern.test(of.name)
        : of.is === 'defined' && of.code !== type && builds(tracer, of.code, of.module)
    })
  }
export const isModel = buildsOn(/^(?:Model|Eloquent|Authenticatable|Pivot|User)$/)
