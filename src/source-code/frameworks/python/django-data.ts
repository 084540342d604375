/*
 * Gathers what is known of Django's models, serializers and forms into one table, `djangoData`,
 * which says by full Python name how to derive a schema from a class, what a call gives back and
 * what a member is. For a serializer class the schema passes through a chain of functions here:
 * method fields, the model's columns, links, values that may be missing, and at last what the
 * constructor takes out or adds. When such a serializer is called, `serializer` uses the derived
 * schema to describe its output and, if it is given request data, the input as well. The functions
 * for derived schemas hand back new objects and leave the schema they were given unchanged.
 */
import { type JsonObject, listOf, recordOf } from '../../../base/record'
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
  type Tracing,
} from '../../program/natives'
import { Shape, shapeValue } from '../../program/shape'
import { isVague } from '../../program/vague'
import {
  allOf,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  membersOf,
  oneOf,
  plainTextOf,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { each, format, integer, isAnything, string } from '../../types/basics'
import { orNull } from '../../types/combined'
import { allWritten } from '../../types/given'
import { isEmpty } from '../../types/left-open'
import { schemasOf } from '../../types/schemas'
import { methodOf } from '../marks'
import { addedWhileMade, asMade, chosenIn } from './django-chosen-fields'
import { foreignBases } from './django-classes'
import { columnsOfPackages } from './django-columns'
import { asForm, askedInForm, form, madeBy, takeAs } from './django-forms'
import {
  baseUsers,
  described,
  fields,
  keyOfThing,
  model,
  notesOf,
  ofModel,
  ofPackages,
  ownKey,
  ownPerson,
  person,
  throughKey,
  userFields,
  userModel,
  withOwn,
} from './django-models'
import { mayBeMissing, objectsOf, queryKnowledge } from './django-queries'
import { settingsOf } from './django-settings'
import { withOwnWriting, writtenKnowledge } from './django-written'

// The models of Django, and the serializers that write them.

/** `PrimaryKeyRelatedField(queryset=User.objects.all())` takes what finds one of those. */
const related: Native = (call) => {
  // Used for the field of a serializer that holds the key of another thing.
  const { tracer, named } = call
  // One that is only read is the key of the model itself.
  if (!named.has('queryset')) return field({}, true)(call)
  // One element of the queryset is enough to find the model. If the model is known and declares a
  // key of its own, the field takes that key's schema, otherwise an integer.
  const [thing] = itemsOf(named.get('queryset'))
  const meaning = thing?.is === 'instance' ? tracer.meanings.of(thing.typed) : undefined
  const key = (meaning?.is === 'defined' && ownKey(tracer, meaning)) || integer
  return field(isTrue(named.get('many')) ? { type: 'array', items: key } : key, true)(call)
}

/** `partial=True`, and `partial=kwargs.pop('partial', False)`, which the framework says of a PATCH */
export const takesPart = ({ named, tracer }: Call): boolean =>
  isTrue(named.get('partial')) || (named.has('partial') && tracer.contract.method === 'PATCH')

/** A serializer with data from a request checks it; around a thing, it writes that. */
const serializer: Native = (call) => {
  const { tracer, self, named, args } = call
  const schemas = schemasOf(tracer)
  // The schema is narrowed by a `fields` argument before it is wrapped for `many=True`, because
  // the choice concerns the properties of one item and not the list.
  const schema = chosenIn(call, schemas.ofValue(self))
  const whole = isTrue(named.get('many')) ? { type: 'array', items: schema } : schema
  // Data may also come without a name as the second argument, as in `OrderSerializer(order,
  // request.data)`. Only data that leads back to the request sets what the request takes.
  const data = oneOf(named.get('data') ?? args[1])
  // `OrderSerializer(order, data=request.data, partial=True)` takes what is to be changed alone.
  if (data.is === 'input') takeAs(tracer, data.input, takesPart(call) ? schemas.partial(whole) : whole)
  // As a field of another one it says what that holds.
  const isShown = isTrue(named.get('read_only'))
  // A `required` that is given but not known to be true makes the field optional, and so does
  // `read_only=True`. Without either, the field is needed.
  const needed = named.get('required')
  const shown = mayBeNull(named) ? orNull(whole) : whole
  const shape = new Shape(
    isShown ? { ...shown, readOnly: true } : shown,
    isShown || (needed && !isTrue(needed)),
  )
  // The result is a shape for use as a field or an answer, joined with what `madeBy` tells of the
  // class it was made from.
  return { ...shapeValue('django.serializer', shape), ...madeBy(tracer, self) }
}

const isShown = (field: JsonObject): boolean => field.readOnly === true

/** `average = SerializerMethodField()` is what `get_average` gives back. */
const withMethods: Derived = (type, own, tracer) => {
  // A copy, because names are deleted and replaced below while others may still hold the schema
  // passed in.
  const properties = { ...recordOf(own.properties) }
  for (const name of notesOf(tracer, type)) delete properties[name]
  const meta = type.code.inner.find(({ name }) => name === 'Meta')
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  // Instances of the model in `Meta` are passed to the methods as their argument, so that
  // `get_average(self, order)` can be followed through the columns of `order`. Without a known
  // model the methods are called with no argument.
  const written = allOf(said && tracer.evaluate(said, type.module.scope)).flatMap((one) =>
    one.is === 'type' ? [instanceOf(one)] : [],
  )
  for (const { name, value } of type.code.fields) {
    // The callee is searched as text, so `SerializerMethodField` is found both as a bare name and
    // behind a module, as in `serializers.SerializerMethodField`.
    if (value?.is !== 'call' || !/"SerializerMethodField"/.test(JSON.stringify(value.to))) continue
    const said = value.args[0]?.value
    // The first argument names the method if it is a plain text; otherwise a field `total` looks
    // for `get_total`.
    const called = said?.is === 'text' ? said.value : `get_${name}`
    const code = type.code.methods.find((one) => one.name === called)
    // The method isn't in this class, so the property stays as it came in.
    if (!code) continue
    const schemas = schemasOf(tracer)
    const { module } = type
    // From the most explicit to the least: what a decorator documents, then a return type that
    // isn't vague, and only then the value that comes from following the code.
    const schema =
      documentedField(tracer, code.marks, module) ??
      (code.returns && !isVague(code.returns)
        ? schemas.ofType({ type: code.returns, module })
        : schemas.ofValue(tracer.call(methodOf(code, type.code, module), written, module)))
    // Null alone is what the code falls back to.
    const isOpen = schema.type === 'null' || (isEmpty(schema) && !isAnything(schema))
    // What can't be told is marked as incomplete instead of passing for anything or for null. A
    // method field is read-only either way.
    properties[name] = { ...(isOpen ? { 'x-discovery-incomplete': ['type'] } : schema), readOnly: true }
  }
  return { ...own, properties }
}

/** Fields that a serializer gets while it is made, in place of others or beside them, and perhaps only for some. */
function withAdded(type: Located<'type'>, whole: JsonObject, tracer: Tracing): JsonObject {
  const known = recordOf(whole.properties)
  // A field added for everybody replaces one of the same name. One added only for some must not,
  // since the others still get the known one; it comes in only where the name is new.
  const added = addedWhileMade(tracer, type).filter(
    ({ name, isForSome }) => !isForSome || !Object.hasOwn(known, name),
  )
  if (added.length === 0) return whole
  const schemas = added.map(({ name, value }) => [
    name,
    Shape.in(tracer.evaluate(value, type.module.scope))?.schema ?? { 'x-discovery-incomplete': ['type'] },
  ])
  // The added fields are put into a copy of the class as if they had been declared there, so that
  // `withMethods` finds the `get_…` methods for those that are method fields. `own` holds the
  // added fields alone, and the known ones are joined on afterwards.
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
  // Without a model nothing tells which relations may lead nowhere.
  if (model.is !== 'type') return own
  const properties = { ...recordOf(own.properties) }
  for (const name of Object.keys(recordOf(declared.properties))) {
    const field = type.code.fields.find((one) => one.name === name)?.value
    // Of a dotted path only the first step is asked about: for `owner.mailbox` that is `owner`. A
    // field without a path of its own goes by its name.
    const [first = ''] = (columnOf(field) ?? name).split('.')
    // The model's fields and `Meta` have been applied by now, so a declared field may no longer be
    // among the properties; it isn't brought back.
    if (name in properties && mayBeMissing(tracer, model, first))
      properties[name] = writtenOrNull(recordOf(properties[name]))
  }
  return { ...own, properties }
}

/**
 * Columns that lead to other models, as a bare name or behind a module. The match covers the whole
 * name, so a longer one such as `TreeForeignKey` doesn't count.
 */
const leadsOn = /^(?:\w+\.)*(?:ForeignKey|OneToOneField|ManyToManyField)$/

/** `class Meta: model = Order`, here or in a class above */
function modelOfMeta(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
  depth = 0,
): Value {
  // The nearest `Meta` that names a model decides, even if its value turns out not to be a class.
  // Only without one are the bases searched, in their order.
  const meta = code.inner.find(({ name }) => name === 'Meta')
  const said = meta?.fields.find(({ name }) => name === 'model')?.value
  if (said) return oneOf(tracer.evaluate(said, module.scope))
  // The limit on depth ends the search if classes lead back to each other; a class that names
  // itself as a base is skipped below.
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
  // The project may rename the address field in its settings; otherwise it is `url`.
  const name = plainTextOf(membersOf(settingsOf(tracer)).get('URL_FIELD_NAME')) ?? 'url'
  const properties = { ...recordOf(own.properties) }
  const link = format('uri')
  // A field of that name that already says something is kept; an empty one becomes a read-only
  // address.
  if (isEmpty(properties[name])) properties[name] = { ...link, readOnly: true }
  // Only a serializer built on this base writes relations as links. For others the model stays
  // unknown and the loop below has nothing to go through.
  const isLinked = foreignBases(tracer, type).some((one) => one.endsWith('.HyperlinkedModelSerializer'))
  const model = isLinked ? modelOfMeta(tracer, type) : unknown
  for (const { name: field, value } of model.is === 'type' ? model.code.fields : []) {
    const isDeclared = Object.hasOwn(recordOf(declared.properties), field)
    const made =
      value?.is === 'call' && (value.to.is === 'member' || value.to.is === 'name') ? value.to.name : ''
    // A field that the serializer declares itself keeps its own schema, and one that it doesn't
    // write isn't added.
    if (isDeclared || !(field in properties) || !leadsOn.test(made)) continue
    // The key that the link replaces may have been nullable, and the link has to keep that: a
    // `ForeignKey` with null becomes an address or null. A `ManyToManyField` is a list of
    // addresses.
    const mayBeNothing = listOf(recordOf(properties[field]).type).includes('null')
    properties[field] =
      made === 'ManyToManyField' ? { type: 'array', items: link } : mayBeNothing ? orNull(link) : link
  }
  return { ...own, properties }
}

/**
 * Where two entries share a key, the one spread later wins, so the order matters: the columns of
 * packages come after Django's own fields and replace any that have the same full name.
 */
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
        // Method fields come first, so that the later steps count them among the declared ones and
        // don't overwrite them with links.
        const declared = withMethods(type, own, tracer)
        const linked = withLinks(type, declared, modelSerializer(type, declared, tracer), tracer)
        const whole = withMissing(type, declared, linked, tracer)
        // Added fields come after `asMade`: a field that the constructor pops and then sets anew
        // under the same name would otherwise be taken out again.
        return withAdded(type, asMade(tracer, type, allWritten(withoutRemoved(type, whole))), tracer)
      }),
    ),
    // A serializer with several bases is one of a model if its `Meta` names that.
    'rest_framework.serializers.Serializer': withOwnWriting((type, own, tracer) => {
      // Only the class's own `Meta` is looked at here, and it is enough that a `model` is named;
      // whether it can be read doesn't matter.
      const isOfModel = type.code.inner.some(
        ({ name, fields }) => name === 'Meta' && fields.some((one) => one.name === 'model'),
      )
      const declared = withMethods(type, own, tracer)
      const whole = withoutRemoved(type, isOfModel ? modelSerializer(type, declared, tracer) : declared)
      // Without a model, `allWritten` also gets the test for read-only fields; with one it is
      // called as for a `ModelSerializer`.
      const made = asMade(tracer, type, isOfModel ? allWritten(whole) : allWritten(whole, isShown))
      return withAdded(type, made, tracer)
    }),
    // `class OrderId(BaseSerializer)`: only its own code says what it writes.
    'rest_framework.serializers.BaseSerializer': withOwnWriting(() => ({})),
    'django.forms.Form': (type, own, tracer) => asMade(tracer, type, withoutRemoved(type, own)),
    'django.forms.ModelForm': (type, own, tracer) => {
      // These names are noted before the model's columns join them, as the steps below treat
      // fields that the form declares itself apart from those it takes from the model.
      const declared = Object.keys(recordOf(own.properties))
      const model = modelOfMeta(tracer, type)
      const whole = withoutRemoved(type, modelSerializer(type, own, tracer))
      // What a form asks for depends on the model's columns, so if the model can't be found the
      // schema goes on as it is.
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
