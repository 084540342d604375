/*
 * Turns fields and enumerations of PHP classes into pieces of JSON Schema: which fields show,
 * under which name, whether they are required, and what their attributes allow. For a field,
 * `property` first decides whether it shows at all, then takes its name from the attributes and
 * joins its description with the limits from `allowedIn`, which filters what `known` makes of the
 * marks. `property` and `readsOtherwise` both ask `isTaken`, so they agree on which fields a
 * request can't fill.
 */
import type { JsonObject } from '../../base/record'
import type { Field, Mark, TypeCode } from '../code'
import {
  argumentOf,
  binary,
  boolean,
  described,
  each,
  format,
  integer,
  limits,
  markOf,
  namedArgument,
  number,
  plain,
  string,
  textArgument,
} from './basics'
import type { TypeRules } from './rules'

/** `#[Assert\\Choice(['asc', 'desc'])]`, unless several of them may come */
function choicesIn({ args }: Mark): JsonObject | undefined {
  const list = namedArgument(args, 'choices') ?? args.find(({ name }) => name === undefined)?.value
  const said = list?.is === 'list' && !namedArgument(args, 'multiple') ? list.items.map(plain) : []
  // One item that `plain` can't resolve drops the whole list, since an incomplete enum would
  // refuse values that the code accepts.
  return said.length > 0 && !said.includes(undefined) ? { enum: said } : undefined
}

/** `#[Assert\\Regex('~^[a-z]+$~')]`: between its ends, as a schema writes it. */
function patternIn(mark: Mark): JsonObject | undefined {
  // The last group has to begin with the same sign as the first: `~^[a-z]+$~i` gives `~`,
  // `^[a-z]+$` and `i`. A missing pattern, or one in paired signs such as `{…}`, doesn't match and
  // leaves `inner` undefined.
  const [, end = '', inner, ways = ''] =
    /^([^\w\s\\])(.*)\1(\w*)$/s.exec(textArgument(mark, 'pattern') ?? '') ?? []
  const refuses = plain(namedArgument(mark.args, 'match')) === false
  // Schemas can't say that capitals don't matter.
  if (inner === undefined || refuses || /[^uD]/.test(ways)) return undefined
  // An end sign within the pattern had to be escaped only because of the ends: `#a\#b#` becomes
  // `a#b`. With `/` as the end, the escape stays.
  return { pattern: end === '/' ? inner : inner.replaceAll(`\\${end}`, end) }
}

/** `#[Assert\\GreaterThan(0)]`, not `#[Assert\\GreaterThan('today')]` */
const numberIn = (mark: Mark, name: string) => {
  const said = plain(argumentOf(mark, name))
  return typeof said === 'number' ? said : undefined
}

const known: Record<string, (mark: Mark) => JsonObject | undefined> = {
  Email: () => ({ format: 'email' }),
  Url: () => ({ format: 'uri' }),
  Uuid: () => ({ format: 'uuid' }),
  Choice: choicesIn,
  Positive: () => ({ exclusiveMinimum: 0 }),
  PositiveOrZero: () => ({ minimum: 0 }),
  Length: (mark) => ({
    minLength: plain(namedArgument(mark.args, 'min')),
    maxLength: plain(namedArgument(mark.args, 'max')),
  }),
  // Bounds that are no numbers, such as dates given as text, become undefined here.
  Range: (mark) => ({ minimum: numberIn(mark, 'min'), maximum: numberIn(mark, 'max') }),
  GreaterThan: (mark) => ({ exclusiveMinimum: numberIn(mark, 'value') }),
  GreaterThanOrEqual: (mark) => ({ minimum: numberIn(mark, 'value') }),
  LessThan: (mark) => ({ exclusiveMaximum: numberIn(mark, 'value') }),
  LessThanOrEqual: (mark) => ({ maximum: numberIn(mark, 'value') }),
  Regex: patternIn,
}

/**
 * Ignoring case lets this match `minimum` as well as `exclusiveMinimum`, but not `minLength`,
 * which does apply to texts.
 */
const ofNumbers = /^(?:exclusive)?M(?:in|ax)imum$/i

/** What its marks allow: `#[Assert\\Range(min: 1)] string $page` holds for the number within the text. */
function allowedIn(field: Field): JsonObject {
  const type = field.type?.is === 'nullable' ? field.type.of : field.type
  const isText = type?.is === 'named' && type.name === 'string'
  const all = Object.entries(limits(field, known))
  return Object.fromEntries(all.filter(([name]) => !isText || !ofNumbers.test(name)))
}

/** Whether code outside of a class can fill this field: `public`, `setName($name)`, `__construct(private string $name)`. */
function isTaken({ name, hidden }: Field, { methods }: TypeCode): boolean {
  const setter = new RegExp(`^(?:set|with|add)${name}$`, 'i')
  return (
    !hidden ||
    methods.some(
      (one) =>
        setter.test(one.name) ||
        (one.name === 'constructor' && one.parameters.some((it) => it.name === name)),
    )
  )
}

export const phpTypes: TypeRules = {
  writer: { method: 'jsonSerialize' },
  basics: {
    string,
    ...each('int integer', integer),
    ...each('float double', number),
    ...each('bool boolean true false', boolean),
    ...each('DateTime DateTimeImmutable DateTimeInterface Carbon CarbonImmutable', format('date-time')),
    ...each('Uuid UuidInterface', format('uuid')),
    ...each('UploadedFile UploadedFileInterface BinaryFileResponse StreamedResponse', binary),
  },
  holds: { ...each('Collection ArrayCollection iterable', 'list') },
  readsOtherwise: (owner) =>
    owner.fields.some((one) => markOf(one, 'MapInputName', 'MapOutputName') || !isTaken(one, owner)),
  property(field, owner, isSent) {
    if (field.fixed || markOf(field, 'Ignore') || (isSent && !isTaken(field, owner))) return undefined
    // Serializers see a private property through its getter.
    const getter = new RegExp(`^(?:get|is|has)?${field.name}$`, 'i')
    // The prefix is optional and case is ignored, so `active()`, `isActive()` and `getActive()`
    // all reveal `$active`. A setter alone is not enough, even for requests.
    if (field.hidden && !owner.methods.some(({ name }) => getter.test(name))) return undefined
    const isNullable = field.type?.is === 'nullable'
    const isChecked = markOf(field, 'NotBlank', 'NotNull')
    const mayBeNull = namedArgument(markOf(field, 'NotBlank')?.args ?? [], 'allowNull')
    // `@return array{object: ?string}`: it is there, even if it is null.
    const isOfArray = owner.name === ''
    // A `NotBlank` or `NotNull` mark outweighs a default and a nullable type: `#[Assert\NotNull]
    // public ?string $note = null` is required and refuses null. With `NotBlank(allowNull: true)`
    // the field is still required, but null may come.
    return {
      name:
        textArgument(markOf(field, 'SerializedName', 'MapName', isSent ? 'MapInputName' : 'MapOutputName')) ??
        field.name,
      required:
        Boolean(isChecked) || !(field.optional || field.value || (isNullable && !isOfArray) || field.hidden),
      refusesNull: isChecked !== undefined && !mayBeNull,
      schema: { ...described(field.doc?.replace(/^@.*$/gm, '').trim()), ...allowedIn(field) },
    }
  },
  choice: ({ name, value, fixed }) => {
    // `const Default = self::Loud;`
    if (fixed) return undefined
    // A case without a readable value is known by its name: `case Loud;` gives `Loud`.
    const found = plain(value)
    return typeof found === 'string' || typeof found === 'number' ? found : name
  },
}
