import { errorText } from '../../base/error-text'
import type { OpenApiDocument } from '../../openapi/document'
import { generateClientCode } from '../../snippets/client-code'
import { a2aOperationToHttp } from './a2a-operation'
import { withIncomingRequest } from './incoming-request'
import type { ReferenceOperation } from './operations'
import { protocolSettings } from './viewer-protocol'

/** The call of an agent that speaks gRPC, for which there is no program. Undefined for any other operation. */
export function grpcAgentCall({ raw }: ReferenceOperation, serverUrl: string): string | undefined {
  const { binding, endpoint, method, example } = protocolSettings(raw, 'a2a')
  if (binding !== 'GRPC') return undefined
  const call = {
    endpoint: endpoint || serverUrl,
    service: 'a2a.v1.A2AService',
    method: method || 'SendMessage',
    request: example ?? {},
  }
  return JSON.stringify(call, null, 2)
}

interface ProgramTarget {
  language: string
  client: string
  /** Which of several ways to sign in it shows. */
  signIn?: number
}

/** A program that calls the operation. Fails where none can be written. */
export function operationProgram(
  document: OpenApiDocument,
  operation: Pick<ReferenceOperation, 'raw' | 'path' | 'method'> & Partial<ReferenceOperation>,
  serverUrl: string | undefined,
  { language, client, signIn }: ProgramTarget,
): string {
  const { document: callable, ...place } = operation.isIncoming
    ? withIncomingRequest(document, operation)
    : a2aOperationToHttp(document, operation, serverUrl)
  return generateClientCode(callable, { ...place, signIn }, language, client)
}

/** The same, or else why none can be written. */
export function requestProgram(
  document: OpenApiDocument,
  operation: ReferenceOperation,
  serverUrl: string,
  target: ProgramTarget,
): { code: string } | { problem: string } {
  try {
    return { code: operationProgram(document, operation, serverUrl || undefined, target) }
  } catch (error) {
    return { problem: errorText(error) }
  }
}
