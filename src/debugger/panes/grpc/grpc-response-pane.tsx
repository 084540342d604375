/*
 * Shows a gRPC session in the shared stream response view, with protocol label and request type
 * fixed.
 */
import type { DebugSession } from '../../session/debug-session'
import { StreamResponsePane } from '../stream-response-pane'

export const GrpcResponsePane = ({ session }: { session: DebugSession }) => (
  <StreamResponsePane session={session} protocol="gRPC" requestType="grpc" />
)
