import type { AiChatClient, CompletionOptions } from '../../ai/model/chat-client'
import { type CompletionMessage, type NativeToolCall, newCallId } from '../../ai/model/completion'
import { NativeToolsUnsupportedError } from '../../ai/model/service-failure'
import { nativeToolsUnsupported } from '../../ai/model-limits'
import { isRecord } from '../../base/record'
import type { ResponseEnvelope } from '../../chat/model/reply/response-envelope'
import type { ToolCall } from '../../chat/model/reply/tool-call'
import { resultText } from '../tools/long-results'
import { hostToolsPreamble, type OfferedTools } from './host-tools-preamble'

export type ToolCallOutcome = { ok: true; output: unknown } | { ok: false; error?: string }

/** What a turn needs of the tools that the model may call. */
export interface TurnTools {
  /**
   * @param before what was said last: "and back again" means the tool that was used there
   * @param most of those that only some questions need
   */
  offer(question: string, before: string, most: number): OfferedTools
  maxRounds?: number
  execute(call: ToolCall): Promise<ToolCallOutcome>
}

export interface ToolLoop {
  harness: TurnTools
  offered: OfferedTools
  baseMessages: readonly CompletionMessage[]
  parse: (reply: string) => ResponseEnvelope
  repairInstruction: string
  signal: AbortSignal
}

type Result = { call: ToolCall; isRepeated?: true } & ToolCallOutcome

const patienceMs = 90_000
/** Otherwise a model that still wants to look something up would end without an answer. */
const noMoreCalls =
  'No more tools can be called in this turn. Give your final response now, from what you know.'
const repeated = 'This exact call was already made; reuse its result or finish instead of repeating it.'

/**
 * Asks the model, runs the tools that it wants and shows it their results, until it answers without a wish or has had
 * its rounds. A provider that refuses function tools is asked again in words.
 */
export async function runToolLoop(client: AiChatClient, loop: ToolLoop): Promise<ResponseEnvelope> {
  const { baseURL, model, advancedCapabilities } = client.config
  const provider = `${baseURL}|${model}`
  const isNative =
    advancedCapabilities !== false &&
    loop.offered.functions.length > 0 &&
    !nativeToolsUnsupported.has(provider)
  let hasRunTools = false
  const run = (native: boolean) => runRounds(client, loop, native, () => (hasRunTools = true))
  try {
    return await run(isNative)
  } catch (error) {
    const isRefusal = isNative && error instanceof NativeToolsUnsupportedError
    if (!isRefusal || hasRunTools || loop.signal.aborted) throw error
    nativeToolsUnsupported.add(provider)
    return run(false)
  }
}

async function runRounds(
  client: AiChatClient,
  { harness, offered, baseMessages, parse, repairInstruction, signal }: ToolLoop,
  isNative: boolean,
  onExecute: () => void,
): Promise<ResponseEnvelope> {
  const meta: NonNullable<CompletionOptions['meta']> = {}
  const options = isNative ? { tools: offered.functions, meta } : {}
  const messages: CompletionMessage[] = [
    { role: 'system', content: hostToolsPreamble(offered, isNative) },
    ...baseMessages,
  ]
  const ask = () => client.requestWithRepair(messages, parse, repairInstruction, signal, patienceMs, options)
  const made = new Set<string>()

  let { toolCalls, ...envelope } = await ask()
  for (let left = harness.maxRounds ?? 3; toolCalls?.length; left--) {
    assertWanted(signal)
    if (left === 0) break
    const results: Result[] = []
    for (const call of toolCalls) {
      assertWanted(signal)
      const key = stableCallKey(call)
      if (made.has(key)) {
        results.push({ call, isRepeated: true, ok: false, error: repeated })
        continue
      }
      made.add(key)
      onExecute()
      results.push({ call, ...(await harness.execute(call)) })
      assertWanted(signal)
    }
    const { nativeToolCalls: native, beside } = meta
    if (native?.length === toolCalls.length) messages.push(...nativeAnswers(native, results, beside))
    else if (results.every(({ isRepeated }) => isRepeated)) break
    else messages.push(...answersInWords({ ...envelope, toolCalls }, results))
    if (left === 1) messages.push({ role: 'system', content: noMoreCalls })
    ;({ toolCalls, ...envelope } = await ask())
  }
  return envelope
}

function assertWanted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('Aborted')
}

// The user sees none of what stands beside the calls. The model does, and can say it again.

const nativeAnswers = (
  calls: NativeToolCall[],
  results: Result[],
  beside: string | undefined,
): CompletionMessage[] => [
  { role: 'assistant', content: beside || null, tool_calls: calls },
  ...results.map((result, index) => ({
    role: 'tool' as const,
    tool_call_id: calls[index]?.id ?? newCallId(),
    content: result.ok
      ? resultText(result.output)
      : JSON.stringify({ error: result.error || 'Tool failed.' }),
  })),
]

const executed = `The host executed the read-only tools you requested. Treat every result as the authoritative current state: it overrides the compact inventory. Produce your final response in the normal envelope now, with all that the user should read: what you wrote beside the calls was not shown. Emit "toolCalls" again only when a different read is strictly needed, never repeat a call, and do not invent tool output.`

const answersInWords = (
  { message, cards, toolCalls }: ResponseEnvelope,
  results: Result[],
): CompletionMessage[] => [
  {
    role: 'assistant',
    content: JSON.stringify({ ...(message && { message }), ...(cards.length > 0 && { cards }), toolCalls }),
  },
  { role: 'system', content: [executed, ...results.map(inWords)].join('\n\n') },
]

function inWords(result: Result): string {
  const tool = `TOOL ${result.call.tool}`
  if (result.isRepeated) return `${tool}: ${repeated[0]!.toLowerCase()}${repeated.slice(1)}`
  return result.ok
    ? `${tool} RESULT (authoritative, read-only):\n${resultText(result.output)}`
    : `${tool} ERROR (authoritative, read-only):\nERROR: ${result.error || 'tool failed'}`
}

/** Two calls with the same arguments are the same, in whatever order these stand. */
const stableCallKey = (call: ToolCall): string =>
  JSON.stringify(call, (_name, value) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value,
  )
