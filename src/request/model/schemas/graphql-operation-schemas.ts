/*
 * Turns a GraphQL query and the server's introspection into JSON Schemas for its variables and its
 * answer, along with the messages of validation. The introspection is built into a schema once and
 * kept; the query is parsed and one operation picked from it. Variable types are then written out
 * by `input` and `notNull`, and the selected fields by `output` and `select`. Both sides draw on
 * one shared allowance of parts, variables first, and whatever exceeds it is left open instead of
 * refused.
 */
import {
  buildClientSchema,
  type FragmentDefinitionNode,
  type GraphQLInputType,
  type GraphQLOutputType,
  type GraphQLSchema,
  getNamedType,
  getOperationAST,
  type IntrospectionQuery,
  isEnumType,
  isInputObjectType,
  isInterfaceType,
  isListType,
  isNonNullType,
  isObjectType,
  Kind,
  parse,
  type SelectionSetNode,
  typeFromAST,
  validate,
} from 'graphql'
import { errorText } from '../../../base/error-text'
import { isRecord, type JsonObject } from '../../../base/record'
import type { Schema } from '../../../openapi/document'

/**
 * Schemas and errors can come together, as a query that parses may still fail validation. When
 * parsing or building the schema throws, there are errors only; when no operation can be picked,
 * nothing is set.
 */
export interface GraphqlOperationSchemas {
  variables?: Schema
  response?: Schema
  /** What is wrong with the query. */
  errors?: string[]
}

/** Filters of filters, and fragments in fragments, grow beyond all measure when written out. */
const mostParts = 20_000
/**
 * Wrappers count as levels too: a field of type `[Pet!]` puts `Pet` three levels below its holder,
 * one each for the field, the list and the non-null mark.
 */
const deepest = 16

/**
 * Kept by the identity of the introspection object, so a change made inside that object goes
 * unnoticed; a new object is needed.
 */
const built = new WeakMap<object, GraphQLSchema>()

/**
 * Takes an introspection as a whole answer with `data`, as an object with `__schema`, or as the
 * bare content of `__schema`. A failed build is not kept and throws again at the next call.
 */
function schemaOf(introspection: JsonObject): GraphQLSchema {
  const data = isRecord(introspection.data) ? introspection.data : introspection
  const known = built.get(introspection)
  if (known) return known
  const raw = isRecord(data.__schema) ? data.__schema : data
  const schema = buildClientSchema({ __schema: { directives: [], ...raw } } as unknown as IntrospectionQuery)
  built.set(introspection, schema)
  return schema
}

/**
 * An `ID` may be sent as a number as well. Scalars that are not listed here, such as a server's
 * own, become an empty schema that allows any value.
 */
const scalars: Record<string, JsonObject> = {
  Int: { type: 'integer', minimum: -2_147_483_648, maximum: 2_147_483_647 },
  Float: { type: 'number' },
  Boolean: { type: 'boolean' },
  ID: { type: ['string', 'integer'] },
  String: { type: 'string' },
}

/** The JSON Schemas of the variables and the answer of a query. */
export function graphqlOperationSchemas(
  introspection: unknown,
  query: string,
  operationName?: string,
): GraphqlOperationSchemas {
  if (!isRecord(introspection)) return { errors: [] }
  try {
    const schema = schemaOf(introspection)
    const document = parse(query)
    const operation = getOperationAST(document, operationName)
    if (!operation) return {}
    // Counted down by `notNull`, `output` and `select` alike. Once it is spent, types become `{}`,
    // so the check grows laxer but does not refuse valid values for that reason.
    let left = mostParts

    // GraphQL types admit null unless marked otherwise, the reverse of JSON Schema, so null is
    // added wherever the mark is absent.
    function input(type: GraphQLInputType, path: readonly unknown[] = []): JsonObject {
      if (isNonNullType(type)) return notNull(type.ofType, path)
      return { anyOf: [notNull(type, path), { type: 'null' }] }
    }
    function notNull(type: GraphQLInputType, path: readonly unknown[]): JsonObject {
      if (--left < 0) return {}
      if (isListType(type)) return { type: 'array', items: input(type.ofType, path) }
      if (isEnumType(type)) return { enum: type.getValues().map(({ name }) => name) }
      if (!isInputObjectType(type)) return scalars[getNamedType(type).name] ?? {}
      // `path` holds the input types around this one. With `input Filter { and: Filter }`, the
      // inner `Filter` becomes `{}` and is not checked further; without this the circle would run
      // until the allowance is spent.
      if (path.includes(type)) return {}
      const fields = Object.values(type.getFields())
      return {
        type: 'object',
        properties: Object.fromEntries(
          fields.map((field) => [field.name, input(field.type, [...path, type])]),
        ),
        required: fields
          .filter((field) => isNonNullType(field.type) && field.defaultValue === undefined)
          .map(({ name }) => name),
        additionalProperties: false,
      }
    }

    const fragments = new Map(
      document.definitions
        .filter((each): each is FragmentDefinitionNode => each.kind === Kind.FRAGMENT_DEFINITION)
        .map((each) => [each.name.value, each]),
    )
    function output(
      type: GraphQLOutputType,
      selection: SelectionSetNode | undefined,
      depth: number,
    ): JsonObject {
      if (--left < 0 || depth > deepest) return {}
      // The mark is dropped here, so `ID!` is written like `ID`, with null allowed.
      if (isNonNullType(type)) return output(type.ofType, selection, depth + 1)
      if (isListType(type))
        return { type: ['array', 'null'], items: output(type.ofType, selection, depth + 1) }
      if (isEnumType(type)) return { enum: [...type.getValues().map(({ name }) => name), null] }
      // Unions end here along with scalars; having no entry in `scalars`, they allow anything.
      if (!isObjectType(type) && !isInterfaceType(type)) {
        return { anyOf: [scalars[getNamedType(type).name] ?? {}, { type: 'null' }] }
      }
      const properties: JsonObject = {}
      // Adds to the `properties` of the enclosing `output` call, so fields from fragments land
      // beside those selected directly. `open` names the fragments around the current one.
      function select(set: SelectionSetNode | undefined, holder: GraphQLOutputType, open: readonly string[]) {
        const fields = isObjectType(holder) || isInterfaceType(holder) ? holder.getFields() : {}
        for (const node of set?.selections ?? []) {
          if (--left < 0) return
          if (node.kind === Kind.FIELD) {
            // The answer uses the alias: `number: id` is found under "number", with the type of
            // `id`.
            const key = (node.alias ?? node.name).value
            const field = fields[node.name.value]
            // `__typename` is not among the fields of a type, so it is handled by name. Other
            // unknown fields are skipped here and left for `validate` to report.
            if (node.name.value === '__typename') properties[key] = { type: 'string' }
            else if (field) properties[key] = output(field.type, node.selectionSet, depth + 1)
          } else if (node.kind === Kind.INLINE_FRAGMENT) {
            const narrowed = node.typeCondition && schema.getType(node.typeCondition.name.value)
            select(node.selectionSet, (narrowed as GraphQLOutputType) ?? holder, open)
          } else {
            const fragment = fragments.get(node.name.value)
            // Only a fragment within itself is skipped; one spread twice side by side is written
            // both times.
            if (!fragment || open.includes(node.name.value)) continue
            const narrowed = schema.getType(fragment.typeCondition.name.value)
            select(fragment.selectionSet, (narrowed as GraphQLOutputType) ?? holder, [
              ...open,
              node.name.value,
            ])
          }
        }
      }
      select(selection, type, [])
      return { type: ['object', 'null'], properties }
    }

    const variables = (operation.variableDefinitions ?? []).flatMap((definition) => {
      const type = typeFromAST(schema, definition.type as never) as GraphQLInputType | undefined
      return type
        ? [{ name: definition.variable.name.value, type, isOptional: Boolean(definition.defaultValue) }]
        : []
    })
    const root = schema.getRootType(operation.operation)
    return {
      variables: {
        type: 'object',
        properties: Object.fromEntries(variables.map(({ name, type }) => [name, input(type)])),
        required: variables
          .filter(({ type, isOptional }) => isNonNullType(type) && !isOptional)
          .map(({ name }) => name),
        additionalProperties: false,
      },
      response: root
        ? {
            type: 'object',
            properties: {
              data: output(root, operation.selectionSet, 0),
              errors: { type: 'array', items: { type: 'object' } },
            },
          }
        : undefined,
      errors: validate(schema, document).map(({ message }) => message),
    }
  } catch (error) {
    // The parser throws on blank text too, but a query not yet written is no error to show.
    return { errors: query.trim() ? [errorText(error)] : [] }
  }
}
