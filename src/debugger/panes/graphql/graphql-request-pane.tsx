/*
 * Draws the request half of a GraphQL session: the common editors, with the query builder as their
 * protocol panel. The builder is looked up by the session's store, so what was ticked outlasts
 * this component. Discovery in that same store says whether there is a schema and whether one is
 * being loaded.
 */
import { GraphqlQueryBuilder } from '../../../request/graphql/graphql-query-builder'
import { DiscoveryProblem } from '../../discovery-panel/discovery-problem'
import { SessionRequest } from '../../request-pane/session-request'
import type { DebugSession } from '../../session/debug-session'
import { useDebugSessionStore } from '../../session/debug-session-store'
import { queryBuilderOf } from './session-query-builder'

export const GraphqlRequestPane = ({ session }: { session: DebugSession }) => (
  <SessionRequest session={session} protocolPanel={<QueryPanel session={session} />} />
)

function QueryPanel({ session: { store, discover } }: { session: DebugSession }) {
  // Only null counts as having no schema, so this also holds while a known one is being refreshed.
  const hasSchema = useDebugSessionStore(store, ({ discovery }) => discovery !== null)
  const isLoading = useDebugSessionStore(store, ({ discoveryLoading }) => discoveryLoading)
  return (
    <>
      <DiscoveryProblem store={store} />
      <GraphqlQueryBuilder
        builder={queryBuilderOf(store)}
        hasSchema={hasSchema}
        loading={isLoading}
        onRefreshSchema={() => discover()}
      />
    </>
  )
}
