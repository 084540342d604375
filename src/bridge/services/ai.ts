import type { Answer, Opaque, TextMap } from '../answers'
import { field, operationsOver, runsLong, same } from '../invoker'
import type { Line } from '../line'

export interface AiChatRequest {
  requestId: string
  url: string
  headers: TextMap
  body: string
  /** These stay, although they are known as secrets: the user's document says them by itself. */
  words?: string[]
  timeoutMs: number
}

/** Any HTTP status is a success: only the page knows what an answer means. */
export type AiChatAnswer =
  | { success: true; status: number; statusText: string; bodyText: string }
  | { success: false; kind: 'aborted' | 'validation' | 'network'; error: string }

/** What answers below "/api/ai". */
export type AiBackend =
  | { kind: 'none' | 'service' }
  /** The user's own model; its key never comes back. */
  | { kind: 'own'; address: string; model: string; hasKey: boolean }

export interface ModelToConnect {
  /** Under it "ai:cancel" ends the attempt. */
  requestId: string
  address: string
  model: string
  /** Absent: the stored one, as long as the address leads to the same server. */
  key?: string
}

export interface AiRequests {
  'ai-tool:invoke': (ask: { tool: string; args: Opaque }) => Answer<{ result?: unknown }>
  'ai:chat': (ask: AiChatRequest) => AiChatAnswer
  'ai:cancel': (ask: { requestId: string }) => Answer
  'ai-model:read': () => Answer<{ backend: AiBackend }>
  /** Asks the model one small question, and keeps it when it answers. */
  'ai-model:connect': (ask: ModelToConnect) => Answer<{ backend: AiBackend }>
  'ai-model:disconnect': () => Answer<{ backend: AiBackend }>
}

export function aiToolApi(line: Line) {
  const { invoker } = operationsOver<AiRequests>(line)
  return { invoke: invoker('ai-tool:invoke', (tool: string, args: Opaque) => ({ tool, args })) }
}

export function aiModelApi(line: Line) {
  const { invoker } = operationsOver<AiRequests>(line, { 'ai-model:connect': runsLong })
  return {
    read: invoker('ai-model:read'),
    connect: invoker('ai-model:connect', same<ModelToConnect>),
    disconnect: invoker('ai-model:disconnect'),
  }
}

export function aiChatApi(line: Line) {
  const { invoker } = operationsOver<AiRequests>(line, { 'ai:chat': runsLong })
  return {
    request: invoker('ai:chat', same<AiChatRequest>),
    cancel: invoker('ai:cancel', field('requestId')<string>),
  }
}
