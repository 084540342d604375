/*
 * Turns the text of a .proto file into a descriptor message, by way of the plain JSON that
 * protobufjs gives for it. The parsed tree is walked down to the file's package and rewritten as
 * descriptor JSON, which fromJson checks and converts. Messages are described recursively, and
 * each map field gains an entry message. Type names stay unresolved, so linkFiles has to run
 * before messages can be looked up.
 */
import { fromJson, type JsonObject, type JsonValue } from '@bufbuild/protobuf'
import { type FileDescriptorProto, FileDescriptorProtoSchema } from '@bufbuild/protobuf/wkt'
import {
  type AnyNestedObject,
  type IEnum,
  type IField,
  type IMapField,
  type INamespace,
  type IService,
  type IType,
  parse,
  Root,
} from 'protobufjs'

/** As the parser writes them, beside what its types tell. */
type Parsed<Kind> = Kind & { edition?: string; options?: JsonObject; group?: boolean }

/** The description of a .proto file. Its type names are as they stand in the text: `linkFiles` completes them. */
export function parseProto(name: string, source: string): FileDescriptorProto {
  const { package: packageName = '', imports = [], root } = parseQuietly(name, source)
  const place = packageName.split('.').filter(Boolean)
  // The parser nests one level per part of the package: for a.b the declarations stand under
  // nested.a.nested.b. A level that is missing counts as empty, so the result has no types instead
  // of failing.
  const top = place.reduce<INamespace>((space, part) => (space.nested?.[part] ?? {}) as INamespace, root)
  // The edition stands on the declarations, not on the file. The first one found speaks for the
  // whole file; without any, proto3 is assumed.
  const edition = Object.values(top.nested ?? {})
    .map((entry) => (entry as Parsed<INamespace>).edition)
    .find(Boolean)
  return fromJson(FileDescriptorProtoSchema, {
    name,
    package: packageName,
    dependency: imports,
    ...(edition && edition !== 'proto2'
      ? { syntax: 'editions', edition: `EDITION_${edition}` }
      : { syntax: edition ?? 'proto3' }),
    ...describeNested(top, 'messageType'),
    service: select<IService>(top, 'methods').map(([service, { methods }]) => ({
      name: service,
      method: Object.entries(methods).map(([method, facts]) => ({
        name: method,
        inputType: facts.requestType,
        outputType: facts.responseType,
        clientStreaming: facts.requestStream ?? false,
        serverStreaming: facts.responseStream ?? false,
      })),
    })),
  })
}

/** The parser's own errors quote the text, which may come from a file that is no definition at all. */
function parseQuietly(name: string, source: string) {
  try {
    // Without keepCase the parser would turn pet_name into petName, and the field would lose its
    // name from the source.
    const parsed = parse(source, new Root(), { keepCase: true })
    return { ...parsed, root: parsed.root.toJSON() }
  } catch (error) {
    const line = /line (\d+)\)$/.exec(String(error))?.[1]
    throw new Error(`${name} is not a valid Protobuf definition${line ? ` (line ${line})` : ''}.`)
  }
}

/**
 * An entry's kind shows in the member that it has: fields for a message, values for an enum,
 * methods for a service.
 */
const select = <Kind extends AnyNestedObject>(space: INamespace, member: string) =>
  Object.entries(space.nested ?? {}).filter(([, entry]) => member in entry) as [string, Parsed<Kind>][]

/** Messages and enums, under the names that a file or a message has for them. */
const describeNested = (space: INamespace, messages: 'messageType' | 'nestedType') => ({
  [messages]: select<IType>(space, 'fields').map(([name, type]) => describeMessage(name, type)),
  enumType: select<IEnum>(space, 'values').map(([name, { values, options }]) => ({
    name,
    value: Object.entries(values).map(([value, number]) => ({ name: value, number })),
    options: { ...features(options), ...(options?.allow_alias === true && { allowAlias: true }) },
  })),
})

function describeMessage(name: string, type: Parsed<IType>): JsonObject {
  const fields = Object.entries(type.fields) as [string, Parsed<IField | IMapField>][]
  const oneofs = Object.entries(type.oneofs ?? {})
  const { nestedType, enumType } = describeNested(type, 'nestedType')
  const maps = fields.filter(([, field]) => 'keyType' in field) as [string, IMapField][]
  return {
    name,
    enumType: enumType!,
    nestedType: [...(nestedType as JsonValue[]), ...maps.map(([field, map]) => describeEntry(field, map))],
    oneofDecl: oneofs.map(([oneof]) => ({ name: oneof })),
    options: features(type.options),
    field: fields.map(([field, { rule, type: kind, id, options, ...rest }]) => {
      // An index into oneofDecl, which has the same order. With a: [x] and b: [y], field y gets 1
      // and a field outside both gets -1. As 0 is a valid index, the check below is >= 0.
      const oneof = oneofs.findIndex(([, { oneof }]) => oneof.includes(field))
      const isMap = 'keyType' in rest
      const isGroup = (type.nested?.[kind] as Parsed<IType> | undefined)?.group
      // Later spreads win: a group takes its typeName from typeOf, then TYPE_GROUP, which
      // linkFiles leaves as it is. A default of 0 or false is kept as text, because only undefined
      // is skipped.
      return {
        name: field,
        number: id,
        label:
          isMap || rule === 'repeated'
            ? 'LABEL_REPEATED'
            : rule === 'required'
              ? 'LABEL_REQUIRED'
              : 'LABEL_OPTIONAL',
        ...(isMap ? { typeName: entryName(field) } : typeOf(kind)),
        ...(isGroup && { type: 'TYPE_GROUP' }),
        ...(typeof options?.json_name === 'string' && { jsonName: options.json_name }),
        ...(options?.default !== undefined && { defaultValue: String(options.default) }),
        ...(oneof >= 0 && { oneofIndex: oneof }),
        ...(options?.proto3_optional === true && { proto3Optional: true }),
        options: {
          ...features(options),
          ...(typeof options?.packed === 'boolean' && { packed: options.packed }),
        },
      }
    }),
  }
}

/** A map is a list of entries; the entry's message has no place in the text. */
const describeEntry = (field: string, { keyType, type }: IMapField): JsonObject => ({
  name: entryName(field),
  options: { mapEntry: true },
  field: [
    { name: 'key', number: 1, label: 'LABEL_OPTIONAL', ...typeOf(keyType) },
    { name: 'value', number: 2, label: 'LABEL_OPTIONAL', ...typeOf(type) },
  ],
})

/**
 * pet_names becomes PetNamesEntry. The field's typeName and the entry message both take their name
 * from here and must agree.
 */
const entryName = (field: string): string =>
  `${field.replace(/(?:^|_)(.)/g, (_, letter: string) => letter.toUpperCase())}Entry`

const scalars = /^(?:double|float|u?int(?:32|64)|sint(?:32|64)|s?fixed(?:32|64)|bool|string|bytes)$/

/**
 * uint64 gives TYPE_UINT64. Another name, such as Pet, may be a message or an enum, so the type
 * stays unset until linkFiles has found it.
 */
const typeOf = (name: string): JsonObject =>
  scalars.test(name) ? { type: `TYPE_${name.toUpperCase()}` } : { typeName: name }

/**
 * Other options are left out here: fromJson throws on fields that the descriptor schema lacks, as
 * it would on custom options.
 */
const features = (options?: JsonObject): JsonObject =>
  options?.features ? { features: options.features } : {}
