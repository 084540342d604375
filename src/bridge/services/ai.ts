import type { Answer, Opaque, TextMap } from '../answers'
import { field, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface AiChatRequest {
  requestId: string
  url: string
  headers: TextMap
  body: string
  timeoutMs: number
}

/** Any HTTP status is a success: only the page knows what an answer means. */
export type AiChatAnswer =
  | { success: true; status: number; statusText: string; bodyText: string }
  | { success: false; kind: 'aborted' | 'validation' | 'network'; error: string }

export interface AiRequests {
  'ai-tool:invoke': (ask: { tool: string; args: Opaque }) => Answer<{ result?: unknown }>
  'ai:chat': (ask: AiChatRequest) => AiChatAnswer
  'ai:cancel': (ask: { requestId: string }) => Answer
}

export function aiToolApi(line: Line) {
  const { invoker } = operationsOver<AiRequests>(line)
  return { invoke: invoker('ai-tool:invoke', (tool: string, args: Opaque) => ({ tool, args })) }
}

export function aiChatApi(line: Line) {
  const { invoker } = operationsOver<AiRequests>(line, { 'ai:chat': runsLong })
  return {
    request: invoker('ai:chat', same<AiChatRequest>),
    cancel: invoker('ai:cancel', field('requestId')<string>),
  }
}
