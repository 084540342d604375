/*
 * Answers jobs about GraphQL operations and keeps the last introspection it was sent, so that
 * later jobs for the same schema need only its id.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { answerJobs } from '../../platform/timed-worker'
import {
  type GraphqlOperationSchemas,
  graphqlOperationSchemas,
} from '../model/schemas/graphql-operation-schemas'
import type { GraphqlSchemaJob } from './use-graphql-schemas'

let known: { schemaId: number; introspection: JsonObject } | undefined

answerJobs(({ schemaId, introspection, query, operationName }: GraphqlSchemaJob) => {
  if (introspection) known = { schemaId, introspection: parsed(introspection) }
  // Null makes the asker repeat the job with the introspection text, for instance when schema 2 is
  // asked for while 1 is kept.
  if (known?.schemaId !== schemaId) return null
  return graphqlOperationSchemas(known.introspection, query, operationName) satisfies GraphqlOperationSchemas
})

function parsed(text: string): JsonObject {
  const value: unknown = JSON.parse(text)
  return isRecord(value) ? value : {}
}
