import type { Argument, Field, FunctionCode, Mark, TypeCode } from '../code'
import { markOf, namedArgument, plain } from './basics'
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
const fieldOf = (getter: string) => getter.replace(/^(?:get|is)(?=[A-Z])/, '').toLowerCase()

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

type Marked = { marks: readonly Mark[] }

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

const isOfJackson = ({ name }: Mark) => name.startsWith('Json')

/** What annotations of other packages would be in the words of Jackson; some of these know those of Jackson, too. */
const dialects: Record<NonNullable<Habits['language']>, (one: Marked) => Mark[]> = {
  fastjson: ofFastjson,
  fastjson2: (one) => [...ofFastjson(one), ...one.marks.filter(isOfJackson)],
  gson: (one) =>
    (markOf(one, 'SerializedName')?.args ?? [])
      .filter(({ name }) => !name || name === 'value')
      .map(({ value }) => mark('JsonProperty', { value })),
}

const translated = (owner: TypeCode, language: NonNullable<Habits['language']>): TypeCode => {
  const told = <One extends { marks: Mark[] }>(one: One): One => ({
    ...one,
    marks: [...one.marks.filter((mark) => !isOfJackson(mark)), ...dialects[language](one)],
  })
  return { ...told(owner), fields: owner.fields.map(told), methods: owner.methods.map(told) }
}

/** A class with all that is said of its JSON, in the words of Jackson. */
export function saidElsewhere(owner: TypeCode, { mixins, language }: Habits): TypeCode {
  const mixin = mixins?.get(owner.name)
  const whole = mixin ? once(owner, mixin, () => withMixin(owner, mixin)) : owner
  return language ? once(whole, dialects[language], () => translated(whole, language)) : whole
}
