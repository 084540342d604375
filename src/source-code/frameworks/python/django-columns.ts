/*
 * Turns calls that make model columns into field shapes: a JSON schema together with whether the
 * field may be left out. Each kind of column settles only its base schema and then hands the call
 * to `column`, which adds what the common options say, such as length, choices, null and default.
 * The table at the end ties the full Python names of Django's and other packages' columns to these
 * functions.
 */
import { type JsonObject, listOf } from '../../../base/record'
import { choicesIn } from '../../libraries/python-options'
import { methodsOf, type Native } from '../../program/natives'
import { Shape, shapeValue } from '../../program/shape'
import { isFalse, isTrue, itemsOf, oneOf, plainTextOf } from '../../program/values'
import { anything, each, number, string } from '../../types/basics'
import { orNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import { settingNamed } from './django-settings'

// Columns of Django's models, and of packages that bring more kinds.

export const column =
  (schema: JsonObject): Native =>
  ({ named }) => {
    // Only a length known as a constant gets into the schema; one that can't be read is left out
    // rather than guessed.
    const longest = oneOf(named.get('max_length'))
    // The program fills these in by itself, so they become read-only and needn't be sent.
    const isMade =
      isTrue(named.get('auto_now')) || isTrue(named.get('auto_now_add')) || isFalse(named.get('editable'))
    const { enum: choices } = choicesIn(named.get('choices'))
    // `blank=True` allows an empty text beside the choices: `a` and `b` become `a`, `b` and an
    // empty one. Without choices nothing needs adding, and the set drops an empty choice that is
    // there already.
    const mayBeBlank = schema.type === 'string' && isTrue(named.get('blank'))
    const said: JsonObject = {
      ...schema,
      ...(longest.is === 'constant' && { maxLength: longest.value }),
      ...(choices !== undefined && { enum: [...new Set([...listOf(choices), ...(mayBeBlank ? [''] : [])])] }),
      ...(isMade && { readOnly: true }),
      ...(plainTextOf(named.get('help_text')) && { description: plainTextOf(named.get('help_text')) }),
    }
    const isNullable = isTrue(named.get('null'))
    // Null, blank, a default or a value made by the program is each enough to make the field
    // optional, but only `null=True` lets the schema itself accept null.
    const isOptional = isNullable || isMade || isTrue(named.get('blank')) || named.has('default')
    return shapeValue('field', new Shape(isNullable ? orNull(said) : said, isOptional))
  }

/** Anything may stand there; `default=list` tells more. */
export const jsonColumn: Native = (call) => {
  // The default comes either as the builtin, `default=list`, which is known by its path, or as a
  // value that was read, such as a list or an object.
  const usual = oneOf(call.named.get('default'))
  const isList = usual.is === 'outside' ? usual.path === 'list' : usual.is === 'list'
  const isObject = usual.is === 'outside' ? usual.path === 'dict' : usual.is === 'object'
  const of: JsonObject = isList
    ? { type: 'array', items: anything }
    : isObject
      ? { type: 'object' }
      : anything
  return column(of)(call)
}

/** `ArrayField(models.CharField(max_length=20))` */
const arrayColumn: Native = (call) => {
  // The inner column has already been turned into a shape, so its schema describes the items, with
  // its own limits: `CharField(max_length=20)` gives texts of at most 20 characters. One that
  // can't be read leaves the items open.
  const of = Shape.in(call.named.get('base_field') ?? call.args[0])?.schema
  return column({ type: 'array', items: of ?? {} })(call)
}

/** `state = EnumField(OrderState, max_length=20)` holds the value of one of these. */
const enumColumn: Native = (call) => {
  // `column` would turn `max_length` into a limit on the schema of the enum's values, so it is
  // taken out first. The call itself is copied, not changed.
  const named = new Map([...call.named].filter(([name]) => name !== 'max_length'))
  return column(schemasOf(call.tracer).ofValue(named.get('enum') ?? call.args[0]))({ ...call, named })
}

/** How deep the lists of numbers are that say where something is. */
const depths = {
  Point: 1,
  LineString: 2,
  MultiPoint: 2,
  Polygon: 3,
  MultiLineString: 3,
  MultiPolygon: 4,
}

/** What is written of a place once `rest_framework_gis` is installed. */
const placeColumn =
  (kind: string, depth: number): Native =>
  (call) => {
    // Without that app in the settings nothing tells how a place is written, so the schema stays
    // open.
    const apps = itemsOf(settingNamed(call.tracer, 'INSTALLED_APPS')).map(plainTextOf)
    if (!apps.includes('rest_framework_gis')) return column({})(call)
    let coordinates: JsonObject = number
    // Each round wraps one more list around the number: a `Point` with depth 1 is a list of
    // numbers, a `Polygon` with depth 3 a list of lists of lists of numbers.
    for (let at = 0; at < depth; at++) coordinates = { type: 'array', items: coordinates }
    return column({
      type: 'object',
      properties: { type: { ...string, enum: [kind] }, coordinates },
      required: ['type', 'coordinates'],
    })(call)
  }

/**
 * Keys are full Python names; some constructors are listed a second time with `.new`, so that both
 * forms lead to the same column.
 */
export const columnsOfPackages: Record<string, Native> = {
  ...methodsOf(
    ['django.contrib.gis.db.models', 'django.contrib.gis.db.models.fields'],
    Object.fromEntries(
      Object.entries(depths).map(([kind, depth]) => [`${kind}Field`, placeColumn(kind, depth)]),
    ),
  ),
  ...each('enumfields.EnumField enumfields.fields.EnumField enumfields.EnumIntegerField', enumColumn),
  ...each(
    'django.contrib.postgres.fields.ArrayField django.contrib.postgres.fields.array.ArrayField django.contrib.postgres.fields.ArrayField.new django.contrib.postgres.fields.array.ArrayField.new',
    arrayColumn,
  ),
  ...each(
    'django.contrib.postgres.fields.JSONField django.contrib.postgres.fields.HStoreField jsonfield.JSONField',
    jsonColumn,
  ),
  // On a page, all tags stand in one text.
  ...each('taggit.managers.TaggableManager taggit.managers.TaggableManager.new', column(string)),
  ...each(
    'timezone_field.TimeZoneField django_countries.fields.CountryField phonenumber_field.modelfields.PhoneNumberField colorfield.fields.ColorField',
    column(string),
  ),
}
