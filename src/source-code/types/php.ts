import type { JsonObject } from '../../base/record'
import type { Field, Mark, TypeCode } from '../code'
import {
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
  return said.length > 0 && !said.includes(undefined) ? { enum: said } : undefined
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
  Range: (mark) => ({
    minimum: plain(namedArgument(mark.args, 'min')),
    maximum: plain(namedArgument(mark.args, 'max')),
  }),
  Regex: (mark) => ({ pattern: textArgument(mark, 'pattern')?.replace(/^\/|\/\w*$/g, '') }),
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
    if (field.hidden && !owner.methods.some(({ name }) => getter.test(name))) return undefined
    const isNullable = field.type?.is === 'nullable'
    const isChecked = markOf(field, 'NotBlank', 'NotNull')
    const mayBeNull = namedArgument(markOf(field, 'NotBlank')?.args ?? [], 'allowNull')
    // `@return array{object: ?string}`: it is there, even if it is null.
    const isOfArray = owner.name === ''
    return {
      name:
        textArgument(markOf(field, 'SerializedName', 'MapName', isSent ? 'MapInputName' : 'MapOutputName')) ??
        field.name,
      required:
        Boolean(isChecked) || !(field.optional || field.value || (isNullable && !isOfArray) || field.hidden),
      refusesNull: isChecked !== undefined && !mayBeNull,
      schema: { ...described(field.doc?.replace(/^@.*$/gm, '').trim()), ...limits(field, known) },
    }
  },
  choice: ({ name, value, fixed }) => {
    // `const Default = self::Loud;`
    if (fixed) return undefined
    const found = plain(value)
    return typeof found === 'string' || typeof found === 'number' ? found : name
  },
}
