import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import type { TypeCode } from '../../code'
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
import { binary, boolean, each, format, integer, namedArgument, number, string } from '../../types/basics'
import { schemasOf } from '../../types/schemas'

// What a type of a form asks for: `$builder->add('name', TextType::class)`.

export const builder = 'symfony.FormBuilder'
const resolver = 'symfony.OptionsResolver'

export interface Fields {
  properties: JsonObject
  required: string[]
  /** What the thing behind the form can't be without. */
  needed: ReadonlySet<string>
  /** A field was added whose name can't be known. */
  isOpen: boolean
  /** What it looks for stands in the address. */
  isSearch?: boolean
}

export const noFields = (needed: ReadonlySet<string> = new Set()): Fields => ({
  properties: {},
  required: [],
  needed,
  isOpen: false,
})

const range = (name: string, of: JsonObject): JsonObject => ({
  type: 'object',
  properties: { [`left_${name}`]: of, [`right_${name}`]: of },
})

const kinds: Record<string, JsonObject> = {
  ...each(
    'TextType TextareaType PasswordType HiddenType SearchType TelType ColorType RadioType EntityType LanguageType LocaleType CountryType CurrencyType TimezoneType UuidType UlidType EnumType WeekType TimeType',
    string,
  ),
  ...each('DateType BirthdayType', format('date')),
  DateTimeType: format('date-time'),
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

/** What a value of a package is called there. */
const calledIn = (value: Value | undefined): string => {
  const one = oneOf(value)
  if (one.is !== 'outside') return ''
  const typed = one.types?.[0]
  const said = typed?.type.is === 'named' ? typed.type.name : one.path
  // `use …\CollectionType as SymfonyCollectionType`
  const brought = typed?.module.code.imports.find(({ local }) => local === said)
  return (brought?.imported ?? said).replace(/\(\)$/, '').replace(/^.*[\\.]/, '')
}

/** `['multiple' => true]` makes a list of what would be one. */
function fieldOf(
  tracer: Tracing,
  type: Value | undefined,
  options: Value | undefined,
): JsonObject | undefined {
  const one = oneOf(type)
  const said = membersOf(options)
  const many = (item: JsonObject): JsonObject =>
    isTrue(said.get('multiple')) ? { type: 'array', items: item } : item
  if (one.is === 'type') return many(formOf(tracer, one))
  // Without a type, the thing that the form is about decides.
  const name = calledIn(one)
  if (isButton.test(name)) return undefined
  if (name === 'ChoiceType') {
    const choices = [...membersOf(said.get('choices')).values(), ...itemsOf(said.get('choices'))]
    const known = choices.map(plainTextOf)
    return many(known.length > 0 && !known.includes(undefined) ? { ...string, enum: known } : string)
  }
  if (name.endsWith('CollectionType')) {
    const item = fieldOf(tracer, said.get('entry_type'), said.get('entry_options'))
    return { type: 'array', items: item ?? {} }
  }
  // Fields of packages send a text, too.
  return kinds[name] || name.endsWith('Type') ? many(kinds[name] ?? string) : {}
}

/** `new NotBlank()`, also within a constraint of the program's own */
function wantsSome(tracer: Tracing, value: Value): boolean {
  const one = oneOf(value)
  const meaning = one.is === 'object' && one.type ? tracer.meanings.of(one.type) : undefined
  if (meaning?.is !== 'defined') return /Not(?:Blank|Null)/.test(calledIn(one))
  const { code, module } = meaning
  return /\bnew\s+(?:\w+\\)*Not(?:Blank|Null)\b/.test(
    tracer.program.excerpt(module.path, code.line, code.lastLine),
  )
}

const add: Native = ({ tracer, self, args }) => {
  const fields = (self as Outside).data as Fields
  const name = plainTextOf(args[0])
  if (name === undefined) fields.isOpen = true
  else {
    const options = membersOf(args[2])
    const field = fieldOf(tracer, args[1], args[2])
    if (field) fields.properties[name] = field
    const isNeeded =
      isTrue(options.get('required')) ||
      itemsOf(options.get('constraints')).some((one) => wantsSome(tracer, one)) ||
      // A box that isn't ticked says no.
      (fields.needed.has(name) && calledIn(args[1]) !== 'CheckboxType' && !isFalse(options.get('mapped')))
    if (field && isNeeded && tracer.isCertain) fields.required.push(name)
  }
  return self
}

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
      /^\s*csrf_protection:\s*(?:false|\{\s*enabled:\s*false|\n\s*enabled:\s*false)/m.test(text),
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

/** `data_class` names the entity that a form fills: its own rules hold for what is sent. */
function neededBy(tracer: Tracing, form: Located<'type'>): ReadonlySet<string> {
  const options = optionsOf(tracer, form)
  const needed = new Set<string>()
  const note = (entity: Pick<Located<'type'>, 'code' | 'module'>, depth: number): void => {
    for (const { name, marks } of entity.code.fields) {
      const isNeeded = marks.some(
        (mark) =>
          /^Not(?:Blank|Null)$/.test(mark.name) &&
          /"Default"|^undefined$/.test(JSON.stringify(namedArgument(mark.args, 'groups')) ?? 'undefined'),
      )
      if (isNeeded) needed.add(name)
    }
    for (const type of depth < 8 ? entity.code.bases : []) {
      const base = tracer.meanings.of({ type, module: entity.module })
      if (base.is === 'defined' && base.code !== entity.code) note(base, depth + 1)
    }
  }
  const entity = oneOf(options.get('data_class'))
  if (entity.is === 'type') note(entity, 0)
  return needed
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
  const fields = noFields(neededBy(tracer, type))
  told(tracer, type, 'buildForm', [outside(builder, { data: fields }), unknown])
  const { properties, isOpen } = fields
  const parent = told(tracer, type, 'getParent', [])
  if (Object.keys(properties).length === 0 && !isOpen && !parent)
    Object.assign(properties, confirmation.properties)
  const schema =
    Object.keys(properties).length > 0
      ? schemasOf(tracer).named(type.code.name, schemaOf(fields))
      : (fieldOf(tracer, parent, undefined) ?? {})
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
    // `->addEventListener(…)->add(…)`
    '*': ({ self, data }) => (/^(?:get|has|create|count)/.test(String(data)) ? undefined : self),
  }),
  ...methodsOf([resolver], each('setDefaults setDefault', setDefaults)),
}
