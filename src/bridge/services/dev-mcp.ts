import type { Answer, Opaque } from '../answers'
import { type Ask, operationsOver, same } from '../invoker'
import type { Line } from '../line'

export interface DevMcpTarget {
  id: string
  label: string
  path: string
  scope: string
  configured: boolean
}

export interface DevMcpStatus {
  running: boolean
  port?: number
  url?: string
  endpoint?: string
  specPath?: string
  token?: string
}

export interface DevMcpRequests {
  'devmcp:targets': (ask: { specPath: string }) => Answer<{ targets: DevMcpTarget[] }>
  'devmcp:set': (ask: Opaque) => Answer
  'devmcp:remove': (ask: { target: string; specPath: string }) => Answer
  'devmcp:snippets': (ask: Opaque) => Answer<{ snippets: unknown }>
  'devmcp:check': (ask: { specPath: string; baseUrl?: string }) => Answer<{
    toolCount?: number
    toolDetails?: unknown[]
    tools?: string[]
  }>
  'devmcp:http-start': (ask: {
    specPath: string
    baseUrl?: string
    port?: number
    mockPort?: number
  }) => Answer<{ status: DevMcpStatus }>
  'devmcp:http-stop': () => Answer<{ status: DevMcpStatus }>
  'devmcp:http-status': () => Answer<{ status: DevMcpStatus }>
}

export function devmcpApi(line: Line) {
  const { invoker } = operationsOver<DevMcpRequests>(line)
  return {
    targets: invoker('devmcp:targets', same<{ specPath: string }>),
    set: invoker('devmcp:set', same<Opaque>),
    remove: invoker('devmcp:remove', same<{ target: string; specPath: string }>),
    snippets: invoker('devmcp:snippets', same<Opaque>),
    check: invoker('devmcp:check', same<{ specPath: string; baseUrl?: string }>),
    httpStart: invoker('devmcp:http-start', same<Ask<DevMcpRequests, 'devmcp:http-start'>>),
    httpStop: invoker('devmcp:http-stop'),
    httpStatus: invoker('devmcp:http-status'),
  }
}
