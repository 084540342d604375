/*
 * Pairs the gRPC request pane with the stream pane for its answers. Unary calls go through the
 * same pair, since the view does not look at the call kind.
 */
import { RequestResponse } from '../../../request/request-response'
import type { DebugSession } from '../../session/debug-session'
import { StreamResponsePane } from '../stream-response-pane'
import { GrpcRequestPane } from './grpc-request-pane'

export const GrpcOperationView = ({ session }: { session: DebugSession }) => (
  <RequestResponse
    request={<GrpcRequestPane session={session} />}
    response={<StreamResponsePane session={session} protocol="gRPC" requestType="grpc" />}
  />
)
