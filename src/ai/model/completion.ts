import { newId } from '../../base/id'
import { isRecord, listOf, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'

/** A function that the model wants to be called, as it names it. */
export interface NativeToolCall {
  id: string
  type: 'function'
  /** `arguments` is a JSON text. */
  function: { name: string; arguments: string }
}

export type CompletionMessage =
  | { role: 'system' | 'user'; content: string }
  | { role: 'assistant'; content: string | null; tool_calls?: NativeToolCall[] }
  | { role: 'tool'; content: string; tool_call_id: string }

export interface CompletionResult {
  content: string
  /** "length" when the reply ends at the output limit. */
  finishReason: string | null
}

const largestContent = 1_000_000
const unusable = 'The provider returned no usable message.'

/** For a call that came without an id, or that nobody can pair any more. */
export const newCallId = (): string => newId('call_')

/**
 * The reply in an answer of chat completions. Calls of functions become a reply that asks for them, so that both ways
 * to call a tool read alike; `beside` is what the model has written with them.
 */
export function readCompletion(
  answer: unknown,
): CompletionResult & { toolCalls: NativeToolCall[]; beside?: string } {
  const choice = recordOf(listOf(recordOf(answer).choices)[0])
  const { message } = choice
  if (!isRecord(message)) throw new Error(unusable)
  const finishReason = typeof choice.finish_reason === 'string' ? choice.finish_reason : null

  const toolCalls = listOf(message.tool_calls).flatMap(readToolCall)
  if (toolCalls.length > 0) {
    const asked = toolCalls.map(({ function: { name, arguments: args } }) => ({
      tool: name,
      args: recordOf(tryJson(args.trim())),
    }))
    return {
      content: JSON.stringify({ message: '', cards: [], toolCalls: asked }),
      finishReason,
      toolCalls,
      beside: contentOf(message.content),
    }
  }
  const content = contentOf(message.content)
  if (content === undefined || content.length > largestContent) throw new Error(unusable)
  return { content, finishReason, toolCalls }
}

function readToolCall(call: unknown): NativeToolCall[] {
  const { id, function: called } = recordOf(call)
  const { name, arguments: args } = recordOf(called)
  if (typeof name !== 'string' || !name) return []
  return [
    {
      id: typeof id === 'string' && id ? id : newCallId(),
      type: 'function',
      function: { name, arguments: typeof args === 'string' ? args : '{}' },
    },
  ]
}

function contentOf(content: unknown): string | undefined {
  if (content === null || content === undefined) return ''
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return undefined
  return content
    .map(recordOf)
    .map(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : ''))
    .join('')
}
