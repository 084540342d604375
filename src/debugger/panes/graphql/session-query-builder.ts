import { createQueryBuilder, type QueryBuilder } from '../../../request/graphql/query-builder'
import { readGraphqlBody, writeGraphqlBody } from '../../../request/model/graphql/graphql-body'
import type { DebugSessionStore } from '../../session/debug-session-store'

const builders = new WeakMap<DebugSessionStore, QueryBuilder>()

/** What was ticked for an open request. It stays while the request is open, whichever view is in front. */
export function queryBuilderOf(store: DebugSessionStore): QueryBuilder {
  const known = builders.get(store)
  if (known) return known
  let written = store.getState().body
  const builder = createQueryBuilder(readGraphqlBody(written), (edited) => {
    written = writeGraphqlBody(edited)
    store.setState({ body: written })
  })
  builder.takeSchema(store.getState().discovery?.introspection?.raw)
  store.subscribe(({ body, discovery }, before) => {
    if (body !== written) {
      written = body
      builder.follow(readGraphqlBody(body))
    }
    // No schema for a while is no other schema: the address may be on its way back.
    if (discovery !== before.discovery) builder.takeSchema(discovery?.introspection?.raw)
  })
  builders.set(store, builder)
  return builder
}
