import { isRecord } from '../../base/record'

/** Where a published document stands in Cloud. */
export interface HostedDocumentLink {
  documentId: string
  organizationId: string
  /** Whether Cloud offers the document to coding agents. */
  mcpEnabled: boolean
  /** Opens the document to whoever has it: kept in memory only. */
  publicToken?: string
}

const isName = (value: unknown): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= 512

/** A link from outside, or nothing where it is none. */
export function parseHostedDocumentLink(value: unknown): HostedDocumentLink | undefined {
  if (!isRecord(value)) return undefined
  const { documentId, organizationId, mcpEnabled, publicToken } = value
  if (!isName(documentId) || !isName(organizationId) || typeof mcpEnabled !== 'boolean') return undefined
  if (publicToken === undefined) return { documentId, organizationId, mcpEnabled }
  const isToken = typeof publicToken === 'string' && publicToken !== '' && publicToken.length <= 4096
  return isToken ? { documentId, organizationId, mcpEnabled, publicToken } : undefined
}
