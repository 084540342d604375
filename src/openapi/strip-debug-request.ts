import type { Operation } from './document'

/** The operation without what the debugger keeps in it: a shallow copy. */
export function stripDebugRequest(operation: Operation): Operation {
  const { 'x-korrindal-request': _request, externalUrl: _url, ...rest } = operation
  return rest
}
