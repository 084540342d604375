/*
 * Splits an edited operation into the operation itself, the request fields that it carries under
 * the debugger's key, and the messages of a websocket or grpc configuration.
 */
import { isRecord } from '../../base/record'
import type { Operation } from '../../openapi/document'
import type { MessageGroup } from './message-group'
import { debugRequestKey, type SavedDebugRequest } from './saved-debug-request'
import type { ScratchRequest } from './scratch-request'

/**
 * Only these names are taken over from what is carried. The type check refuses a name that a saved
 * request lacks, but does not notice one missing from this list.
 */
const fields = [
  'serverOverrideId',
  'url',
  'method',
  'body',
  'bodyType',
  'otherBodies',
  'bodyFiles',
  'headers',
  'values',
  'scripts',
  'parameters',
  'settings',
] as const satisfies (keyof SavedDebugRequest)[]

/** Takes an operation that the debugger edited apart again, to update the quick request that it came from. */
export function operationToRequest(
  { protocol }: Pick<ScratchRequest, 'protocol'>,
  edited: Operation,
): { operation: Operation; request: Partial<SavedDebugRequest>; messages?: MessageGroup[] } {
  const { [debugRequestKey]: carried, ...operation } = edited
  const saved = isRecord(carried) ? carried : {}
  // Null passes, so a serverOverrideId of null still reaches the update.
  const present = fields.filter((field) => saved[field] !== undefined)
  const config = protocol === 'websocket' || protocol === 'grpc' ? operation[`x-${protocol}`] : undefined
  return {
    operation,
    request: Object.fromEntries(present.map((field) => [field, saved[field]])),
    ...(isRecord(config) && Array.isArray(config.messages) && { messages: config.messages }),
  }
}
