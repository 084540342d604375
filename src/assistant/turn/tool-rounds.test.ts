import { beforeEach, expect, test, vi } from 'vitest'
import { AiChatClient } from '../../ai/model/chat-client'
import type { CompletionMessage } from '../../ai/model/completion'
import { httpResponse } from '../../ai/model/transport'
import { nativeToolsUnsupported } from '../../ai/model-limits'
import { parseResponseEnvelope } from '../../chat/model/reply/response-envelope'
import type { ToolCall } from '../../chat/model/reply/tool-call'
import { runToolLoop, type ToolCallOutcome } from './tool-rounds'

const call = (tool: string, args = {}) => ({ tool, args })
const wish = (...toolCalls: ToolCall[]) => ({ content: JSON.stringify({ toolCalls }) })
const nativeWish = (...toolCalls: ToolCall[]) => ({
  content: null,
  tool_calls: toolCalls.map(({ tool, args }, index) => ({
    id: `call_${index}`,
    type: 'function',
    function: { name: tool, arguments: JSON.stringify(args) },
  })),
})
const done = { content: '{"message":"Done."}' }

beforeEach(() => nativeToolsUnsupported.clear())

/** One turn with a model that writes these messages. A text is a refusal. */
async function turn(
  replies: (object | string)[],
  { isNative = false, tools = new Map<string, ToolCallOutcome>() } = {},
) {
  const asked: { messages: CompletionMessage[]; tools?: unknown }[] = []
  const config = {
    id: 'test',
    label: '',
    baseURL: 'http://m',
    apiKey: 'k',
    model: 'm',
    temperature: 0,
    jsonMode: true,
    advancedCapabilities: isNative,
  }
  const client = new AiChatClient(config, {
    async post(_url, { body }) {
      const reply = replies[asked.length]
      asked.push(JSON.parse(body))
      if (typeof reply === 'string') return httpResponse(400, '', reply)
      return httpResponse(200, '', JSON.stringify({ choices: [{ message: reply }] }))
    },
  })
  const execute = vi.fn(
    async ({ tool }: ToolCall) => tools.get(tool) ?? { ok: true as const, output: `${tool} says` },
  )
  const envelope = await runToolLoop(client, {
    harness: { offer: vi.fn(), execute },
    offered: { manifest: 'spec.overview [read]', functions: [{ type: 'function' }], named: '' },
    baseMessages: [{ role: 'user', content: 'Hello' }],
    parse: parseResponseEnvelope,
    repairInstruction: '',
    signal: new AbortController().signal,
  })
  return { envelope, asked, calls: execute.mock.calls.map(([each]) => each.tool) }
}

test('a model that calls tools within its reply gets their results in words', async () => {
  const tools = new Map([['spec.getSchema', { ok: false as const, error: 'There is no schema "Cat".' }]])
  const calls = [call('spec.overview'), call('spec.overview'), call('spec.getSchema', { name: 'Cat' })]
  const { envelope, asked, calls: made } = await turn([wish(...calls), done], { tools })
  expect(envelope).toEqual({ message: 'Done.', cards: [], plan: [] })
  expect(made).toEqual(['spec.overview', 'spec.getSchema'])
  expect(asked[0]!.messages[0]!.content).toContain('spec.overview [read]')
  expect(asked[0]).not.toHaveProperty('tools')
  expect(asked[1]!.messages.at(-1)!.content).toMatch(
    /\n\nTOOL spec\.overview RESULT \(authoritative, read-only\):\nspec\.overview says\n\nTOOL spec\.overview: this exact call was already made;.*\n\nTOOL spec\.getSchema ERROR \(authoritative, read-only\):\nERROR: There is no schema "Cat"\.$/s,
  )
})

test('one that calls functions gets an answer to each', async () => {
  const { asked } = await turn([nativeWish(call('spec.overview'), call('theme.get')), done], {
    isNative: true,
  })
  expect(asked[0]!.tools).toHaveLength(1)
  expect(asked[1]!.messages.slice(-3)).toEqual([
    { role: 'assistant', ...nativeWish(call('spec.overview'), call('theme.get')) },
    { role: 'tool', tool_call_id: 'call_0', content: 'spec.overview says' },
    { role: 'tool', tool_call_id: 'call_1', content: 'theme.get says' },
  ])
})

test('what a model says beside its calls is there when it gives its last word', async () => {
  const native = { ...nativeWish(call('theme.get')), content: 'Dark it is.' }
  expect((await turn([native, done], { isNative: true })).asked[1]!.messages.at(-2)).toMatchObject(native)
  const words = { content: JSON.stringify({ message: 'Dark it is.', toolCalls: [call('theme.get')] }) }
  expect((await turn([words, done])).asked[1]!.messages.at(-2)).toMatchObject(words)
})

test('a provider that refuses functions is asked in words, now and later', async () => {
  const first = await turn(['"tool_choice" is not supported', wish(call('spec.overview')), done], {
    isNative: true,
  })
  expect(first.asked.map(({ tools }) => tools !== undefined)).toEqual([true, false, false])
  expect(first.calls).toEqual(['spec.overview'])
  const second = await turn([done], { isNative: true })
  expect(second.asked[0]).not.toHaveProperty('tools')
})

test('what has run already does not run again for a provider that refuses functions late', async () => {
  const refused = turn([nativeWish(call('theme.set')), '"tool_choice" is not supported', done], {
    isNative: true,
  })
  await expect(refused).rejects.toThrow('not supported')
})

test('it ends after three rounds, and when a model only repeats itself', async () => {
  const wishes = ['a.a', 'b.b', 'c.c', 'd.d'].map((tool) => wish(call(tool)))
  const { calls, asked } = await turn(wishes)
  expect(calls).toEqual(['a.a', 'b.b', 'c.c'])
  const isLast = ({ messages }: (typeof asked)[number]) => /^No more tools/.test(messages.at(-1)!.content!)
  expect(asked.map(isLast)).toEqual([false, false, false, true])
  const args = [
    { a: 1, b: { c: 1, d: 2 } },
    { b: { d: 2, c: 1 }, a: 1 },
  ]
  const same = await turn(args.map((each) => wish(call('a.a', each))))
  expect(same.calls).toEqual(['a.a'])
  expect(same.envelope).not.toHaveProperty('toolCalls')
})
