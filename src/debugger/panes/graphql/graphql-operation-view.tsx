/*
 * Pairs the GraphQL request pane with the view of its run. Both work on one session's store, so
 * neither needs a callback to the other.
 */
import { RequestResponse } from '../../../request/request-response'
import { RunResponse } from '../../response/run-response'
import type { DebugSession } from '../../session/debug-session'
import { GraphqlRequestPane } from './graphql-request-pane'

export const GraphqlOperationView = ({ session }: { session: DebugSession }) => (
  <RequestResponse
    request={<GraphqlRequestPane session={session} />}
    response={<RunResponse store={session.store} protocol="GraphQL" />}
  />
)
