import { isRecord } from '../../../base/record'

/** A type as a field or an argument names it, lists and "!" around it. */
export interface TypeRef {
  kind: string
  name?: string | null
  ofType?: TypeRef | null
}

export interface InputValue {
  name: string
  description?: string | null
  type: TypeRef
  /** As GraphQL writes it. */
  defaultValue?: string | null
}

export interface GraphqlField {
  name: string
  description?: string | null
  args?: InputValue[] | null
  type: TypeRef
  isDeprecated?: boolean
  deprecationReason?: string | null
}

export interface GraphqlType {
  kind: string
  name: string
  description?: string | null
  fields?: GraphqlField[] | null
  possibleTypes?: TypeRef[] | null
  inputFields?: InputValue[] | null
  enumValues?: { name: string }[] | null
}

/** The schema of a GraphQL server, to look things up in. */
export interface GraphqlSchemaIndex {
  types: ReadonlyMap<string, GraphqlType>
  queryTypeName: string
  mutationTypeName: string | null
}

export type OperationKind = 'query' | 'mutation'

/** Reads the `__schema` object of an introspection, or an answer that holds it. */
export function indexIntrospection(payload: unknown): GraphqlSchemaIndex {
  const answer = isRecord(payload) ? payload : {}
  const holder = isRecord(answer.data) && isRecord(answer.data.__schema) ? answer.data : answer
  const schema = isRecord(holder.__schema) ? holder.__schema : answer
  const listed: unknown[] = Array.isArray(schema.types) ? schema.types : []
  const named = listed.filter((type) => isRecord(type) && typeof type.name === 'string') as GraphqlType[]
  const types = new Map(named.map((type) => [type.name, type]))
  return {
    types,
    queryTypeName: nameOf(schema.queryType) ?? 'Query',
    mutationTypeName: nameOf(schema.mutationType),
  }
}

const nameOf = (type: unknown): string | null =>
  isRecord(type) && typeof type.name === 'string' ? type.name : null

export const rootTypeOf = (schema: GraphqlSchemaIndex, operation: OperationKind): GraphqlType | undefined =>
  schema.types.get((operation === 'query' ? schema.queryTypeName : schema.mutationTypeName) ?? '')

export const possibleTypesOf = (schema: GraphqlSchemaIndex, type: GraphqlType): GraphqlType[] =>
  (type.possibleTypes ?? []).flatMap((each) => schema.types.get(namedTypeOf(each) ?? '') ?? [])

/** What a type is called beneath all lists and "!". */
export function namedTypeOf(type: TypeRef | null | undefined): string | null {
  let named = type
  while (named && !named.name) named = named.ofType
  return named?.name ?? null
}

export const isRequiredType = ({ kind }: TypeRef): boolean => kind === 'NON_NULL'

/** Whether a value must be given: a default takes its place. */
export const isRequiredInput = ({ type, defaultValue }: Pick<InputValue, 'type' | 'defaultValue'>): boolean =>
  isRequiredType(type) && (defaultValue ?? null) === null

const unwrapRequired = (type: TypeRef): TypeRef => (isRequiredType(type) && type.ofType) || type

/** The type of the items; undefined when it is no list. */
export function listItemType(type: TypeRef): TypeRef | undefined {
  const { kind, ofType } = unwrapRequired(type)
  return kind === 'LIST' ? (ofType ?? undefined) : undefined
}

/** As GraphQL writes it: "[Int!]!". */
export function typeLabel(type: TypeRef | null | undefined): string {
  if (type?.kind === 'NON_NULL') return `${typeLabel(type.ofType)}!`
  if (type?.kind === 'LIST') return `[${typeLabel(type.ofType)}]`
  return type?.name ?? 'Unknown'
}

export const isAbstract = ({ kind }: GraphqlType): boolean => kind === 'INTERFACE' || kind === 'UNION'

/** Its fields must be chosen. */
export const isComposite = (type: GraphqlType | undefined): boolean =>
  type !== undefined && (type.kind === 'OBJECT' || isAbstract(type))
