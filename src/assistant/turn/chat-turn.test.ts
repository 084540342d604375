import { expect, test } from 'vitest'
import { AiChatClient } from '../../ai/model/chat-client'
import type { CompletionMessage } from '../../ai/model/completion'
import { httpResponse } from '../../ai/model/transport'
import { forgetLimits } from '../../ai/model-limits'
import type { WorkingTask } from '../../chat/model/chat-session'
import type { ChatRequest } from './chat-request'
import { chat } from './chat-turn'

const pets = `openapi: 3.2.0
info: { title: Pets, version: "1" }
paths:
  /pets:
    get:
      responses:
        200:
          description: All
          content: { application/json: { schema: { $ref: '#/components/schemas/Pet' } } }
    post: { responses: { 201: { description: Made } } }
components: { schemas: { Pet: { type: object } } }
`
const replace = (...path: string[]) => ({ op: 'replace', path, value: 'New' })
const add = (path: string[], value: object) => ({ op: 'add', path, value })
const patch = (...ops: object[]) => ({ type: 'patch', summary: 'A change', ops })
const reply = (members: object) => JSON.stringify(members)
const summaryOf = (method: string) => ({ ...replace('paths', '/pets', method, 'summary'), op: 'add' })

const referTo = (schema: string) => ({
  op: 'add',
  path: ['components', 'schemas', 'Owner'],
  value: { properties: { last: { $ref: `#/components/schemas/${schema}` } } },
})

/** One turn with a model that writes these replies, one after another. */
async function turn(
  request: Partial<ChatRequest>,
  ...replies: (string | { cut: string } | { refusal: string })[]
) {
  const asked: { max_tokens: number; messages: CompletionMessage[] }[] = []
  const client = new AiChatClient(
    {
      id: 'test',
      label: '',
      baseURL: 'http://m',
      apiKey: 'k',
      model: 'm',
      temperature: 0,
      jsonMode: true,
      advancedCapabilities: false,
    },
    {
      async post(_url, { body }) {
        const next = replies[asked.length] ?? ''
        asked.push(JSON.parse(body))
        if (typeof next === 'object' && 'refusal' in next) return httpResponse(400, '', next.refusal)
        const choice =
          typeof next === 'string'
            ? { message: { content: next } }
            : { message: { content: next.cut }, finish_reason: 'length' }
        return httpResponse(200, '', JSON.stringify({ choices: [choice] }))
      },
    },
  )
  const answer = await chat(client, {
    signal: new AbortController().signal,
    userMessage: 'Hello',
    currentSpec: pets,
    globalIntent: false,
    summary: '',
    history: [],
    language: 'de',
    ...request,
  }).catch((error: Error) => error)
  const state = asked[0]?.messages[1]?.content ?? ''
  return { answer, asked, state }
}

test('the model reads who it is, the document, the conversation and the question, in this order', async () => {
  const { asked, state } = await turn(
    {
      summary: 'They sell pets.',
      history: [{ role: 'assistant', content: 'Which pets?' }],
      databaseContext: 'DATABASE',
      runtimeContext: 'LIVE RUNTIME ENVIRONMENT',
      documentName: 'pets.yaml',
      specVersion: 7,
    },
    reply({ message: 'Hi.' }),
  )
  expect(asked[0]!.messages.map(({ role, content }) => [role, content!.slice(0, 20)])).toEqual([
    ['system', 'You are the OpenAPI '],
    ['system', 'Requested endpoint p'],
    ['system', 'Conversation summary'],
    ['system', 'DATABASE'],
    ['assistant', 'Which pets?'],
    ['system', 'LIVE RUNTIME ENVIRON'],
    ['user', 'Hello'],
  ])
  expect(asked[0]!.messages[0]!.content).toContain('in German')
  expect(state).toMatch(
    /Active document: "pets\.yaml".*CURRENT SPEC VERSION: 7\nCURRENT SPEC .*:\nopenapi: 3/s,
  )
})

test('an operation that the user has chosen holds the model, with all that it refers to', async () => {
  const { answer, state } = await turn(
    { chosen: 'GET /pets' },
    reply({ message: 'Done.', cards: [patch(summaryOf('get'))] }),
  )
  expect(answer).toMatchObject({
    message: 'Done.',
    cards: [{ type: 'patch' }],
    workingTask: { isHeld: true, target: 'GET /pets', focus: ['#/components/schemas/Pet'] },
  })
  expect(state).toContain('The user has locked the task')
  expect(state).not.toContain('COMPLETE TARGET CONTEXT')
})

test.each([
  ['cut off', '{"message":"A","cards":[', 'The response is truncated'],
  ['with a question that nobody would see', reply({ cards: [{ type: 'question', question: 'Which?' }] }), ''],
  [
    'with one question of two',
    reply({ message: 'A', cards: [{ type: 'question', question: 'Which?' }] }),
    'which needs a \\"question\\" and 1 to 20',
  ],
  [
    'with half a proposal',
    reply({ message: 'A', cards: [{ type: 'patch', ops: [] }] }),
    'which needs a \\"summary\\" and 1 to 50',
  ],
  [
    'with a button that does nothing',
    reply({
      message: 'A',
      cards: [{ type: 'action', title: 'Next', actions: [{ label: 'X', action: 'files.delete' }] }],
    }),
    'would not see the card \\"action\\" \\"Next\\"',
  ],
  [
    'that would write over a secret',
    reply({ message: 'A', cards: [patch({ ...replace('info', 'title'), value: 'Bearer [redacted]' })] }),
    'stands for a secret',
  ],
  [
    'that does not fit the document',
    reply({ message: 'A', cards: [patch(replace('info', 'title', 'de'))] }),
    'The document has no object at info > title.',
  ],
  [
    'that names a schema which nobody has',
    reply({ message: 'A', cards: [patch(referTo('Order'))] }),
    'refers to #/components/schemas/Order, which does not exist',
  ],
])('a reply %s goes back to the model', async (_how, first, problem) => {
  const { answer, asked } = await turn({}, first, reply({ message: 'Better.' }))
  expect(answer).toMatchObject({ message: 'Better.' })
  expect(asked[1]!.messages.at(-1)!.content).toContain(problem)
})

test('whatever is left out in the end is told to the user', async () => {
  const table = { type: 'data-table', ref: 'Pets', columns: [{ key: 'a' }], rows: [{ a: 1 }] }
  const announced = reply({ message: 'See the table.', cards: [table] })
  const { answer, asked } = await turn({ language: 'en' }, announced, announced)
  expect(asked[1]!.messages.at(-1)!.content).toContain('names no operation')
  expect(answer).toMatchObject({
    message: 'See the table.\n\nPart of this answer could not be shown.',
    cards: [],
  })
})

test('a schema may come with another proposal of the same reply', async () => {
  const order = { op: 'add', path: ['components', 'schemas', 'Order'], value: { type: 'object' } }
  const { asked } = await turn({}, reply({ message: 'A', cards: [patch(order), patch(referTo('Order'))] }))
  expect(asked).toHaveLength(1)
})

test('what a reply would change beside the chosen operation is left out', async () => {
  const outside = reply({ message: 'A', cards: [patch(summaryOf('post'))] })
  const { answer } = await turn({ chosen: 'GET /pets', language: 'en' }, outside, outside)
  expect(answer).toMatchObject({
    message: 'The change exceeds GET /pets. Choose “Work on whole API” to edit other endpoints.',
    cards: [],
  })
})

test.each<[string, string[], object]>([
  [
    'an answer in words',
    ['409 is a conflict with {id}.', 'It is a conflict.'],
    { message: 'It is a conflict.' },
  ],
  ['the words of the first reply', ['It is a conflict.', '{}'], { message: 'It is a conflict.' }],
  ['nothing', ['{}', '{}'], { name: 'RepairFailedError' }],
  [
    'the proposal that fits',
    [
      reply({ message: 'Both.', cards: [patch(summaryOf('get')), patch(replace('info', 'title', 'de'))] }),
      'I can not.',
    ],
    { message: 'Both.\n\nPart of this answer could not be shown.', cards: [{ type: 'patch' }] },
  ],
  [
    'no proposal that refers to one that is left out',
    Array(2).fill(
      reply({
        message: 'Both.',
        cards: [
          patch(referTo('Order')),
          patch(add(['components', 'schemas', 'Order'], {}), replace('info', 'title', 'de')),
        ],
      }),
    ),
    { message: expect.stringContaining('could not be shown'), cards: [] },
  ],
])('of replies that miss the contract twice, %s is left', async (_what, replies, expected) => {
  const { answer, asked } = await turn({ language: 'en' }, ...replies)
  expect(asked).toHaveLength(2)
  expect(answer).toMatchObject(expected)
})

test('all that is wrong with a reply is said at once', async () => {
  const cards = [patch(replace('info', 'title', 'de')), patch(referTo('Order')), { type: 'question' }]
  const { asked } = await turn({}, reply({ message: 'A', cards }), reply({ message: 'B' }))
  const complaint = asked[1]!.messages.at(-1)!.content
  for (const fault of ['no object at info', 'schemas/Order', 'card \\"question\\"'])
    expect(complaint).toContain(fault)
})

test.each([
  [['post'], { type: 'api-edit', target: 'POST /pets' }],
  [['get', 'post'], { target: 'GET /pets' }],
  [['post', 'put'], { type: 'api-design', mode: 'guided' }],
])('who names GET /pets may ask for %j: the task goes there', async (methods, workingTask) => {
  const change = (method: string) =>
    add(['paths', '/pets', method], { responses: { 200: { description: '' } } })
  const more = { message: 'A', cards: [patch(...methods.map(change))] }
  const { answer, asked } = await turn({ userMessage: 'Describe the others like @GET /pets' }, reply(more))
  expect(asked).toHaveLength(1)
  expect(answer).toMatchObject({ cards: [{}], workingTask })
})

test('a model that finds the request too long gets a shorter one, now and later', async () => {
  const history = Array.from({ length: 10 }, () => ({ role: 'user' as const, content: 'x'.repeat(3000) }))
  const long = { currentSpec: `${pets}# ${'x'.repeat(50_000)}`, specDigest: 'Two operations', history }
  const refusal = { refusal: '{"error":"This model has a maximum context length of 8192 tokens"}' }
  const first = await turn(long, refusal, reply({ message: 'A' }))
  const second = await turn(long, reply({ message: 'B' }))
  expect([first.answer, second.answer]).toMatchObject([{ message: 'A' }, { message: 'B' }])
  const lengths = [...first.asked, ...second.asked].map((each) => JSON.stringify(each).length)
  expect(lengths.map((length) => length < 20_000)).toEqual([false, true, true])
  forgetLimits()

  // A file that was sent before is shortened first, and the model is none the smaller for it.
  const table = { kind: 'text' as const, name: 'a.csv', text: 'y'.repeat(100_000) }
  const asked = await turn({ ...long, earlierFiles: [table] }, refusal, reply({ message: 'C' }))
  const after = await turn(long, reply({ message: 'D' }))
  const all = [...asked.asked, ...after.asked].map((each) => JSON.stringify(each))
  expect(all.map((each) => [each.length > 100_000, each.length > 50_000])).toEqual([
    [true, true],
    [false, true],
    [false, true],
  ])
  expect(all[1]).toContain('(sent earlier, and too long to be shown whole) [File: a.csv]')
})

test('a failed step of a scenario comes as evidence, apart from its task', async () => {
  const workingTask: WorkingTask = {
    id: 't',
    type: 'scenario-debug',
    mode: 'focused',
    target: 'GET /pets',
    intent: '',
    scenarioDebug: { planCardId: 'plan', scenarioName: 'Buy', stepIndex: 1, ref: 'GET /pets' },
  }
  const { state } = await turn({ workingTask }, reply({ message: 'A' }))
  expect(state.match(/"scenarioName": "Buy"/g)).toHaveLength(1)
  expect(state).toContain('FAILURE CONTEXT (authoritative runtime evidence):\n{\n  "planCardId": "plan"')
})

test.each([
  ['design!', 512],
  ['设计API。', 512],
  ['Design an API for pets', 8192],
])('%s', async (userMessage, limit) => {
  const { asked, answer } = await turn({ userMessage }, reply({ message: 'For what?' }))
  expect(asked[0]!.max_tokens).toBe(limit)
  expect(answer).toMatchObject({ message: 'For what?', cards: [] })
})
