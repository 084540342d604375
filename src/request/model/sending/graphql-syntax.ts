import { GraphQLError, parse } from 'graphql'

/** Where a query stops being GraphQL; undefined when it is all right. */
export function graphqlSyntaxLocation(query: unknown): { line: number; column: number } | undefined {
  const start = { line: 1, column: 1 }
  if (typeof query !== 'string' || !query.trim()) return start
  try {
    parse(query)
    return undefined
  } catch (error) {
    if (!(error instanceof GraphQLError)) throw error
    const { line, column } = error.locations?.[0] ?? start
    return { line, column }
  }
}

/** The operations in a query, of which a server runs one. None while somebody is still typing. */
export function graphqlOperations(query: string): string[] {
  try {
    return parse(query).definitions.flatMap((definition) =>
      definition.kind === 'OperationDefinition' ? (definition.name?.value ?? []) : [],
    )
  } catch {
    return []
  }
}
