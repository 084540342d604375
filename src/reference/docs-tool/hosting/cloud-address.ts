import { builtInCloud } from '../../../base/web-addresses'
import type { HostedDocumentLink } from '../../../bridge/cloud/hosted-document-link'

/** Where documentation is published, as the host says or the build; empty where no such service is set up. */
export const cloudOrigin = (): string =>
  document.querySelector<HTMLMetaElement>('meta[name="korrindal-cloud"]')?.content || builtInCloud

/** The page of a published document, for its owner. */
export const consoleAddress = ({ documentId }: HostedDocumentLink): string =>
  `${cloudOrigin()}/console/documents/${encodeURIComponent(documentId)}`

/** Where coding agents reach the document. Only who has just published it knows the token. */
export const mcpAddress = (link: HostedDocumentLink): string =>
  link.publicToken ? `${cloudOrigin()}/mcp/${encodeURIComponent(link.publicToken)}` : consoleAddress(link)
