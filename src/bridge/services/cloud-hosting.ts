import type { Answer } from '../answers'
import type { HostedDocumentLink } from '../cloud/hosted-document-link'
import { type Ask, minutes, operationsOver, same } from '../invoker'
import type { Line } from '../line'

export interface CloudHostingRequest {
  name: string
  /** Empty to unpublish. */
  text: string
  /** Of an earlier publication. */
  existing?: HostedDocumentLink
  action: 'publish' | 'unpublish'
}

export interface CloudHostingRequests {
  'cloud-hosting:start': (ask: CloudHostingRequest) => Answer<{ link?: HostedDocumentLink }>
  'cloud-hosting:cancel': () => void
}

export function cloudHostingApi(line: Line) {
  const { invoker } = operationsOver<CloudHostingRequests>(line, minutes(11))
  return {
    start: invoker('cloud-hosting:start', same<Ask<CloudHostingRequests, 'cloud-hosting:start'>>),
    cancel: invoker('cloud-hosting:cancel'),
  }
}
