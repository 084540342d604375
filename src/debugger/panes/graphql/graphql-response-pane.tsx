/*
 * Shows the outcome of a GraphQL run from the session's store.
 */
import { RunResponse } from '../../response/run-response'
import type { DebugSession } from '../../session/debug-session'

export const GraphqlResponsePane = ({ session }: { session: DebugSession }) => (
  <RunResponse store={session.store} protocol="GraphQL" />
)
