import { useEffect, useState } from 'react'
import { timedWorker } from '../../platform/timed-worker'
import { readGraphqlBody } from '../model/graphql/graphql-body'
import type { DebugSchemaSource } from '../model/schemas/debug-schemas'
import type { GraphqlOperationSchemas } from '../model/schemas/graphql-operation-schemas'

export interface GraphqlSchemaJob {
  schemaId: number
  /** As text: only when the worker doesn't know the schema yet. */
  introspection?: string
  query: string
  operationName?: string
}

const run = timedWorker<GraphqlSchemaJob, GraphqlOperationSchemas | null>(
  () =>
    new Worker(new URL('./graphql-schemas.worker.ts', import.meta.url), {
      type: 'module',
      name: 'graphql-schemas',
    }),
  10_000,
)

const ids = new WeakMap<object, number>()
let lastId = 0

function idOf(introspection: object): number {
  const id = ids.get(introspection) ?? ++lastId
  ids.set(introspection, id)
  return id
}

/** What the server's schema says about a GraphQL query. A large one takes its time to build, so a worker does it. */
export function useGraphqlSchemas({
  protocol,
  body,
  discovery,
}: DebugSchemaSource): GraphqlOperationSchemas | undefined {
  const introspection = protocol === 'graphql' ? discovery?.introspection?.raw : undefined
  const [schemas, setSchemas] = useState<GraphqlOperationSchemas>()
  useEffect(() => {
    if (!introspection) return
    const wanted = new AbortController()
    const { signal } = wanted
    const { query, operationName } = readGraphqlBody(body)
    const job = { schemaId: idOf(introspection), query, operationName }
    async function ask() {
      const answer =
        (await run(job, signal)) ??
        (await run(() => ({ ...job, introspection: JSON.stringify(introspection) }), signal))
      if (!signal.aborted) setSchemas(answer ?? undefined)
    }
    // Without an answer the editors do without schemas.
    ask().catch(() => !signal.aborted && setSchemas(undefined))
    return () => wanted.abort()
  }, [introspection, body])
  return introspection && schemas
}
