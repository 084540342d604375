import { createQueryBuilder, type QueryBuilder } from '../../../request/graphql/query-builder'
import { readGraphqlBody, writeGraphqlBody } from '../../../request/model/graphql/graphql-body'
import type { DebugSessionStore } from '../../session/debug-session-store'

const builders = new WeakMap<DebugSessionStore, QueryBuilder>()

/** What was ticked for an open request. It stays while the request is open, whichever view is in front. */
export function queryBuilderOf(store: DebugSessionStore): QueryBuilder {
  const known = builders.get(store)
  if (known) return known
  let written = store.getState().body
  let { operationName } = readGraphqlBody(written)
  const builder = createQueryBuilder(readGraphqlBody(written), (edited) => {
    // One of several queries in the text is the one to run; a text without it has none to choose.
    const isThere = operationName !== undefined && edited.query.includes(operationName)
    written = writeGraphqlBody({ ...edited, ...(isThere && { operationName }) })
    store.setState({ body: written })
  })
  builder.takeSchema(store.getState().discovery?.introspection?.raw)
  store.subscribe(({ body, discovery }, before) => {
    if (body !== written) {
      written = body
      const read = readGraphqlBody(body)
      operationName = read.operationName
      builder.follow(read)
    }
    // No schema for a while is no other schema: the address may be on its way back.
    if (discovery !== before.discovery) builder.takeSchema(discovery?.introspection?.raw)
  })
  builders.set(store, builder)
  return builder
}
