import type { OpenApiDocument } from '../../openapi/document'
import type { DocumentText } from '../../openapi/reading/whole-document'
import type { Answer } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface RunningMock {
  id: string
  /** Scheme, host and port. */
  url: string
  /** The same for other machines, where they can reach it. */
  lanUrl?: string
  /** Empty, or begins with "/". */
  basePath: string
  documentId: string
  documentName: string
  routes: { method: string; path: string; status: number }[]
  requestCount: number
}

export interface MockRequestRecord {
  /** Milliseconds since the epoch. */
  timestamp: number
  method: string
  /** With its query. */
  path: string
  /** Absent when no route answered. */
  matchedRoute?: string
  /** In which ways the request is not as the document describes it. */
  problems?: string[]
  /** The values of secrets are hidden in it. */
  body?: string
}

export interface MockOptions {
  documentId?: string
  documentName?: string
  /** A free one where absent. */
  port?: number
  /** That of the document's servers where absent. */
  basePath?: string
  latencyMs?: number
  /** By operation, as "METHOD /path". */
  overrides?: Record<string, { status?: number; body?: string; media?: string }>
}

/** As text with its other files, or what that says. */
export type MockedDocument = DocumentText | OpenApiDocument

export interface MockRequests {
  'mock:start': (ask: { spec: MockedDocument } & MockOptions) => Answer<{ mock: RunningMock }>
  /** The mocks of the document answer from now on what it says here; a text that can't be read changes nothing. */
  'mock:update': (ask: { documentId: string; spec: MockedDocument }) => Answer
  'mock:list': () => Answer<{ mocks: RunningMock[] }>
  /** Without an id every mock stops. */
  'mock:stop': (ask: { mockId?: string }) => Answer
  'mock:requests': (ask: { mockId: string; limit?: number; clear?: boolean }) => Answer<{
    requests: MockRequestRecord[]
  }>
}

export interface MockEvents {
  'mock:changed': undefined
}

export function mockApi(line: Line) {
  const { invoker, subscriber } = operationsOver<MockRequests, MockEvents>(line)
  return {
    start: invoker('mock:start', (spec: MockedDocument, options?: MockOptions) => ({ spec, ...options })),
    update: invoker('mock:update', (documentId: string, spec: MockedDocument) => ({ documentId, spec })),
    list: invoker('mock:list'),
    stop: invoker('mock:stop', (mockId?: string) => ({ mockId })),
    requests: invoker('mock:requests', (mockId: string, options?: { limit?: number; clear?: boolean }) => ({
      mockId,
      ...options,
    })),
    onChanged: subscriber('mock:changed'),
  }
}
