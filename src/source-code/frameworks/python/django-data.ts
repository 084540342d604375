import { type JsonObject, listOf, recordOf } from '../../../base/record'
import { type Argument, named, type TypeCode } from '../../code'
import { field, ownField } from '../../libraries/python-fields'
import {
  columnOf,
  modelSerializer,
  withoutRemoved,
  writtenOrNull,
} from '../../libraries/python-model-serializers'
import { mayBeNull } from '../../libraries/python-options'
import { documentedField } from '../../libraries/python-spectacular'
import {
  type Call,
  type Derived,
  type Knowledge,
  methodsOf,
  type Native,
  type Property,
  type Tracing,
} from '../../program/natives'
import { checked, Shape, shapeValue, without } from '../../program/shape'
import { isVague } from '../../program/vague'
import {
  allOf,
  type Input,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  type Typed,
  unknown,
  type Value,
} from '../../program/values'
import {
  binary,
  boolean,
  each,
  format,
  integer,
  isAnything,
  namedArgument,
  number,
  plain,
  string,
} from '../../types/basics'
import { orNull } from '../../types/combined'
import { allWritten, askedIn, withSent } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { methodOf } from '../marks'
import { addedWhileMade, asMade, chosenIn } from './django-chosen-fields'
import { foreignBases } from './django-classes'
import { column, columnsOfPackages, jsonColumn } from './django-columns'
import { beyondClass, mayBeMissing, objectsOf, queryKnowledge } from './django-queries'
import { settingNamed, settingsOf } from './django-settings'
import { withOwnWriting, writtenKnowledge } from './django-written'

// The models of Django, and the serializers that write them.

/** The model that a foreign key leads to. */
function relatedTo({ tracer, args, named, module }: Call): Value {
  const said = named.get('to') ?? args[0]
  const [name, app] = plainTextOf(said)?.split('.').reverse() ?? []
  return oneOf(name ? (modelOf(tracer, app, name) ?? tracer.names.find(module, name, 'type')) : said)
}

/** A foreign key holds the primary key of its model: a number, unless the model says otherwise. */
const keyColumn: Native = (call) => {
  const to = relatedTo(call)
  const made = column((to.is === 'type' && ownKey(call.tracer, to)) || integer)(call)
  // The code reads the other thing there: `order.owner.name`.
  const typed =
    to.is === 'type'
      ? instanceOf(to).typed
      : to.is === 'outside'
        ? { type: named(to.path), module: call.module }
        : undefined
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
  const own = code.fields.filter(
    ({ name, value }) =>
      value?.is === 'call' && value.args.slice(0, 1).some(namesSelf) && recordOf(all[name]).type !== 'array',
  )
  const changed = own.map(({ name }) => {
    const { type, ...rest } = recordOf(all[name])
    return [name, { ...rest, ...key, type: Array.isArray(type) ? [key.type, 'null'] : key.type }]
  })
  return { ...all, ...Object.fromEntries(changed) }
}
const namesSelf = ({ name = 'to', value }: Argument) =>
  name === 'to' && value.is === 'text' && value.value === 'self'

/** `order.owner.name`: what stands in the other model. */
const throughKey: Property = (self, tracer, name) => {
  const typed = self.is === 'outside' ? self.types?.[0] : undefined
  if (!typed) return undefined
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
  return (other && Shape.in(other)?.value) || undefined
}

const ofModel: Property = (self, tracer, name) =>
  keyNamed(self, tracer, name) ?? beyondClass(self, tracer, name)

/** `order.id` and `order.pk`, whatever the model calls its key. */
const keyOfThing: Property = (self, tracer) => {
  const typed = self.is === 'instance' ? self.typed : self.is === 'object' ? self.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return shaped((meaning?.is === 'defined' && ownKey(tracer, meaning)) || integer)
}

/** `'shop.Customer'`, as settings and models name one of another application. */
function modelOf({ program, names }: Tracing, app: string | undefined, name: string): Value | undefined {
  const places = app ? [`/${app}/models.py`, `/${app}/models/__init__.py`] : []
  const path = program.paths.find((one) => places.some((place) => `/${one}`.endsWith(place)))
  const module = path === undefined ? undefined : program.module(path)
  return module && names.exported(module, name, 'type')
}

/** `number = models.IntegerField(primary_key=True)` */
function keyIn(code: TypeCode): TypeCode['fields'][number] | undefined {
  if (!keys.has(code))
    keys.set(
      code,
      code.fields.find(({ value }) => JSON.stringify(value ?? '').includes('"primary_key"')),
    )
  return keys.get(code)
}
const keys = new WeakMap<TypeCode, TypeCode['fields'][number] | undefined>()

export function ownKey(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): JsonObject | undefined {
  const key = keyIn(code)
  const shape = key?.value && Shape.in(tracer.evaluate(key.value, module.scope))
  if (shape)
    return Object.fromEntries(Object.entries(shape.schema).filter(([name]) => /^(?:type|format)$/.test(name)))
  for (const type of depth < 8 ? code.bases : []) {
    const base = tracer.meanings.of({ type, module })
    const found = base.is === 'defined' && base.code !== code && ownKey(tracer, base, depth + 1)
    if (found) return found
  }
  return undefined
}

/** `PrimaryKeyRelatedField(queryset=User.objects.all())` takes what finds one of those. */
const related: Native = (call) => {
  const { tracer, named } = call
  // One that is only read is the key of the model itself.
  if (!named.has('queryset')) return field({}, true)(call)
  const [thing] = itemsOf(named.get('queryset'))
  const meaning = thing?.is === 'instance' ? tracer.meanings.of(thing.typed) : undefined
  const key = (meaning?.is === 'defined' && ownKey(tracer, meaning)) || integer
  return field(isTrue(named.get('many')) ? { type: 'array', items: key } : key, true)(call)
}

const fields: Record<string, Native> = {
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
const withOwn = (known: Record<string, Native>): Record<string, Native> => ({
  ...known,
  ...Object.fromEntries(Object.entries(known).map(([name, one]) => [`${name}.new`, one])),
})

/** What packages add to a model that builds on theirs. */
const ofPackages: Record<string, JsonObject> = {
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
const model: Derived = (type, own, tracer) => {
  const { code, module } = type
  const isPerson = foreignBases(tracer, type).some((name) => name.endsWith('.AbstractUser'))
  // `class User(BaseModel, AbstractUser)`
  if (isPerson && !Object.hasOwn(recordOf(own.properties), 'username')) return person(type, own, tracer)
  const hasKey = code.fields.some(
    ({ name, value }) => name === 'id' || JSON.stringify(value ?? '').includes('"primary_key"'),
  )
  const ownId = ownKey(tracer, { code, module }) ?? integer
  const key = hasKey || isAbstract(code) ? undefined : ownId
  const more = Object.assign({}, ...foreignBases(tracer, { code, module }).map((name) => ofPackages[name]))
  const properties = { ...(key && { id: { ...key, readOnly: true } }), ...more, ...recordOf(own.properties) }
  // `deleted: datetime | None` only tells tools of what a package adds.
  for (const name of notesOf(tracer, type)) if (Object.hasOwn(more, name)) properties[name] = more[name]
  return { ...own, properties: withOwnKeys({ code }, ownId, properties) }
}

const userFields: JsonObject = {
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
const person: Derived = (type, own, tracer) => {
  const properties = { ...userFields, ...recordOf(own.properties) }
  return model(
    type,
    { ...own, properties, required: ['password', 'username', ...listOf(own.required)] },
    tracer,
  )
}

const baseUsers = 'django.contrib.auth.models.AbstractBaseUser django.contrib.auth.base_user.AbstractBaseUser'

const [loginFields, rightFields] = [
  ['password', 'last_login'],
  ['is_superuser', 'groups', 'user_permissions'],
].map((names) => Object.fromEntries(names.map((name) => [name, userFields[name]!])))

/** `class Person(AbstractBaseUser, PermissionsMixin)` says most of it by itself. */
const ownPerson: Derived = (type, own, tracer) => {
  const hasRights = foreignBases(tracer, type).some((name) => name.endsWith('.PermissionsMixin'))
  const properties = { ...loginFields, ...(hasRights && rightFields), ...recordOf(own.properties) }
  return model(type, { ...own, properties, required: ['password', ...listOf(own.required)] }, tracer)
}

/** Those that the framework brings along. */
const described = (name: string, fields: JsonObject, required: string[]) => (tracer: Tracing) => {
  const properties = { id: { ...integer, readOnly: true }, ...fields }
  return schemasOf(tracer).named(name, { type: 'object', properties, required })
}

/** `get_user_model()`: the program's own, or that of the framework. */
const userModel: Native = ({ tracer }) => {
  const [name, app] = plainTextOf(settingNamed(tracer, 'AUTH_USER_MODEL'))?.split('.').reverse() ?? []
  return (name && modelOf(tracer, app, name)) || outside('django.contrib.auth.models.User')
}

/** `request.user` */
export function userAsking(tracer: Tracing): Value {
  const [name, app] = plainTextOf(settingNamed(tracer, 'AUTH_USER_MODEL'))?.split('.').reverse() ?? []
  const own = name ? modelOf(tracer, app, name) : undefined
  if (own?.is === 'type') return instanceOf(own)
  const schema = name ? undefined : tracer.described('django.contrib.auth.models.User')
  return schema ? shaped(schemasOf(tracer).resolved(schema)) : unknown
}

/** What was sent is what a serializer or a form describes; a query has each of their fields. */
export function takeAs(tracer: Tracing, input: Input, schema: JsonObject): void {
  const whole = schemasOf(tracer).resolved(schema)
  const isQuery = input === tracer.contract.query && Object.keys(recordOf(whole.properties)).length > 0
  if (isQuery) checked({ is: 'input', input }, { ...whole, required: askedIn(whole) })
  // `data['owner'] = request.user.id`: nobody has to send that.
  else input.schema = input.written.size > 0 ? without(whole, input.written) : schema
}

/** `partial=True`, and `partial=kwargs.pop('partial', False)`, which the framework says of a PATCH */
export const takesPart = ({ named, tracer }: Call): boolean =>
  isTrue(named.get('partial')) || (named.has('partial') && tracer.contract.method === 'PATCH')

/** A serializer with data from a request checks it; around a thing, it writes that. */
const serializer: Native = (call) => {
  const { tracer, self, named, args } = call
  const schemas = schemasOf(tracer)
  const schema = chosenIn(call, schemas.ofValue(self))
  const whole = isTrue(named.get('many')) ? { type: 'array', items: schema } : schema
  const data = oneOf(named.get('data') ?? args[1])
  // `OrderSerializer(order, data=request.data, partial=True)` takes what is to be changed alone.
  if (data.is === 'input') takeAs(tracer, data.input, takesPart(call) ? schemas.partial(whole) : whole)
  // As a field of another one it says what that holds.
  const isShown = isTrue(named.get('read_only'))
  const needed = named.get('required')
  const shown = mayBeNull(named) ? orNull(whole) : whole
  const shape = new Shape(
    isShown ? { ...shown, readOnly: true } : shown,
    isShown || (needed && !isTrue(needed)),
  )
  return { ...shapeValue('django.serializer', shape), ...madeBy(tracer, self) }
}

const isShown = (field: JsonObject): boolean => field.readOnly === true

/** `OrderForm(request.POST)` reads what a page has sent. */
const form: Native = ({ tracer, self, named, args }) => {
  const schema = schemasOf(tracer).ofValue(self)
  const sent = allOf(named.get('data') ?? args[0] ?? unknown).find((one) => one.is === 'input')
  if (sent?.is === 'input' && isKnownForm(schemasOf(tracer).resolved(schema))) {
    takeAs(tracer, sent.input, withOther(tracer, sent.input.schema, schema))
    // A page that searches is shown without any words, too.
    if (sent.input === tracer.contract.query)
      for (const name of Object.keys(recordOf(schemasOf(tracer).resolved(schema).properties)))
        delete sent.input.get(name).required
  }
  return { ...shapeValue('django.form', new Shape(schema)), ...madeBy(tracer, self) }
}

/** `class Meta: model = Order`: what a form or a serializer makes when it is saved */
function madeBy(tracer: Tracing, self: Value | undefined): { types: Typed[] } | undefined {
  const type = oneOf(self)
  const meta = type.is === 'type' ? type.code.inner.find(({ name }) => name === 'Meta') : undefined
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  const model = type.is === 'type' && said ? oneOf(tracer.evaluate(said, type.module.scope)) : unknown
  return model.is === 'type' ? { types: [instanceOf(model).typed] } : undefined
}

/** Several forms may read what one page has sent: which of their fields have to come then can't be told. */
function withOther(tracer: Tracing, before: JsonObject | undefined, schema: JsonObject): JsonObject {
  const [first, second] = [before ?? {}, schema].map((one) =>
    recordOf(schemasOf(tracer).resolved(one).properties),
  )
  const isOther = Object.keys(first!).length > 0 && Object.keys(second!).some((name) => !(name in first!))
  if (!isOther) return schema
  const properties = { ...first, ...second }
  return { type: 'object', properties, 'x-discovery-incomplete': ['type'] }
}

/** A form wants all that may not be blank, whatever stands in the table without it. */
export function askedInForm(
  tracer: Tracing,
  model: Pick<Located<'type'>, 'code' | 'module'>,
  schema: JsonObject,
  declared: readonly string[] = [],
): JsonObject {
  const isAsked = (name: string, part: JsonObject) =>
    declared.includes(name)
      ? askedIn(schema).includes(name)
      : !part.readOnly && !mayBeBlank(tracer, model, name)
  const all = Object.entries(recordOf(schema.properties))
  const required = all.flatMap(([name, part]) => (isAsked(name, recordOf(part)) ? [name] : []))
  return { ...schema, required }
}

/** `models.CharField(blank=True)`, in a model or one above it */
function mayBeBlank(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  name: string,
  depth = 0,
): boolean {
  const field = code.fields.find((one) => one.name === name)
  if (field) return field.value?.is !== 'call' || plain(namedArgument(field.value.args, 'blank')) === true
  const above = code.bases.map((type) => tracer.meanings.of({ type, module }))
  const found = above.find((of) => of.is === 'defined' && of.code !== code)
  return found?.is !== 'defined' || depth > 8 || mayBeBlank(tracer, found, name, depth + 1)
}

/** A box that isn't checked isn't sent. One that a form declares by itself has to be checked. */
export function asForm(schema: JsonObject, declared: readonly string[] = []): JsonObject {
  const { required: all, ...rest } = schema
  const isBox = (name: unknown) =>
    recordOf(recordOf(schema.properties)[String(name)]).type === 'boolean' && !declared.includes(String(name))
  const required = listOf(all).filter((name) => !isBox(name))
  return { ...rest, ...(required.length > 0 && { required }) }
}

const isKnownForm = (schema: JsonObject) => Object.keys(recordOf(schema.properties)).length > 0

/** `plans: list[str] = ['free']`: what a class notes for itself is no field of its data. */
function notesOf(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): string[] {
  const own = code.fields.flatMap(({ name, type, value }) => (type && value?.is !== 'call' ? [name] : []))
  const above = code.bases.flatMap((type) => {
    const of = tracer.meanings.of({ type, module })
    return of.is === 'defined' && of.code !== code && depth < 8 ? notesOf(tracer, of, depth + 1) : []
  })
  return [...own, ...above]
}

/** `average = SerializerMethodField()` is what `get_average` gives back. */
const withMethods: Derived = (type, own, tracer) => {
  const properties = { ...recordOf(own.properties) }
  for (const name of notesOf(tracer, type)) delete properties[name]
  const meta = type.code.inner.find(({ name }) => name === 'Meta')
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  const written = allOf(said && tracer.evaluate(said, type.module.scope)).flatMap((one) =>
    one.is === 'type' ? [instanceOf(one)] : [],
  )
  for (const { name, value } of type.code.fields) {
    if (value?.is !== 'call' || !/"SerializerMethodField"/.test(JSON.stringify(value.to))) continue
    const said = value.args[0]?.value
    const called = said?.is === 'text' ? said.value : `get_${name}`
    const code = type.code.methods.find((one) => one.name === called)
    if (!code) continue
    const schemas = schemasOf(tracer)
    const { module } = type
    const schema =
      documentedField(tracer, code.marks, module) ??
      (code.returns && !isVague(code.returns)
        ? schemas.ofType({ type: code.returns, module })
        : schemas.ofValue(tracer.call(methodOf(code, type.code, module), written, module)))
    // Null alone is what the code falls back to.
    const isOpen = schema.type === 'null' || (isEmpty(schema) && !isAnything(schema))
    properties[name] = { ...(isOpen ? { 'x-discovery-incomplete': ['type'] } : schema), readOnly: true }
  }
  return { ...own, properties }
}

/** Fields that a serializer gets while it is made, in place of others or beside them, and perhaps only for some. */
function withAdded(type: Located<'type'>, whole: JsonObject, tracer: Tracing): JsonObject {
  const known = recordOf(whole.properties)
  const added = addedWhileMade(tracer, type).filter(
    ({ name, isForSome }) => !isForSome || !Object.hasOwn(known, name),
  )
  if (added.length === 0) return whole
  const schemas = added.map(({ name, value }) => [
    name,
    Shape.in(tracer.evaluate(value, type.module.scope))?.schema ?? { 'x-discovery-incomplete': ['type'] },
  ])
  const fields = added.map((one) => ({ ...one, marks: [] }))
  const own = { type: 'object', properties: Object.fromEntries(schemas) }
  const { properties } = withMethods({ ...type, code: { ...type.code, fields } }, own, tracer)
  return { ...whole, properties: { ...known, ...recordOf(properties) } }
}

/** `mailbox = MailboxSerializer()` is null for those that no mailbox leads back to. */
function withMissing(
  type: Located<'type'>,
  declared: JsonObject,
  own: JsonObject,
  tracer: Tracing,
): JsonObject {
  const model = modelOfMeta(tracer, type)
  if (model.is !== 'type') return own
  const properties = { ...recordOf(own.properties) }
  for (const name of Object.keys(recordOf(declared.properties))) {
    const field = type.code.fields.find((one) => one.name === name)?.value
    const [first = ''] = (columnOf(field) ?? name).split('.')
    if (name in properties && mayBeMissing(tracer, model, first))
      properties[name] = writtenOrNull(recordOf(properties[name]))
  }
  return { ...own, properties }
}

const leadsOn = /^(?:\w+\.)*(?:ForeignKey|OneToOneField|ManyToManyField)$/

/** `class Meta: model = Order`, here or in a class above */
function modelOfMeta(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): Value {
  const meta = code.inner.find(({ name }) => name === 'Meta')
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  if (said) return oneOf(tracer.evaluate(said, module.scope))
  for (const type of depth < 8 ? code.bases : []) {
    const base = tracer.meanings.of({ type, module })
    const found = base.is === 'defined' && base.code !== code ? modelOfMeta(tracer, base, depth + 1) : unknown
    if (found.is === 'type') return found
  }
  return unknown
}

/** `fields = ['url', 'owner']`: a serializer with links gives the address of a thing, and of those that it leads to. */
function withLinks(
  type: Parameters<Derived>[0],
  declared: JsonObject,
  own: JsonObject,
  tracer: Tracing,
): JsonObject {
  const name = plainTextOf(membersOf(settingsOf(tracer)).get('URL_FIELD_NAME')) ?? 'url'
  const properties = { ...recordOf(own.properties) }
  const link = format('uri')
  if (isEmpty(properties[name])) properties[name] = { ...link, readOnly: true }
  const isLinked = foreignBases(tracer, type).some((one) => one.endsWith('.HyperlinkedModelSerializer'))
  const model = isLinked ? modelOfMeta(tracer, type) : unknown
  for (const { name: field, value } of model.is === 'type' ? model.code.fields : []) {
    const isDeclared = Object.hasOwn(recordOf(declared.properties), field)
    const made =
      value?.is === 'call' && (value.to.is === 'member' || value.to.is === 'name') ? value.to.name : ''
    if (isDeclared || !(field in properties) || !leadsOn.test(made)) continue
    const mayBeNothing = listOf(recordOf(properties[field]).type).includes('null')
    properties[field] =
      made === 'ManyToManyField' ? { type: 'array', items: link } : mayBeNothing ? orNull(link) : link
  }
  return { ...own, properties }
}

export const djangoData: Knowledge = {
  types: {
    'django.contrib.auth.models.User': described('User', userFields, ['password', 'username']),
    'django.contrib.auth.models.Group': described('Group', { name: string }, ['name']),
  },
  derived: {
    'django.db.models.Model': model,
    'django.contrib.auth.models.AbstractUser': person,
    ...each(baseUsers, ownPerson),
    ...each(Object.keys(ofPackages).join(' '), model),
    ...each(
      'rest_framework.serializers.ModelSerializer rest_framework.serializers.HyperlinkedModelSerializer',
      withOwnWriting((type, own, tracer) => {
        const declared = withMethods(type, own, tracer)
        const linked = withLinks(type, declared, modelSerializer(type, declared, tracer), tracer)
        const whole = withMissing(type, declared, linked, tracer)
        return withAdded(type, asMade(tracer, type, allWritten(withoutRemoved(type, whole))), tracer)
      }),
    ),
    // A serializer with several bases is one of a model if its `Meta` names that.
    'rest_framework.serializers.Serializer': withOwnWriting((type, own, tracer) => {
      const isOfModel = type.code.inner.some(
        ({ name, fields }) => name === 'Meta' && fields.some((one) => one.name === 'model'),
      )
      const declared = withMethods(type, own, tracer)
      const whole = withoutRemoved(type, isOfModel ? modelSerializer(type, declared, tracer) : declared)
      const made = asMade(tracer, type, isOfModel ? allWritten(whole) : allWritten(whole, isShown))
      return withAdded(type, made, tracer)
    }),
    // `class OrderId(BaseSerializer)`: only its own code says what it writes.
    'rest_framework.serializers.BaseSerializer': withOwnWriting(() => ({})),
    'django.forms.Form': (type, own, tracer) => asMade(tracer, type, withoutRemoved(type, own)),
    'django.forms.ModelForm': (type, own, tracer) => {
      const declared = Object.keys(recordOf(own.properties))
      const model = modelOfMeta(tracer, type)
      const whole = withoutRemoved(type, modelSerializer(type, own, tracer))
      const asked = model.is === 'type' ? askedInForm(tracer, model, whole, declared) : whole
      return asMade(tracer, type, asForm(asked, declared))
    },
  },
  calls: {
    ...writtenKnowledge.calls,
    'django.contrib.auth.get_user_model': userModel,
    ...methodsOf(['django.db.models', 'django.contrib.gis.db.models'], withOwn(fields)),
    ...columnsOfPackages,
    ...each('mptt.models.TreeForeignKey', fields.ForeignKey),
    ...each('enumfields.drf.EnumField', (call) =>
      field(schemasOf(call.tracer).ofValue(call.named.get('enum') ?? call.args[0]), true)(call),
    ),
    ...each('taggit.forms.TagField taggit.forms.TagField.new', field(string, true)),
    ...each(
      'taggit.serializers.TagListSerializerField taggit.serializers.TagListSerializerField.new',
      field({ type: 'array', items: string }, true),
    ),
    ...each(
      'rest_framework.serializers.BaseSerializer.new rest_framework.serializers.Serializer.new rest_framework.serializers.ModelSerializer.new rest_framework.serializers.HyperlinkedModelSerializer.new',
      serializer,
    ),
    ...methodsOf(['rest_framework.serializers', 'rest_framework.relations'], {
      PrimaryKeyRelatedField: related,
      'PrimaryKeyRelatedField.new': ownField(related, true),
    }),
    ...each('django.forms.Form.new django.forms.ModelForm.new', form),
    ...queryKnowledge.calls,
    // `order.items.count()`, where another model leads to this one
    'any.count': () => shaped(integer),
  },
  members: {
    'django.db.models.Model.objects': objectsOf,
    ...each('django.db.models.Model.id django.db.models.Model.pk', keyOfThing),
    'django.db.models.Model.*': ofModel,
    ...each(
      ['django.contrib.auth.models.AbstractUser', ...baseUsers.split(' ')].map((one) => `${one}.*`).join(' '),
      ofModel,
    ),
    'field.*': throughKey,
  },
}
