/*
 * Turns a query structure into GraphQL text by walking the schema from each root field: paths are
 * built on the way and looked up among the ticked fields, expanded places, list items and typed
 * values. Writing the lines also fills two shared lists, the variables and the errors, so the head
 * that declares the variables can be put together only after the walk. A problem doesn't stop the
 * walk, and a document may come back together with errors; callers have to look at those before
 * they run it.
 */
import { coerceGraphqlScalar } from './argument-node'
import { argumentPath, fieldPath, fragmentPath, listItemPath, type QueryPath } from './query-path'
import type { QueryStructure, RootField } from './query-structure'
import {
  type GraphqlField,
  type GraphqlSchemaIndex,
  type GraphqlType,
  isAbstract,
  isComposite,
  isRequiredInput,
  isRequiredType,
  listItemType,
  namedTypeOf,
  type OperationKind,
  possibleTypesOf,
  type TypeRef,
  typeLabel,
} from './schema-index'

/** What keeps a query from running. */
export interface BuilderDiagnostic {
  /** Empty for the whole query. */
  path: QueryPath
  kind:
    | 'empty-operation'
    | 'invalid-alias'
    | 'duplicate-alias'
    | 'missing-required-arg'
    | 'empty-fragment'
    | 'unknown-type'
  message: string
}

export interface GeneratedOperation {
  /**
   * Empty when no root field could be written.
   */
  document: string
  /**
   * By name without the "$"; empty when the values are written inline.
   */
  variables: Record<string, unknown>
  errors: BuilderDiagnostic[]
}

export interface GraphqlBuilderInput {
  schema: GraphqlSchemaIndex
  operation: OperationKind
  operationName: string
  structure: QueryStructure
  /** Values stand in the query itself instead of in variables. */
  inline?: boolean
}

/**
 * A symbol can't be mistaken for an entered value such as 0 or false, which a test for truth would
 * drop.
 */
const nothing = Symbol('nothing was entered')

/** Writes what was ticked together as a GraphQL document with its variables. */
export function generateGraphqlOperation(input: GraphqlBuilderInput): GeneratedOperation {
  const { schema, operation, operationName, structure, inline = false } = input
  const errors: BuilderDiagnostic[] = []
  const variables: { name: string; type: string; value: unknown }[] = []
  const nameVariable = variableNames(operationName)

  /** The first problem of a kind tells enough. */
  function report(path: QueryPath, kind: BuilderDiagnostic['kind'], message: string) {
    // The same kind at another path is another problem: two missing arguments give two entries.
    if (!errors.some((error) => error.path === path && error.kind === kind))
      errors.push({ path, kind, message })
  }

  function resolve(ref: TypeRef, path: QueryPath): GraphqlType | undefined {
    const name = namedTypeOf(ref)
    const type = schema.types.get(name ?? '')
    if (!name) report(path, 'unknown-type', 'Type reference has no named type.')
    else if (!type) report(path, 'unknown-type', `Type "${name}" is not present in the introspection result.`)
    return type
  }

  // Collects what was entered at a path and below it. Input types may contain themselves, but the
  // descent ends because it goes on only through expanded objects and list items that were added.
  function valueAt(ref: TypeRef, path: QueryPath): unknown {
    const type = resolve(ref, path)
    if (!type) return nothing
    const itemType = listItemType(ref)
    // Lists come first because the resolved type is the innermost one: for [Filter!] it is already
    // the input object.
    if (itemType) {
      const items = (structure.lists.get(path) ?? []).flatMap((id) => {
        const item = listItemPath(path, id)
        const value = valueAt(itemType, item)
        if (value !== nothing) return [value]
        // An empty item of a nullable type is left out, not sent as null, so the items after it
        // move up.
        if (isRequiredType(itemType))
          report(item, 'missing-required-arg', 'This list item is required and cannot be empty.')
        return []
      })
      return items.length > 0 ? items : nothing
    }
    if (type.kind === 'INPUT_OBJECT') {
      // What was typed inside a collapsed object doesn't count. Whether the object may be missing
      // is for the caller to judge, who knows if it is required.
      if (!structure.expanded.has(path)) return nothing
      const members = (type.inputFields ?? []).flatMap((field) => {
        const member = fieldPath(path, field.name)
        const value = valueAt(field.type, member)
        if (value !== nothing) return [[field.name, value] as const]
        if (isRequiredInput(field))
          report(member, 'missing-required-arg', `Field "${field.name}" of ${type.name} is required.`)
        return []
      })
      return members.length > 0 ? Object.fromEntries(members) : nothing
    }
    const value = structure.values.get(path)
    // An empty text counts as not entered, whereas "0" and "false" are texts with content and go
    // on to be converted.
    return value ? coerceGraphqlScalar(type, value) : nothing
  }

  // Writes a value as GraphQL, whose object keys have no quotes. The type is carried along because
  // enum values and strings both arrive as strings: DOG stays bare, "Tom" gets quotes. Where no
  // type is known, as inside an object given for a custom scalar, strings are quoted.
  function literal(ref: TypeRef | undefined, value: unknown): string {
    const type = schema.types.get(namedTypeOf(ref) ?? '')
    const itemType = ref && listItemType(ref)
    if (Array.isArray(value)) return `[${value.map((item) => literal(itemType, item)).join(', ')}]`
    if (typeof value === 'object' && value !== null) {
      const members = Object.entries(value).map(([name, member]) => {
        const field = type?.inputFields?.find((each) => each.name === name)
        return `${name}: ${literal(field?.type, member)}`
      })
      return `{ ${members.join(', ')} }`
    }
    return type?.kind === 'ENUM' || typeof value !== 'string' ? String(value) : JSON.stringify(value)
  }

  function writeArguments({ name: fieldName, args }: GraphqlField, field: QueryPath): string {
    const written = (args ?? []).flatMap((argument) => {
      const { name, type } = argument
      const path = argumentPath(field, name)
      const value = valueAt(type, path)
      if (value === nothing) {
        if (isRequiredInput(argument)) {
          const message = `Argument "${name}" of ${fieldName} is required (${typeLabel(type)}).`
          report(path, 'missing-required-arg', message)
        }
        return []
      }
      if (inline) return [`${name}: ${literal(type, value)}`]
      // Named only once there is a value, so that every declared variable is used: GraphQL refuses
      // unused ones.
      const variable = nameVariable(path)
      variables.push({ name: variable, type: typeLabel(type), value })
      return [`${name}: $${variable}`]
    })
    return written.length > 0 ? `(${written.join(', ')})` : ''
  }

  /** Nothing when the field can't be asked for. */
  function writeField(field: GraphqlField, path: QueryPath, alias: string, indent: string): string[] {
    const type = resolve(field.type, path)
    // Leaving before the arguments are written keeps variables of an omitted field out of the
    // head.
    if (!type) return []
    const line = `${indent}${alias && `${alias}: `}${field.name}${writeArguments(field, path)}`
    if (!isComposite(type)) return [line]
    const selection = writeSelection(type, path, `${indent}  `)
    // Until something is ticked it asks for what every object has: an empty query would be refused.
    return [`${line} {`, ...(selection.length > 0 ? selection : [`${indent}  __typename`]), `${indent}}`]
  }

  /** @param taken the fields beside a fragment, which share one answer with its own, and their types */
  function writeSelection(
    type: GraphqlType,
    path: QueryPath,
    indent: string,
    taken = new Map<string, string>(),
  ): string[] {
    // The order is that of the schema, not that of ticking. An abstract type's own fields claim
    // their names before its fragments do.
    const fields = (type.fields ?? []).flatMap((field) => {
      const own = fieldPath(path, field.name)
      if (!structure.selection.has(own)) return []
      const label = typeLabel(field.type)
      // If User has claimed "name" as String, Post's "name" of type [String!] is written as
      // "nameOfPost: name". With equal types both keep the plain name.
      const isOther = (taken.get(field.name) ?? label) !== label
      if (!isOther) taken.set(field.name, label)
      // Servers refuse one name for two types.
      return writeField(field, own, isOther ? `${field.name}Of${type.name}` : '', indent)
    })
    if (!isAbstract(type)) return fields
    const fragments = possibleTypesOf(schema, type).flatMap((possible) => {
      const own = fragmentPath(path, possible.name)
      if (!structure.expanded.has(own)) return []
      const lines = writeSelection(possible, own, `${indent}  `, taken)
      if (lines.length > 0) return [`${indent}... on ${possible.name} {`, ...lines, `${indent}}`]
      const message = `Inline fragment on ${possible.name} is empty. Select a field inside it or collapse it.`
      report(own, 'empty-fragment', message)
      return []
    })
    const chosen = [...fields, ...fragments]
    // With nothing chosen even __typename is left out, so that an empty fragment can be told by
    // its lack of lines; for a field, writeField puts it in.
    return chosen.length > 0 ? [`${indent}__typename`, ...chosen] : []
  }

  checkAliases(structure.roots, report)
  const lines = structure.roots.flatMap(({ field, path, alias }) =>
    writeField(field, path, alias.trim(), '  '),
  )
  if (lines.length === 0) {
    const message =
      structure.roots.length > 0
        ? 'Nothing selected.'
        : 'Add at least one root field before running the operation.'
    // Where an error already explains why nothing was written, such as an unknown type, this one
    // would add nothing.
    if (errors.length === 0) report('', 'empty-operation', message)
    return { document: '', variables: {}, errors }
  }
  const definitions = variables.map(({ name, type }) => `$${name}: ${type}`).join(', ')
  // Without variables the parentheses go too, since GraphQL doesn't allow empty ones.
  const head = `${operation} ${operationName}${definitions && `(${definitions})`}`
  return {
    document: [`${head} {`, ...lines, '}', ''].join('\n'),
    variables: Object.fromEntries(variables.map(({ name, value }) => [name, value])),
    errors,
  }
}

/** A variable is named after its place: "user_1_posts_first". No two share a name. */
function variableNames(taken: string) {
  // The operation's name is taken from the start, so no variable gets it.
  const names = new Set([taken])
  return (path: QueryPath): string => {
    // Different paths can end in the same text: "a.b" and "a:b" both give "a_b", and the second
    // becomes "a_b_2". A leading digit gets "v_" before it, as GraphQL names can't start with one.
    const base = path.replace(/\W/g, '_').replace(/^(?=\d)/, 'v_')
    let name = base
    for (let count = 2; names.has(name); count++) name = `${base}_${count}`
    names.add(name)
    return name
  }
}

/**
 * Typed aliases are compared with each other first, then the fields without one. Blanks around an
 * alias don't count, just as they are trimmed when the field is written.
 */
function checkAliases(
  roots: readonly RootField[],
  report: (path: QueryPath, kind: BuilderDiagnostic['kind'], message: string) => void,
) {
  const taken = new Set<string>()
  for (const { path, alias: typed } of roots) {
    const alias = typed.trim()
    if (!alias) continue
    if (!/^[a-z_]\w*$/i.test(alias)) {
      const rule = 'use letters, digits and underscore, not starting with a digit'
      report(path, 'invalid-alias', `Alias "${alias}" is not a valid GraphQL name: ${rule}.`)
    } else if (taken.has(alias)) {
      const rule = 'Aliases must be unique within an operation.'
      report(path, 'duplicate-alias', `Alias "${alias}" is already used by another root field. ${rule}`)
    }
    taken.add(alias)
  }
  const bare = roots.filter(({ alias }) => !alias.trim()).map(({ field }) => field.name)
  for (const { path, field, alias } of roots) {
    // The count includes the field itself, so one means that it stands alone. Of repeated bare
    // fields each gets an entry at its own path, while of repeated aliases the first goes without.
    if (alias.trim() || bare.filter((name) => name === field.name).length < 2) continue
    const message = `Field "${field.name}" appears more than once without an alias. Give each instance a distinct alias.`
    report(path, 'duplicate-alias', message)
  }
}
