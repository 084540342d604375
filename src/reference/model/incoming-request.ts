import type { OpenApiDocument } from '../../openapi/document'
import { withOperation } from '../../openapi/path-item'
import type { OperationToSample } from '../../snippets/normalize'
import type { ReferenceOperation } from './operations'

const receiver = 'https://receiver.example.com'

/**
 * What the API sends to its reader, as an operation that a program can call: so whoever builds the receiver can try it
 * before the API does. Any other operation stays where it is.
 */
export function withIncomingRequest(
  document: OpenApiDocument,
  {
    raw,
    path,
    method,
    parameters,
    isIncoming,
  }: Pick<ReferenceOperation, 'raw' | 'path' | 'method'> & Partial<ReferenceOperation>,
): OperationToSample {
  if (!isIncoming) return { document, path, method }
  // The address of a callback is told by a request.
  const address = /^[\w./-]+$/.test(path) ? `/${path.replace(/^\/+/, '')}` : '/callback'
  const operation = { ...raw, parameters, security: raw.security ?? [] }
  const paths = { [address]: withOperation(undefined, method, operation) }
  return { document: { ...document, paths }, path: address, method, serverUrl: receiver, bodySide: 'answer' }
}
