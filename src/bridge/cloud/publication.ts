import type { HostedDocumentLink } from './hosted-document-link'

/** Where the page shows documentation that a coding agent has had opened, and nothing else of the application. */
export const documentationPath = '/documentation'

/** How far such documentation is published. The page tells its host, as JSON. */
export interface Publication {
  /** "local": only this machine knows it. "authorizing": Cloud asks its user. */
  status: 'local' | 'authorizing' | 'published' | 'failed'
  /** To share, once it is published. */
  link?: string
  error?: string
}

/** What the page tells: `hosted` where Cloud has answered, null once nothing is published any more. */
export interface ToldPublication extends Publication {
  hosted?: HostedDocumentLink | null
}
