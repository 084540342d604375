import type { CloudHostingRequest } from '../services/cloud-hosting'
import type { HostedDocumentLink } from './hosted-document-link'

// What the host and its page in the system's browser say to each other, as JSON.

export interface OpenerTask {
  cloudOrigin: string
  request: CloudHostingRequest
}

/** Said after the task. It counts only until Cloud has the document. */
export interface OpenerCancel {
  canceled: string
}

export type OpenerAnswer = { link: HostedDocumentLink } | { error: string }
