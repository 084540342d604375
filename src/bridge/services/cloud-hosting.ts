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

/** What the user decides about in Cloud's window, by the id of the document. */
export interface OpenHosting extends Pick<CloudHostingRequest, 'action' | 'name'> {
  documentId: string
}

export interface CloudHostingRequests {
  /** A document that Cloud is asked about already is not handed over again: then the answer is that of the first time. */
  'cloud-hosting:start': (
    ask: CloudHostingRequest & { documentId: string },
  ) => Answer<{ link?: HostedDocumentLink }>
  /** Counts only until Cloud has the document. */
  'cloud-hosting:cancel': (ask: { documentId: string }) => void
  /** What a page before this one has begun: its answers are still to be heard, with `join`. */
  'cloud-hosting:list-open': () => OpenHosting[]
  'cloud-hosting:join': (ask: { documentId: string }) => Answer<{ link?: HostedDocumentLink }>
}

/** People leave a window open over lunch, and decide then. */
const patience = minutes(24 * 60)

export function cloudHostingApi(line: Line) {
  const { invoker } = operationsOver<CloudHostingRequests>(line, patience)
  const ofDocument = (documentId: string) => ({ documentId })
  return {
    start: invoker(
      'cloud-hosting:start',
      (documentId: string, request: WithLongText<CloudHostingRequest, 'text'>) =>
        asPayload<CloudHostingRequest & { documentId: string }, 'text'>({ ...request, documentId }),
    ),
    cancel: invoker('cloud-hosting:cancel', ofDocument),
    listOpen: invoker('cloud-hosting:list-open'),
    join: invoker('cloud-hosting:join', ofDocument),
  }
}
