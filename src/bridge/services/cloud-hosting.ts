import type { Answer } from '../answers'
import type { HostedDocumentLink } from '../cloud/hosted-document-link'
import { minutes, operationsOver } from '../invoker'
import type { Line } from '../line'
import { asPayload, type WithLongText } from '../long-text'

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
    start: invoker('cloud-hosting:start', (request: WithLongText<CloudHostingRequest, 'text'>) =>
      asPayload(request),
    ),
    cancel: invoker('cloud-hosting:cancel'),
  }
}
