import type { Argument, Field, FunctionCode, Mark, TypeCode } from '../code'
import { argumentOf, markOf, namedArgument, plain } from './basics'
import type { Habits } from './rules'

// Classes whose JSON is described elsewhere, or in the words of another package than Jackson.

/** A class is made anew only once: it is known by what it is. */
const made = new WeakMap<object, WeakMap<TypeCode, TypeCode>>()

function once(owner: TypeCode, by: object, make: () => TypeCode): TypeCode {
  const known = made.get(by) ?? new WeakMap<TypeCode, TypeCode>()
  made.set(by, known)
  const before = known.get(owner) ?? make()
  known.set(owner, before)
  return before
}

/** What stands there first holds. */
const joined = (first: readonly Mark[], rest: readonly Mark[]): Mark[] => [
  ...first,
  ...rest.filter(({ name }) => !first.some((one) => one.name === name)),
]

/** `getFirstName`, `isOpen`: Lombok may have made it. */
const fieldOf = (getter: string) => getter.replace(/^(?:get|is)(?=\p{Lu})/u, '').toLowerCase()

/** `abstract class CarMixin { @JsonIgnore abstract Long getId(); }` says that of the `getId` of another class. */
const withMixin = (owner: TypeCode, mixin: TypeCode): TypeCode => {
  const isMissing = ({ name }: FunctionCode) => !owner.methods.some((one) => one.name === name)
  const saidOf = (field: Field) => [
    ...mixin.fields.flatMap((one) => (one.name === field.name ? one.marks : [])),
    ...mixin.methods.flatMap((one) =>
      isMissing(one) && fieldOf(one.name) === field.name.toLowerCase() ? one.marks : [],
    ),
  ]
  return {
    ...owner,
    marks: joined(mixin.marks, owner.marks),
    fields: owner.fields.map((one) => ({ ...one, marks: joined(saidOf(one), one.marks) })),
    methods: owner.methods.map((one) => ({
      ...one,
      marks: joined(mixin.methods.find(({ name }) => name === one.name)?.marks ?? [], one.marks),
    })),
  }
}

const mark = (name: string, ...args: Argument[]): Mark => ({ name, args, line: 0 })
const access = (way: string): Argument => ({ name: 'access', value: { is: 'name', name: way } })

type Marked = { marks: readonly Mark[] } & Partial<
  Pick<Field, 'type'> & Pick<FunctionCode, 'name' | 'parameters' | 'returns'>
>

/** `@JSONField(name = "made_in", serialize = false)` */
function ofFastjson(one: Marked): Mark[] {
  const { args } = markOf(one, 'JSONField') ?? { args: [] }
  const said = (name: string) => args.filter((one) => one.name === name)
  const isOff = (name: string) => plain(namedArgument(args, name)) === false
  const [isUnwritten, isUnread] = [isOff('serialize'), isOff('deserialize')]
  if (isUnwritten && isUnread) return [mark('JsonIgnore')]
  const about = [
    ...said('name').map(({ value }) => ({ value })),
    ...(isUnwritten ? [access('WRITE_ONLY')] : isUnread ? [access('READ_ONLY')] : []),
  ]
  return [
    ...(about.length > 0 ? [mark('JsonProperty', ...about)] : []),
    ...said('format').map(({ value }) => mark('JsonFormat', { name: 'pattern', value })),
  ]
}

/** JAXB has a property for each pair of a getter and a setter, and for what is annotated. */
function isUnbound(one: Marked, { methods }: TypeCode): boolean {
  const [, name] = /^(?:get|is)(\p{Lu}.*)$/u.exec(one.parameters?.length === 0 ? one.name! : '') ?? []
  return name !== undefined && !methods.some((method) => method.name === `set${name}`)
}

/** What is written of it can't be told. */
const isOpen = mark('JsonIdentityReference', {
  name: 'alwaysAsId',
  value: { is: 'constant', value: true },
})

/**
 * `@XmlElementWrapper(name = "wheels") @XmlElement(name = "wheel") @XmlJavaTypeAdapter(WheelAdapter.class)`, where nothing
 * but the name of a wrapper is written of it
 */
function ofJaxb(one: Marked, owner: TypeCode): Mark[] {
  const said = one.marks.filter(({ name }) => name.startsWith('Xml'))
  if (markOf(one, 'XmlTransient') || (said.length === 0 && isUnbound(one, owner))) return [mark('JsonIgnore')]
  const isOfFields = /"FIELD"/.test(JSON.stringify(markOf(one, 'XmlAccessorType')?.args ?? ''))
  const named = markOf(one, 'XmlElementWrapper') ?? markOf(one, 'XmlElement', 'XmlAttribute', 'XmlEnumValue')
  const value = named?.name === 'XmlEnumValue' ? argumentOf(named) : namedArgument(named?.args ?? [], 'name')
  const adapter = argumentOf(markOf(one, 'XmlJavaTypeAdapter'), 'value')
  const type = one.returns ?? one.type
  const typeName = type?.is === 'named' ? type.name : ''
  const isOfItems = /(?:List|Set|Collection)$/.test(typeName)
  return [
    ...(isOfFields
      ? [mark('JsonAutoDetect', { name: 'getterVisibility', value: { is: 'name', name: 'NONE' } })]
      : []),
    ...(value ? [mark('JsonProperty', { value })] : []),
    ...(adapter
      ? [mark('JsonSerialize', { name: isOfItems ? 'contentConverter' : 'converter', value: adapter })]
      : []),
    // How maps and mixed content come out isn't told.
    ...(said.some(({ name }) => isMixed.test(name)) || (!adapter && typeName.endsWith('Map'))
      ? [isOpen]
      : []),
  ]
}
const isMixed = /^Xml(?:Elements|ElementRefs?|Any\w+|Value|IDREF)$/

/** Whatever another package is told in its own words, it doesn't heed these. */
const isOfOthers = ({ name }: Mark) => /^(?:Json|Xml)/.test(name)

/** What annotations of other packages would be in the words of Jackson; some of these know those of Jackson, too. */
const dialects: Record<NonNullable<Habits['language']>, (one: Marked, owner: TypeCode) => Mark[]> = {
  fastjson: ofFastjson,
  fastjson2: (one) => [...ofFastjson(one), ...one.marks.filter(({ name }) => name.startsWith('Json'))],
  gson: (one) =>
    (markOf(one, 'SerializedName')?.args ?? [])
      .filter(({ name }) => !name || name === 'value')
      .map(({ value }) => mark('JsonProperty', { value })),
  jaxb: ofJaxb,
  'jaxb-wrapping': (one, owner) => [
    ...ofJaxb(one, owner),
    ...(markOf(one, 'XmlElementWrapper') ? [isOpen] : []),
  ],
}

const translated = (owner: TypeCode, language: NonNullable<Habits['language']>): TypeCode => {
  const told = <One extends { marks: Mark[] }>(one: One): One => ({
    ...one,
    marks: [...one.marks.filter((mark) => !isOfOthers(mark)), ...dialects[language](one, owner)],
  })
  return { ...told(owner), fields: owner.fields.map(told), methods: owner.methods.map(told) }
}

/** A class with all that is said of its JSON, in the words of Jackson. */
export function saidElsewhere(owner: TypeCode, { mixins, language }: Habits): TypeCode {
  const mixin = mixins?.get(owner.name)
  const whole = mixin ? once(owner, mixin, () => withMixin(owner, mixin)) : owner
  return language ? once(whole, dialects[language], () => translated(whole, language)) : whole
}
