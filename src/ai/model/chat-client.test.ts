import { expect, test } from 'vitest'
import { AiChatClient, type CompletionOptions, RepairFailedError, type RepairPhase } from './chat-client'
import type { CompletionMessage } from './completion'
import { extractModelJson } from './model-json'
import { NativeToolsUnsupportedError } from './service-failure'
import { type AiTransport, httpResponse, UnreachableError } from './transport'

type Reply =
  string | { cut: string } | { status: number; text: string } | { message: object } | 'never' | Error
type Body = { messages: CompletionMessage[]; [member: string]: unknown }

/** A client whose model answers with these replies, one after another. */
function clientWith(...replies: Reply[]) {
  const asked: { url: string; headers: Record<string, string>; body: Body }[] = []
  const transport: AiTransport = {
    async post(url, { headers, body, signal }) {
      const reply = replies[asked.length]
      asked.push({ url, headers, body: JSON.parse(body) })
      if (reply === undefined) throw new Error('Nobody expected this request.')
      if (reply instanceof Error) throw reply
      if (signal?.aborted) throw new Error('stopped')
      if (reply === 'never') {
        return new Promise((_, reject) =>
          signal?.addEventListener('abort', () => reject(new Error('stopped'))),
        )
      }
      if (typeof reply === 'object' && 'status' in reply) return httpResponse(reply.status, '', reply.text)
      const choice =
        typeof reply === 'string'
          ? { message: { content: reply }, finish_reason: 'stop' }
          : 'cut' in reply
            ? { message: { content: reply.cut }, finish_reason: 'length' }
            : reply
      return httpResponse(200, 'OK', JSON.stringify({ choices: [choice] }))
    },
  }
  const provider = {
    id: 'test',
    label: 'Test',
    baseURL: 'http://model.test/v1//',
    apiKey: 'secret',
    model: 'm',
    temperature: 0.3,
    jsonMode: true,
    advancedCapabilities: true,
  }
  return { client: new AiChatClient(provider, transport), asked }
}

const question: CompletionMessage[] = [{ role: 'user', content: 'Hello' }]
const ask = (client: AiChatClient, options?: CompletionOptions, signal?: AbortSignal, ms = 1000) =>
  client.requestContent(question, signal, ms, options)

test('a request says what is needed and no more', async () => {
  const { client, asked } = clientWith('{}', '{}')
  const tools = [{ type: 'function', function: { name: 'spec.overview' } }]
  await ask(client, { tools })
  await ask(client, { continuation: true, maxTokens: 512 })
  expect(asked[0]).toEqual({
    url: 'http://model.test/v1/chat/completions',
    headers: { 'Content-Type': 'application/json', Authorization: 'Bearer secret' },
    body: {
      model: 'm',
      messages: question,
      max_tokens: 8192,
      response_format: { type: 'json_object' },
      tools,
      tool_choice: 'auto',
    },
  })
  expect(asked[1]!.body).toEqual({ model: 'm', messages: question, max_tokens: 512 })

  const local = clientWith('{}')
  await ask(new AiChatClient({ ...client.config, apiKey: '' }, local.client.transport))
  expect(local.asked[0]!.headers).toEqual({ 'Content-Type': 'application/json' })
})

test('a reply is read in every form that services use', async () => {
  const called = { id: 'c1', function: { name: 'spec.getOperation', arguments: ' {"ref":"GET /pets"}' } }
  const { client } = clientWith(
    { message: { content: [{ type: 'text', text: 'a' }, { type: 'image' }, { type: 'text', text: 'b' }] } },
    { message: { content: null } },
    { message: { content: 'I look it up.', tool_calls: [called, { function: {} }] } },
    { message: { content: 7 } },
    { status: 200, text: 'ok' },
    { status: 200, text: '<!doctype html>' },
  )
  expect(await ask(client)).toEqual({ content: 'ab', finishReason: null })
  expect(await ask(client)).toEqual({ content: '', finishReason: null })
  const meta = {}
  const { content } = await ask(client, { meta })
  expect(JSON.parse(content)).toEqual({
    message: '',
    cards: [],
    toolCalls: [{ tool: 'spec.getOperation', args: { ref: 'GET /pets' } }],
  })
  expect(meta).toEqual({ nativeToolCalls: [{ ...called, type: 'function' }], beside: 'I look it up.' })
  await expect(ask(client)).rejects.toThrow('The provider returned no usable message.')
  await expect(ask(client)).rejects.toThrow('something else than a reply')
  await expect(ask(client)).rejects.toThrow('perhaps one to sign in at')
})

test.each([
  [401, 'Your Korrindal session has expired.'],
  [402, 'Your Korrindal AI credits are exhausted.'],
  [429, 'Korrindal AI is busy.'],
  [500, 'Korrindal AI is temporarily unavailable (HTTP 500).'],
  [422, 'Korrindal AI is temporarily unavailable (HTTP 422).'],
])('the hosted service refuses with %i', async (status, sentence) => {
  const { client } = clientWith({ status, text: 'The parameter "tools" is unsupported.' })
  await expect(ask(client)).rejects.toThrow(sentence)
})

test('whoever refuses tools is told from whoever refuses everything', async () => {
  const text = 'The parameter "tools" is unsupported.'
  const { client } = clientWith({ status: 422, text }, { status: 400, text: 'Bad model.' })
  await expect(ask(client, { tools: [{}] })).rejects.toThrow(NativeToolsUnsupportedError)
  await expect(ask(client, { tools: [{}] })).rejects.toThrow('temporarily unavailable')
})

test('time-out, closed port and stop each say what they are', async () => {
  const { client } = clientWith('never', new UnreachableError('ECONNREFUSED'), 'never', '{}')
  await expect(ask(client, {}, undefined, 20)).rejects.toThrow('AI request timed out after 0 seconds.')
  await expect(ask(client)).rejects.toThrow('Cannot reach the AI service.')
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 10)
  // Nobody waits until its time is up.
  await expect(ask(client, {}, stop.signal, 1_000_000)).rejects.toThrow('stopped')
  await expect(ask(client, {}, stop.signal), 'stopped before it began').rejects.toThrow('stopped')
})

/** Asks for an object with a text `name` and a list `items`. */
async function wanted(...replies: Reply[]) {
  const { client, asked } = clientWith(...replies)
  const phases: RepairPhase[] = []
  const parse = (reply: string) => {
    const value = extractModelJson(reply) as { name?: string; items?: unknown[] }
    if (!value.name) throw new Error('There is no "name".')
    return value
  }
  const result = client.requestWithRepair(
    question,
    parse,
    'Mend it.',
    undefined,
    1000,
    { tools: [{}] },
    (phase) => phases.push(phase),
  )
  return { result: await result.catch((error) => error), asked: asked.map(({ body }) => body), phases }
}

test.each([
  [
    'in the middle of a word',
    '{"name":"A long na',
    'me","items":[1,2]}',
    { name: 'A long name', items: [1, 2] },
  ],
  [
    'with its end repeated',
    '{"name":"A long na',
    'A long name","items":[]}',
    { name: 'A long name', items: [] },
  ],
  [
    'from its beginning',
    '{"name":"a","items":[1',
    '{"name":"a","items":[1,2]}',
    { name: 'a', items: [1, 2] },
  ],
  [
    'before an object that could pass for the whole',
    '{"name":"a","items":[',
    '{"name":"b"}]}',
    { name: 'a', items: [{ name: 'b' }] },
  ],
])('a reply that was cut off is continued %s', async (_where, first, rest, value) => {
  const { result, asked, phases } = await wanted({ cut: first }, rest)
  expect(result).toEqual(value)
  expect(asked[1]!.messages.at(-2)).toEqual({ role: 'assistant', content: first })
  expect(asked[1]).not.toHaveProperty('tools')
  expect(asked[1]).not.toHaveProperty('response_format')
  expect(phases).toContain('continuing')
})

test('a reply that misses its contract is mended once, and told why', async () => {
  const { result, asked, phases } = await wanted('{"title":"a"}', '{"name":"a"}')
  expect(result).toEqual({ name: 'a' })
  expect(asked[1]!.messages.slice(1)).toEqual([
    { role: 'assistant', content: '{"title":"a"}' },
    {
      role: 'user',
      content: 'Mend it.\nHost validation error (fix this before returning): "There is no \\"name\\"."',
    },
  ])
  expect(asked[1]).toHaveProperty('tools')
  expect(phases).toEqual(['requesting', 'validating', 'repairing', 'validating'])
})

test('a third fault ends it, with what the model wrote last', async () => {
  const { result } = await wanted('{}', 'I can not do that.')
  expect(result).toBeInstanceOf(RepairFailedError)
  expect(result.raw).toBe('I can not do that.')

  const piece = { cut: '{"name":"a' }
  const endless = await wanted(piece, { cut: 'b' }, { cut: 'c' }, piece)
  expect(endless.asked).toHaveLength(4)
  const instruction = endless.asked[3]!.messages.at(-1)!.content
  expect(instruction).toContain('compact but complete')
  expect(instruction).toContain(
    '"The response still exceeds the output limit; regenerate a complete smaller result."',
  )
  expect(endless.result).toMatchObject({ name: 'RepairFailedError', raw: '' })
})

test('a slow model has as much time within a task as outside of one', async () => {
  const patience: unknown[] = []
  const transport: AiTransport = {
    async post(url, { timeoutMs }) {
      if (!url.endsWith('/chat/completions')) return httpResponse(404, '', '')
      patience.push(timeoutMs)
      return httpResponse(200, 'OK', '{"choices":[{"message":{"content":"{}"},"finish_reason":"stop"}]}')
    },
  }
  const { config } = clientWith().client
  const client = new AiChatClient({ ...config, baseURL: '/api/ai', apiKey: '' }, transport, 5)
  await ask(client)
  await client.inTask((task) => ask(task))
  expect(patience).toEqual([5000, 5000])
})
