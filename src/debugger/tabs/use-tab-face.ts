/*
 * Works out the label, description, method and protocol that a tab shows. A quick request that is
 * found decides all four; otherwise they come from the tab's node and the operation that the
 * active document has for it.
 */
import { useActiveSpec } from '../../documents/active-document/active-spec'
import type { Protocol } from '../../openapi/operation-protocol'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { operationOf, protocolOf } from '../explorer/explorer-tree'
import type { WorkspaceTab } from './open-tabs'

export interface TabFace {
  label: string
  description: string
  method: string
  protocol: Protocol
}

/**
 * Blank text counts as missing, so that `??` moves on to the next candidate.
 */
const said = (text: unknown) => (typeof text === 'string' && text.trim()) || undefined

/** How a tab presents itself, as the document and the quick request stand now. */
export function useTabFace({ node, scratchId = '' }: WorkspaceTab): TabFace {
  const document = useActiveSpec((state) => state.whole)
  const scratch = useScratchRequestStore((state) => findScratchRequest(state, scratchId))
  if (scratch) {
    const { title, protocol, request } = scratch
    return { label: title, description: title, method: request.method, protocol }
  }
  const { method = '', path = '' } = node?.metadata ?? {}
  // The node's own summary steps in only where the operation has none or is not found.
  const { summary = node?.metadata?.summary, operationId } =
    (node && document && operationOf(document, node)) ?? {}
  // With a summary of two spaces and the operationId `listPets`, the label is `listPets`; without
  // either it is the path.
  return {
    label: said(summary) ?? said(operationId) ?? path,
    description: `${method.toUpperCase()} ${path}`,
    method,
    protocol: node ? protocolOf(document, node) : 'http',
  }
}
