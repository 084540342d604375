/*
 * Turns Django model classes and their column calls into schemas and values that can be followed
 * further. `fields` maps column names to natives; a foreign key first finds its target and takes
 * over the type of that model's key, which `ownKey` looks for in the class and its bases. `model`
 * completes the schema of a class with an `id`, the columns of known packages and keys to itself,
 * while `person` and `ownPerson` add user columns and then hand over to `model`. Properties such
 * as `throughKey` and `keyOfThing` answer attribute reads. The only state kept between calls is
 * the `keys` cache, held per class.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { type Argument, named, type TypeCode } from '../../code'
import type { Call, Derived, Native, Property, Tracing } from '../../program/natives'
import { Shape } from '../../program/shape'
import {
  instanceOf,
  type Located,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { binary, boolean, each, format, integer, number, string } from '../../types/basics'
import { withSent } from '../../types/given'
import { schemasOf } from '../../types/schemas'
import { foreignBases } from './django-classes'
import { column, jsonColumn } from './django-columns'
import { beyondClass } from './django-queries'
import { settingNamed } from './django-settings'

// The models of Django: what their columns hold, their keys, and the users of the framework.

/** The model that a foreign key leads to. */
function relatedTo({ tracer, args, named, module }: Call): Value {
  const said = named.get('to') ?? args[0]
  // `'shop.Customer'` gives the name `Customer` and the app `shop`. A bare `'Customer'` leaves the
  // app undefined, so `modelOf` finds nothing and the name is looked up in the module of the call.
  const [name, app] = plainTextOf(said)?.split('.').reverse() ?? []
  return oneOf(name ? (modelOf(tracer, app, name) ?? tracer.names.find(module, name, 'type')) : said)
}

/** A foreign key holds the primary key of its model: a number, unless the model says otherwise. */
const keyColumn: Native = (call) => {
  const to = relatedTo(call)
  // A target whose key is `UUIDField(primary_key=True)` makes this column a uuid text. A target
  // that isn't a class of the program, or names no key, leaves an integer.
  const made = column((to.is === 'type' && ownKey(call.tracer, to)) || integer)(call)
  // The code reads the other thing there: `order.owner.name`.
  const typed =
    to.is === 'type'
      ? instanceOf(to).typed
      : to.is === 'outside'
        ? { type: named(to.path), module: call.module }
        : undefined
  // The type of the target travels with the value, because `throughKey` reads it from there to get
  // from the key to the columns of the other model.
  return made?.is === 'outside' && typed ? { ...made, types: [typed] } : made
}

/** Several of another model are a list of their keys. */
const keysColumn: Native = (call) => {
  const to = relatedTo(call)
  const items = (to.is === 'type' && ownKey(call.tracer, to)) || integer
  return column({ type: 'array', items })(call)
}

/** `parent = models.ForeignKey('self')` holds a key of the same model. */
function withOwnKeys({ code }: Pick<Located<'type'>, 'code'>, key: JsonObject, all: JsonObject): JsonObject {
  // Lists are left out: a many-to-many field to `'self'` holds several keys, and writing the type
  // of one key over it would lose the array.
  const own = code.fields.filter(
    ({ name, value }) =>
      value?.is === 'call' && value.args.slice(0, 1).some(namesSelf) && recordOf(all[name]).type !== 'array',
  )
  const changed = own.map(({ name }) => {
    const { type, ...rest } = recordOf(all[name])
    // A column that may be null keeps that: with a uuid key, `['integer', 'null']` becomes
    // `['string', 'null']` with the format `uuid`. `type` comes last so that it wins over the one
    // spread from `key`.
    return [name, { ...rest, ...key, type: Array.isArray(type) ? [key.type, 'null'] : key.type }]
  })
  return { ...all, ...Object.fromEntries(changed) }
}
/**
 * A positional argument has no name and is taken as `to`, so `ForeignKey('self')` and
 * `ForeignKey(to='self')` both count.
 */
const namesSelf = ({ name = 'to', value }: Argument) =>
  name === 'to' && value.is === 'text' && value.value === 'self'

/** `order.owner.name`: what stands in the other model. */
export const throughKey: Property = (self, tracer, name) => {
  const typed = self.is === 'outside' ? self.types?.[0] : undefined
  if (!typed) return undefined
  // A class of the program is read as an instance, with its methods and further keys; for others
  // there is only the schema to look into.
  if (tracer.meanings.of(typed).is === 'defined')
    return tracer.member({ is: 'instance', typed }, name, typed.module)
  const schemas = schemasOf(tracer)
  const part = recordOf(schemas.resolved(schemas.ofType(typed)).properties)[name]
  return part ? shaped(recordOf(part)) : undefined
}

/** `order.owner_id` */
const keyNamed: Property = (self, tracer, name) => {
  const typed = self.is === 'instance' ? self.typed : self.is === 'object' ? self.type : undefined
  const other = typed && name.endsWith('_id') && tracer.member(self, name.slice(0, -3), typed.module)
  // The chain above can end in false, which has to become undefined: `ofModel` goes on to
  // `beyondClass` by `??`, and that would stop at false.
  return (other && Shape.in(other)?.value) || undefined
}

export const ofModel: Property = (self, tracer, name) =>
  keyNamed(self, tracer, name) ?? beyondClass(self, tracer, name)

/** `order.id` and `order.pk`, whatever the model calls its key. */
export const keyOfThing: Property = (self, tracer) => {
  const typed = self.is === 'instance' ? self.typed : self.is === 'object' ? self.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return shaped((meaning?.is === 'defined' && ownKey(tracer, meaning)) || integer)
}

/** `'shop.Customer'`, as settings and models name one of another application. */
function modelOf({ program, names }: Tracing, app: string | undefined, name: string): Value | undefined {
  const places = app ? [`/${app}/models.py`, `/${app}/models/__init__.py`] : []
  // The slash put before the path makes the app match as a whole folder: `shop/models.py` fits the
  // app `shop`, `myshop/models.py` doesn't.
  const path = program.paths.find((one) => places.some((place) => `/${one}`.endsWith(place)))
  const module = path === undefined ? undefined : program.module(path)
  return module && names.exported(module, name, 'type')
}

/** `number = models.IntegerField(primary_key=True)` */
function keyIn(code: TypeCode): TypeCode['fields'][number] | undefined {
  // `has` is asked instead of `get`, since a class without a key is remembered as undefined and
  // would otherwise be searched again each time.
  if (!keys.has(code))
    keys.set(
      code,
      code.fields.find(({ value }) => JSON.stringify(value ?? '').includes('"primary_key"')),
    )
  return keys.get(code)
}
const keys = new WeakMap<TypeCode, TypeCode['fields'][number] | undefined>()

/**
 * The type and format of the key that a class or one of its bases names, searched depth first in
 * the order of the bases. Undefined means that none was found within the depth limit; the callers
 * then choose an integer.
 */
export function ownKey(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): JsonObject | undefined {
  const key = keyIn(code)
  const shape = key?.value && Shape.in(tracer.evaluate(key.value, module.scope))
  // Only type and format are passed on. An `AutoField` is read-only in its own table, but a
  // foreign key that holds its value has to stay writable.
  if (shape)
    return Object.fromEntries(Object.entries(shape.schema).filter(([name]) => /^(?:type|format)$/.test(name)))
  for (const type of depth < 8 ? code.bases : []) {
    const base = tracer.meanings.of({ type, module })
    const found = base.is === 'defined' && base.code !== code && ownKey(tracer, base, depth + 1)
    if (found) return found
  }
  return undefined
}

/**
 * The calls to `column` run while the module loads, so `keyColumn` and `keysColumn` have to be
 * defined above this table.
 */
export const fields: Record<string, Native> = {
  ...each('CharField TextField SlugField GenericIPAddressField', column(string)),
  ...each(
    'IntegerField SmallIntegerField BigIntegerField PositiveIntegerField PositiveSmallIntegerField',
    column(integer),
  ),
  ...each('AutoField BigAutoField', column({ ...integer, readOnly: true })),
  ...each('ForeignKey OneToOneField', keyColumn),
  FloatField: column(number),
  DecimalField: column(format('decimal')),
  BooleanField: column(boolean),
  DateTimeField: column(format('date-time')),
  DateField: column(format('date')),
  TimeField: column(format('time')),
  DurationField: column(string),
  EmailField: column(format('email')),
  URLField: column(format('uri')),
  UUIDField: column(format('uuid')),
  // Written as text: it is not made for people.
  BinaryField: column(string),
  JSONField: jsonColumn,
  // An answer has the address of a file.
  ...each('FileField ImageField', column(withSent(format('uri'), binary))),
  ManyToManyField: keysColumn,
}

/** `class ColorField(models.CharField)` is one of those. */
export const withOwn = (known: Record<string, Native>): Record<string, Native> => ({
  ...known,
  ...Object.fromEntries(Object.entries(known).map(([name, one]) => [`${name}.new`, one])),
})

/** What packages add to a model that builds on theirs. */
export const ofPackages: Record<string, JsonObject> = {
  'treebeard.mp_tree.MP_Node': { path: string, depth: integer, numchild: integer },
  'treebeard.ns_tree.NS_Node': { lft: integer, rgt: integer, tree_id: integer, depth: integer },
  'mptt.models.MPTTModel': { lft: integer, rght: integer, tree_id: integer, level: integer },
  'taggit.models.TagBase': { name: { ...string, maxLength: 100 }, slug: { ...string, maxLength: 100 } },
  ...each('django_extensions.db.models.TimeStampedModel model_utils.models.TimeStampedModel', {
    created: { ...format('date-time'), readOnly: true },
    modified: { ...format('date-time'), readOnly: true },
  }),
  ...each(
    'polymorphic.models.PolymorphicModel django_lifecycle.LifecycleModel django_lifecycle.LifecycleModelMixin',
    {},
  ),
  'safedelete.models.SafeDeleteModel': {
    deleted: { type: ['string', 'null'], format: 'date-time', readOnly: true },
    deleted_by_cascade: { ...boolean, readOnly: true },
  },
}

/** `class Meta: abstract = True`: no table is made of it, so it has no key but one that it names. */
const isAbstract = ({ inner }: TypeCode): boolean =>
  inner.some(
    ({ name, fields }) =>
      name === 'Meta' &&
      fields.some(
        (one) => one.name === 'abstract' && one.value?.is === 'constant' && one.value.value === true,
      ),
  )

/** Each model has a number of its own, unless it says otherwise. */
export const model: Derived = (type, own, tracer) => {
  const { code, module } = type
  // `person` calls `model` again with `username` already among the properties, and the check for
  // that name below is what keeps the two from calling each other forever.
  const isPerson = foreignBases(tracer, type).some((name) => name.endsWith('.AbstractUser'))
  // `class User(BaseModel, AbstractUser)`
  if (isPerson && !Object.hasOwn(recordOf(own.properties), 'username')) return person(type, own, tracer)
  const hasKey = code.fields.some(
    ({ name, value }) => name === 'id' || JSON.stringify(value ?? '').includes('"primary_key"'),
  )
  // Needed even where no `id` is added, because foreign keys to `'self'` take their type from it
  // at the end.
  const ownId = ownKey(tracer, { code, module }) ?? integer
  const key = hasKey || isAbstract(code) ? undefined : ownId
  // `Object.assign` skips undefined, so bases that `ofPackages` doesn't list add nothing.
  const more = Object.assign({}, ...foreignBases(tracer, { code, module }).map((name) => ofPackages[name]))
  // Later spreads win: what the class says by itself replaces columns of packages, and both
  // replace the `id` made here.
  const properties = { ...(key && { id: { ...key, readOnly: true } }), ...more, ...recordOf(own.properties) }
  // `deleted: datetime | None` only tells tools of what a package adds.
  for (const name of notesOf(tracer, type)) if (Object.hasOwn(more, name)) properties[name] = more[name]
  // This comes last because it rewrites columns by name and needs the merged set.
  return { ...own, properties: withOwnKeys({ code }, ownId, properties) }
}

export const userFields: JsonObject = {
  password: string,
  last_login: { type: ['string', 'null'], format: 'date-time' },
  is_superuser: boolean,
  username: { ...string, maxLength: 150 },
  first_name: string,
  last_name: string,
  email: format('email'),
  is_staff: boolean,
  is_active: boolean,
  date_joined: format('date-time'),
  groups: { type: 'array', items: integer },
  user_permissions: { type: 'array', items: integer },
}

/** `class Person(AbstractUser)` has all that the framework's own user has. */
export const person: Derived = (type, own, tracer) => {
  const properties = { ...userFields, ...recordOf(own.properties) }
  // The class's own properties have already replaced those of the framework, so a redefined
  // `email` keeps its own schema when `model` gets it.
  return model(
    type,
    { ...own, properties, required: ['password', 'username', ...listOf(own.required)] },
    tracer,
  )
}

export const baseUsers =
  'django.contrib.auth.models.AbstractBaseUser django.contrib.auth.base_user.AbstractBaseUser'

/**
 * Picked from `userFields` while the module loads, so that object has to stand above and contain
 * each name listed here.
 */
const [loginFields, rightFields] = [
  ['password', 'last_login'],
  ['is_superuser', 'groups', 'user_permissions'],
].map((names) => Object.fromEntries(names.map((name) => [name, userFields[name]!])))

/** `class Person(AbstractBaseUser, PermissionsMixin)` says most of it by itself. */
export const ownPerson: Derived = (type, own, tracer) => {
  const hasRights = foreignBases(tracer, type).some((name) => name.endsWith('.PermissionsMixin'))
  // Without `PermissionsMixin` the spread of false adds nothing. No `username` is put in, as such
  // a class names its login column itself.
  const properties = { ...loginFields, ...(hasRights && rightFields), ...recordOf(own.properties) }
  return model(type, { ...own, properties, required: ['password', ...listOf(own.required)] }, tracer)
}

/** Those that the framework brings along. */
export const described = (name: string, fields: JsonObject, required: string[]) => (tracer: Tracing) => {
  const properties = { id: { ...integer, readOnly: true }, ...fields }
  return schemasOf(tracer).named(name, { type: 'object', properties, required })
}

/** `get_user_model()`: the program's own, or that of the framework. */
export const userModel: Native = ({ tracer }) => {
  const [name, app] = plainTextOf(settingNamed(tracer, 'AUTH_USER_MODEL'))?.split('.').reverse() ?? []
  // The framework's user stands in both when the setting is absent and when it names a model that
  // can't be found.
  return (name && modelOf(tracer, app, name)) || outside('django.contrib.auth.models.User')
}

/** `request.user` */
export function userAsking(tracer: Tracing): Value {
  const [name, app] = plainTextOf(settingNamed(tracer, 'AUTH_USER_MODEL'))?.split('.').reverse() ?? []
  const own = name ? modelOf(tracer, app, name) : undefined
  if (own?.is === 'type') return instanceOf(own)
  // Unlike `userModel`, this gives unknown when the setting names a model that can't be found:
  // describing the framework's user would then claim columns that the real one may lack.
  const schema = name ? undefined : tracer.described('django.contrib.auth.models.User')
  return schema ? shaped(schemasOf(tracer).resolved(schema)) : unknown
}

/** `plans: list[str] = ['free']`: what a class notes for itself is no field of its data. */
export function notesOf(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): string[] {
  // `plans: list[str] = ['free']` and a bare `deleted: datetime` are both noted; `name: str =
  // models.CharField()` is not, since a call makes a column.
  const own = code.fields.flatMap(({ name, type, value }) => (type && value?.is !== 'call' ? [name] : []))
  const above = code.bases.flatMap((type) => {
    const of = tracer.meanings.of({ type, module })
    // Bases outside the program add nothing, and a name may come up twice when two bases share a
    // parent.
    return of.is === 'defined' && of.code !== code && depth < 8 ? notesOf(tracer, of, depth + 1) : []
  })
  return [...own, ...above]
}
