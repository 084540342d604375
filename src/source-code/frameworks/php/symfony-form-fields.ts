import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import { named, type TypeCode } from '../../code'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  isFalse,
  isTrue,
  itemsOf,
  type Located,
  membersOf,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { binary, boolean, each, format, integer, number, string } from '../../types/basics'
import { withoutNull } from '../../types/combined'
import { schemasOf } from '../../types/schemas'
import { classOf } from '../marks'
import { isAlwaysChecked, type Part, partsOf } from './symfony-parts'

// What a type of a form asks for: `$builder->add('name', TextType::class)`.

export const builder = 'symfony.FormBuilder'
const resolver = 'symfony.OptionsResolver'

export interface Fields {
  properties: JsonObject
  required: string[]
  /** The properties of the thing that the form fills, by their names. */
  parts: ReadonlyMap<string, Part>
  /** A field was added whose name can't be known. */
  isOpen: boolean
  /** What it looks for stands in the address. */
  isSearch?: boolean
  /** A listener adds fields, to some forms alone. */
  isChanging?: boolean
  /** The name of a part of a form that stands in it with fields of its own. */
  name?: string | undefined
  createdBy?: readonly Value[]
}

export const noFields = (parts: Fields['parts'] = new Map()): Fields => ({
  properties: {},
  required: [],
  parts,
  isOpen: false,
})

const objectOf = (properties: JsonObject): JsonObject => ({ type: 'object', properties })

const range = (name: string, of: JsonObject): JsonObject =>
  objectOf({ [`left_${name}`]: of, [`right_${name}`]: of })

const kinds: Record<string, JsonObject> = {
  ...each(
    'TextType TextareaType PasswordType HiddenType SearchType TelType ColorType RadioType EntityType LanguageType LocaleType CountryType CurrencyType TimezoneType UuidType UlidType WeekType',
    string,
  ),
  IntegerType: integer,
  ...each('NumberType MoneyType PercentType RangeType', number),
  CheckboxType: boolean,
  EmailType: format('email'),
  UrlType: format('uri'),
  FileType: binary,
  // Of packages for searches
  NumberRangeFilterType: range('number', number),
  DateRangeFilterType: range('date', format('date')),
}
const isButton = /^(?:Submit|Button|Reset)Type$/

// ---- Dates have one field, or one for each of their parts

const [day, time] = [each('year month day', string), each('hour minute', string)].map(objectOf)

/** Version 7 has made one field of what were several. */
const isWhole = once(({ program }: Tracing): boolean => {
  const versions = [...program.settings].flatMap(([path, text]) =>
    path.endsWith('composer.json')
      ? Array.from(text.matchAll(/"symfony\/(?:framework-bundle|form|symfony)"\s*:\s*"([^"]*)"/g))
      : [],
  )
  return !versions.some(([, version]) => /(?:^|[^.\d])[2-6]\b/.test(version!) && !/[7-9]\./.test(version!))
})

type Options = ReadonlyMap<string, Value>

function dateOf(tracer: Tracing, name: string, options: Options): JsonObject | undefined {
  const widget = (option: string): boolean =>
    (plainTextOf(options.get(option)) ?? (isWhole(tracer) ? 'single_text' : 'choice')) === 'single_text'
  if (/^(?:Date|Birthday)Type$/.test(name)) return widget('widget') ? format('date') : day
  if (name === 'TimeType') return widget('widget') ? string : time
  if (name !== 'DateTimeType') return undefined
  if (!options.has('date_widget') && widget('widget')) return format('date-time')
  return objectOf({
    date: widget('date_widget') ? format('date') : day,
    time: widget('time_widget') ? string : time,
  })
}

/** What a value of a package is called there. */
const calledIn = (value: Value | undefined): string => {
  const one = oneOf(value)
  if (one.is !== 'outside') return ''
  const typed = one.types?.[0]
  const said = typed?.type.is === 'named' ? typed.type.name : one.path
  // `use …\\CollectionType as SymfonyCollectionType`
  const brought = typed?.module.code.imports.find(({ local }) => local === said)
  return (brought?.imported ?? said).replace(/\(\)$/, '').replace(/^.*[\\.]/, '')
}

/** `['Open' => 'open', 'Closed' => ['Sold' => 'sold']]` */
const choicesIn = (value: Value): (string | undefined)[] => {
  const one = oneOf(value)
  const inner = one.is === 'object' ? [...one.members.values()] : one.is === 'list' ? one.items : undefined
  return inner ? inner.flatMap(choicesIn) : [plainTextOf(one)]
}

/** `['multiple' => true]` makes a list of what would be one. */
function fieldOf(
  tracer: Tracing,
  type: Value | undefined,
  said: Options,
  part?: Part,
): JsonObject | undefined {
  const one = oneOf(type)
  const many = (item: JsonObject): JsonObject =>
    isTrue(said.get('multiple')) ? { type: 'array', items: item } : item
  if (one.is === 'type') return many(formOf(tracer, one))
  const name = calledIn(one)
  if (isButton.test(name)) return undefined
  if (name === 'ChoiceType') {
    const known = said.has('choices') ? choicesIn(said.get('choices')!) : []
    return many(known.length > 0 && !known.includes(undefined) ? { ...string, enum: known } : string)
  }
  if (name === 'EnumType') {
    const of = oneOf(said.get('class'))
    const typed = of.is === 'type' ? { type: named(of.code.name), module: of.module } : undefined
    return many(typed ? schemasOf(tracer).ofType(typed) : string)
  }
  if (name === 'RepeatedType') {
    const item = fieldOf(tracer, said.get('type'), membersOf(said.get('options'))) ?? string
    const names = ['first', 'second'].map((one) => plainTextOf(said.get(`${one}_name`)) ?? one)
    return { ...objectOf(each(names.join(' '), item)), required: names }
  }
  if (name.endsWith('CollectionType')) {
    const item = fieldOf(tracer, said.get('entry_type'), membersOf(said.get('entry_options')))
    return { type: 'array', items: item ?? {} }
  }
  const date = dateOf(tracer, name, said)
  if (date) return date
  // Without a type, the thing that the form is about decides.
  if (!name) return part ? guessed(tracer, part, said) : {}
  // Fields of packages send a text, too.
  return kinds[name] || name.endsWith('Type') ? many(kinds[name] ?? string) : {}
}

/** Relations are chosen by their keys, and all that isn't known better is a text. */
function guessed(tracer: Tracing, { marks, types }: Part, said: Options): JsonObject {
  const relation = marks.find(({ name }) => /To(?:One|Many)$/.test(name))?.name
  if (relation) return relation.endsWith('ToMany') ? { type: 'array', items: string } : string
  const schemas = types.map((typed) => withoutNull(schemasOf(tracer).ofType(typed)))
  if (schemas.some((one) => /^date/.test(String(one.format)))) return dateOf(tracer, 'DateType', said)!
  return schemas.find((one) => one.enum || /^(?:integer|number|boolean)$/.test(String(one.type))) ?? string
}

const isNeeding = /Not(?:Blank|Null)|IsTrue/

/** `new NotBlank()`, also within a constraint of the program's own */
function wantsSome(tracer: Tracing, value: Value): boolean {
  const one = oneOf(value)
  const meaning = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
  if (meaning?.is !== 'defined') return isNeeding.test(calledIn(one))
  const { code, module } = meaning
  return /\bnew\s+(?:\w+\\)*Not(?:Blank|Null)\b/.test(
    tracer.program.excerpt(module.path, code.line, code.lastLine),
  )
}

/** What is left out is null, which a setter with a type refuses. */
function refusesNull({ takes }: Part, field: JsonObject, options: Options): boolean {
  const isOne = !/^(?:object|array|boolean)$/.test(String(field.type)) && typeof field.$ref !== 'string'
  const isTyped = takes?.type.is === 'named' && !/^(?:mixed|array|iterable|null)$/.test(takes.type.name)
  return isOne && isTyped && !options.has('empty_data')
}

const add: Native = ({ tracer, self, args: given }) => {
  const fields = (self as Outside).data as Fields
  const [first] = given.map(oneOf)
  // `->add($builder->create('address', FormType::class)->add('town'))`
  const made = first?.is === 'outside' && first.path === builder ? (first.data as Fields) : undefined
  // `->add($builder->create('tags', TextType::class)->addModelTransformer($lists))` is no form within this one.
  const isField = made?.createdBy && Object.keys(made.properties).length === 0 && !made.isOpen
  const args = isField ? made.createdBy! : given
  const inner = isField ? undefined : made
  const name = inner?.name ?? plainTextOf(args[0])
  if (name === undefined) {
    fields.isOpen = true
    return self
  }
  const options = membersOf(args[2])
  const part = isFalse(options.get('mapped'))
    ? undefined
    : fields.parts.get(plainTextOf(options.get('property_path')) ?? name)
  const field = inner ? schemaOf(inner) : fieldOf(tracer, args[1], options, part)
  if (!field || isTrue(options.get('disabled'))) return self
  fields.properties[name] = field
  // What is typed twice has its rules with the first field.
  const rules = [options, membersOf(options.get('first_options')), membersOf(options.get('options'))].flatMap(
    (one) => one.get('constraints') ?? [],
  )
  const isNeeded =
    isTrue(options.get('required')) ||
    rules.flatMap((one) => [one, ...itemsOf(one)]).some((one) => wantsSome(tracer, one)) ||
    // A box that isn't ticked says no.
    (part !== undefined &&
      field.type !== 'boolean' &&
      (part.marks.some(isAlwaysChecked) || refusesNull(part, field, options)))
  if (isNeeded && tracer.isCertain && !fields.isChanging) fields.required.push(name)
  return self
}

/** `->addEventListener(FormEvents::PRE_SET_DATA, function (FormEvent $event) { $event->getForm()->add('note'); })` */
const listen: Native = ({ tracer, self, args, module }) => {
  const fields = (self as Outside).data as Fields
  const listener = oneOf(args[1])
  const [object, name] = itemsOf(listener).map(oneOf)
  const method = object && plainTextOf(name) ? tracer.member(object, plainTextOf(name)!, module) : listener
  if (method.is !== 'function') fields.isOpen = true
  else {
    fields.isChanging = true
    tracer.call(method, [outside(event, { data: self })], module)
    fields.isChanging = false
  }
  return self
}
const event = 'symfony.FormEvent'

const remove: Native = ({ self, args }) => {
  const { properties } = (self as Outside).data as Fields
  delete properties[plainTextOf(args[0]) ?? '']
  return self
}

const setDefaults: Native = ({ self, args: [first, second] }) => {
  const options = (self as Outside).data as Map<string, Value>
  const name = plainTextOf(first)
  if (name !== undefined && second) options.set(name, second)
  for (const [one, value] of membersOf(first)) options.set(one, value)
  return self
}

/** What a type of forms says in `configureOptions()`. */
function optionsOf(tracer: Tracing, form: Located<'type'>): Map<string, Value> {
  const options = new Map<string, Value>()
  told(tracer, form, 'configureOptions', [outside(resolver, { data: options })])
  return options
}

const isOffForAll = once(({ program }: Tracing): boolean =>
  [...program.settings].some(
    ([path, text]) =>
      /(?:^|\/)config\/.*\.ya?ml$/.test(path) &&
      !/\/test\//.test(path) &&
      /^[ \t]*csrf_protection:\s*(?:false|\{\s*enabled:\s*false|\n\s*enabled:\s*false)/m.test(text),
  ),
)

/** What the pages of the program send with their forms, unless it or the form has switched that off. */
export function withToken(
  tracer: Tracing,
  schema: JsonObject,
  type: Located<'type'> | undefined,
  given: readonly Value[],
): JsonObject {
  const name = 'csrf_protection'
  const said =
    given.map((one) => membersOf(one).get(name)).find(Boolean) ?? (type && optionsOf(tracer, type).get(name))
  const whole = schemasOf(tracer).resolved(schema)
  if (!isRecord(whole.properties) || isFalse(said) || isOffForAll(tracer)) return schema
  return {
    ...whole,
    properties: { ...whole.properties, ...recordOf(confirmation.properties) },
    required: [...new Set([...listOf(whole.required), '_token'])],
  }
}

/** `data_class` names what a form fills: its own rules hold for what is sent. */
const partsFilled = (tracer: Tracing, form: Located<'type'>): Fields['parts'] =>
  partsIn(tracer, optionsOf(tracer, form).get('data_class'))

/** The properties of a thing that a form fills, or of its class. */
export function partsIn(tracer: Tracing, filled: Value | undefined): Fields['parts'] {
  const type = classOf(tracer, filled)
  return new Map(type ? partsOf(tracer, type).map((one) => [one.name, one]) : [])
}

/** The method of a type of forms, or of one that it builds on. */
function told(
  tracer: Tracing,
  { code, module }: Located<'type'>,
  name: string,
  args: Value[],
): Value | undefined {
  const made = tracer.instance({ type: { is: 'named', name: code.name, of: [] }, module })
  const method = tracer.member(made, name, module)
  return method.is === 'function' ? tracer.call(method, args, module) : undefined
}

const forms = once((): Map<TypeCode, JsonObject> => new Map())

/** What only asks for confirmation sends nothing but its token. */
export const confirmation: JsonObject = { type: 'object', properties: { _token: string } }

export const schemaOf = ({ properties, required, isOpen }: Fields): JsonObject => ({
  type: 'object',
  properties,
  ...(required.length > 0 && { required: [...new Set(required)] }),
  ...(isOpen && { 'x-discovery-incomplete': ['properties'] }),
})

/** The schema of what such a form sends; empty where that can't be told. */
export function formOf(tracer: Tracing, type: Located<'type'>): JsonObject {
  const known = forms(tracer)
  const before = known.get(type.code)
  if (before) return before
  // There before its own fields are read: one of them may be of this type.
  known.set(type.code, {})
  const fields = noFields(partsFilled(tracer, type))
  told(tracer, type, 'buildForm', [outside(builder, { data: fields }), unknown])
  const { properties, isOpen } = fields
  const parent = told(tracer, type, 'getParent', [])
  if (Object.keys(properties).length === 0 && !isOpen && !parent)
    Object.assign(properties, confirmation.properties)
  const schema =
    Object.keys(properties).length > 0
      ? schemasOf(tracer).named(type.code.name, schemaOf(fields))
      : (fieldOf(tracer, parent, new Map()) ?? {})
  known.set(type.code, schema)
  return schema
}

/** `CustomerEditType` sends `customer_edit[name]`, unless it says another word. */
export function prefixOf(tracer: Tracing, type: Located<'type'>): string {
  const said = plainTextOf(told(tracer, type, 'getBlockPrefix', []))
  return (
    said ??
    type.code.name
      .replace(/(.)Type$/i, '$1')
      .replace(/([A-Z]+)([A-Z][a-z])/g, '$1_$2')
      .replace(/([a-z\d])([A-Z])/g, '$1_$2')
      .toLowerCase()
  )
}

export const holdsFile = (schema: JsonObject): boolean =>
  Object.values(recordOf(schema.properties)).some((one) => recordOf(one).format === 'binary')

export const formFields: Record<string, Native> = {
  ...methodsOf([builder], {
    add,
    remove,
    setMethod: ({ self, args }) => {
      ;((self as Outside).data as Fields).isSearch = plainTextOf(args[0]) === 'GET'
      return self
    },
    create: ({ args }) =>
      outside(builder, {
        data: { ...noFields(), name: plainTextOf(args[0]), createdBy: args } satisfies Fields,
      }),
    addEventListener: listen,
    // `->setRequired(false)->add(…)`
    '*': ({ self, data }) => (/^(?:get|has|create|count)/.test(String(data)) ? undefined : self),
  }),
  [`${event}.getForm`]: ({ self }) => (self as Outside).data as Value,
  ...methodsOf([resolver], each('setDefaults setDefault', setDefaults)),
}
