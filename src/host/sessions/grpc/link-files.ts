import {
  create,
  createFileRegistry,
  type DescMessage,
  type FileRegistry,
  type Registry,
} from '@bufbuild/protobuf'
import { protoCamelCase } from '@bufbuild/protobuf/reflect'
import {
  type DescriptorProto,
  FieldDescriptorProto_Type,
  type FileDescriptorProto,
  FileDescriptorProtoSchema,
  FileDescriptorSetSchema,
  file_google_protobuf_any,
  file_google_protobuf_api,
  file_google_protobuf_descriptor,
  file_google_protobuf_duration,
  file_google_protobuf_empty,
  file_google_protobuf_field_mask,
  file_google_protobuf_source_context,
  file_google_protobuf_struct,
  file_google_protobuf_timestamp,
  file_google_protobuf_type,
  file_google_protobuf_wrappers,
} from '@bufbuild/protobuf/wkt'

/** In an order in which each finds what it builds on. */
const wellKnown = [
  file_google_protobuf_any,
  file_google_protobuf_source_context,
  file_google_protobuf_type,
  file_google_protobuf_api,
  file_google_protobuf_descriptor,
  file_google_protobuf_duration,
  file_google_protobuf_empty,
  file_google_protobuf_field_mask,
  file_google_protobuf_struct,
  file_google_protobuf_timestamp,
  file_google_protobuf_wrappers,
].map(({ proto }) => proto)
const wellKnownPackage = 'google.protobuf'

/** Files that belong to the protocol itself: nobody has to provide them. */
export const isWellKnown = (name: string): boolean => name.startsWith('google/protobuf/')

/** A name is looked for at every level of the one that it stands in. */
const longestName = 1000

interface Place {
  file: FileDescriptorProto
  isEnum: boolean
}

/**
 * Makes messages usable that are described loosely: with type names as in the source and imports left out. So are
 * parsed texts, and what servers built with Node tell about themselves. Changes the files.
 */
export function linkFiles(files: readonly FileDescriptorProto[]): FileRegistry {
  const own = files.filter((file) => file.package !== wellKnownPackage)
  const places = new Map<string, Place>()
  for (const file of [...wellKnown, ...own]) collectTypes(file, places)

  const sorted = new Set(wellKnown)
  const linking = new Set<FileDescriptorProto>()
  const link = (file: FileDescriptorProto) => {
    if (sorted.has(file) || linking.has(file)) return
    linking.add(file)
    for (const needed of completeNames(file, places)) link(needed)
    // The types have told it; some import what is not there, for their options alone.
    file.dependency = []
    file.publicDependency = []
    file.weakDependency = []
    sorted.add(file)
  }
  for (const file of own) link(file)
  return createFileRegistry(create(FileDescriptorSetSchema, { file: [...sorted] }))
}

/** The same, with an empty message for each type that it lacks: an unknown detail must not spoil a whole answer. */
export const tolerant = (registry: FileRegistry): Registry => ({
  ...registry,
  getMessage: (typeName) => registry.getMessage(typeName) ?? emptyMessage(typeName),
  [Symbol.iterator]: () => registry[Symbol.iterator](),
})

function emptyMessage(typeName: string): DescMessage | undefined {
  const [, scope = '', name = ''] = /^(?:(.+)\.)?(\w+)$/.exec(typeName) ?? []
  const file = create(FileDescriptorProtoSchema, { name: typeName, package: scope, messageType: [{ name }] })
  return createFileRegistry(create(FileDescriptorSetSchema, { file: [file] })).getMessage(typeName)
}

export const fullName = (...names: string[]): string => names.filter(Boolean).join('.')

function collectTypes(file: FileDescriptorProto, places: Map<string, Place>): void {
  const collect = (
    scope: string,
    { enumType, messages }: { enumType: { name: string }[]; messages: DescriptorProto[] },
  ) => {
    for (const { name } of enumType) places.set(fullName(scope, name), { file, isEnum: true })
    for (const message of messages) {
      const name = fullName(scope, message.name)
      places.set(name, { file, isEnum: false })
      collect(name, { enumType: message.enumType, messages: message.nestedType })
    }
  }
  collect(file.package, { enumType: file.enumType, messages: file.messageType })
}

/** Writes full names in place of those that depend on where they stand. Answers the files that hold the types. */
function completeNames(file: FileDescriptorProto, places: Map<string, Place>): Set<FileDescriptorProto> {
  const needed = new Set<FileDescriptorProto>()
  const find = (name: string, scope: string): [string, Place] => {
    const isFull = name.startsWith('.')
    if (scope.length > longestName) throw new Error(`The names in ${file.name} are too long.`)
    for (let place = isFull ? '' : scope; ; place = place.slice(0, Math.max(0, place.lastIndexOf('.')))) {
      const full = fullName(place, isFull ? name.slice(1) : name)
      const found = places.get(full)
      if (found) {
        needed.add(found.file)
        return [`.${full}`, found]
      }
      if (!place) throw new Error(`The type ${name}, which ${file.name} uses, is not defined.`)
    }
  }
  const complete = (message: DescriptorProto, scope: string) => {
    const own = fullName(scope, message.name)
    for (const field of message.field) {
      field.jsonName ||= protoCamelCase(field.name)
      if (!field.typeName) continue
      const [name, { isEnum }] = find(field.typeName, own)
      field.typeName = name
      if (field.type !== FieldDescriptorProto_Type.GROUP)
        field.type = isEnum ? FieldDescriptorProto_Type.ENUM : FieldDescriptorProto_Type.MESSAGE
    }
    // Nobody sends extensions as JSON without their file at hand.
    message.extension = []
    for (const nested of message.nestedType) complete(nested, own)
  }
  for (const message of file.messageType) complete(message, file.package)
  file.extension = []
  for (const service of file.service) {
    for (const method of service.method) {
      method.inputType = find(method.inputType, file.package)[0]
      method.outputType = find(method.outputType, file.package)[0]
    }
  }
  return needed
}
