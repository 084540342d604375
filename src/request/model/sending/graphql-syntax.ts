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
