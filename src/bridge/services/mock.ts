import type { Answer } from '../answers'
import { operationsOver } from '../invoker'
import type { Line } from '../line'

export interface RunningMock {
  id: string
  url: string
  lanUrl?: string
  basePath: string
  documentName: string
  routes: { method: string; path: string; status: number }[]
  requestCount: number
}

export interface MockRequestRecord {
  timestamp: number
  method: string
  path: string
  matchedRoute?: string
  body?: unknown
}

export interface MockOptions {
  documentId?: string
  documentName?: string
  port?: number
  basePath?: string
  latencyMs?: number
  overrides?: Record<string, { status?: number; body?: string; media?: string }>
}

export interface MockRequests {
  'mock:start': (ask: { spec: unknown } & MockOptions) => Answer<{ mock: RunningMock }>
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
    start: invoker('mock:start', (spec: unknown, options?: MockOptions) => ({ spec, ...options })),
    list: invoker('mock:list'),
    stop: invoker('mock:stop', (mockId?: string) => ({ mockId })),
    requests: invoker('mock:requests', (mockId: string, options?: { limit?: number; clear?: boolean }) => ({
      mockId,
      ...options,
    })),
    onChanged: subscriber('mock:changed'),
  }
}
