import { expect, test } from 'vitest'
import { countImplementedPlanEndpoints, mergeEndpointPlans } from './endpoint-plan'
import { normalizeCard } from './normalize-card'
import { parseResponseEnvelope } from './response-envelope'

const reply = (members: object) => parseResponseEnvelope(JSON.stringify(members))
const add = (...path: string[]) => ({ op: 'add', path, value: { get: {}, post: {} } })
const patch = (...ops: unknown[]) => ({ type: 'patch', summary: 'Pets', ops })
const question = (...values: unknown[]) => ({
  type: 'question',
  question: 'Which?',
  options: values.map((value) => ({ label: 'One', value, color: 'red' })),
})
const action = (...actions: object[]) => ({ type: 'action', title: 'Next', actions })
const table = (columns: unknown[], ...rows: unknown[]) => ({ type: 'data-table', columns, rows })

test('a reply is let in whole where all is right, wherever its JSON stands', () => {
  const read = parseResponseEnvelope(`Here you are:
\`\`\`json
{"message":" Done. ","cards":[${JSON.stringify(patch(add('paths', '/pets')))}],
 "plan":[{"method":"POST","path":"/pets"},{"method":"get","path":"/cats"}],
 "toolCalls":[{"tool":"spec.getOperation","args":{"ref":"GET /pets"}}]}
\`\`\``)
  expect(read).toEqual({
    message: 'Done.',
    cards: [{ ...patch(add('paths', '/pets')), affects: { paths: [], resources: [] } }],
    plan: [
      { method: 'post', path: '/pets' },
      { method: 'get', path: '/cats' },
    ],
    toolCalls: [{ tool: 'spec.getOperation', args: { ref: 'GET /pets' } }],
  })
})

test.each<[string, unknown, unknown]>([
  ['a proposal for scenarios only', patch(add('x-scenarios', 'a')), undefined],
  [
    'a proposal with things that are no operations',
    { ...patch(null, add('info'), { path: '/info' }), affects: { paths: ['/a', ' ', 1] } },
    { ...patch(add('info')), affects: { paths: ['/a'], resources: [] } },
  ],
  [
    'changes with other words for the same',
    patch(
      { op: 'delete', path: ['tags', 0] },
      { op: 'create', path: '/paths/~1pets/get/summary', value: 'a' },
      { op: 'Update', path: ['paths', 'pets'], value: 'b' },
      { op: 'set', path: ['#/info/title'], value: 'c' },
    ),
    {
      ...patch(
        { op: 'remove', path: ['tags', '0'] },
        { op: 'add', path: ['paths', '/pets', 'get', 'summary'], value: 'a' },
        { op: 'replace', path: ['paths', '/pets'], value: 'b' },
        { op: 'replace', path: ['info', 'title'], value: 'c' },
      ),
      affects: { paths: [], resources: [] },
    },
  ],
  [
    'options that are mere labels',
    { ...question(), options: ['Staff', { label: 'All' }] },
    { ...question(), options: ['Staff', 'All'].map((label) => ({ label, value: label })) },
  ],
  ['a way to what all objects share', patch(add('__proto__', 'admin')), undefined],
  ['a change without its value', patch({ op: 'add', path: ['info'] }), undefined],
  ['more changes than anybody reviews', patch(...Array(51).fill(add('info'))), undefined],
  [
    'a question',
    question('a', 'b'),
    { ...question(), options: ['a', 'b'].map((value) => ({ label: 'One', value })) },
  ],
  ['two answers that are one', question('a', 'a'), undefined],
  ['21 answers', question(...Array.from({ length: 21 }, String)), undefined],
  ['a summary of nothing', { type: 'summary', items: [] }, { type: 'summary', items: [], ops: [] }],
  [
    'a check without its outcome',
    { type: 'validation', checks: [{ status: 'fine', message: 'x' }] },
    undefined,
  ],
  [
    'buttons, right and wrong',
    action(
      { label: 'Test', action: 'test.single', refs: ['get /pets'], command: 'rm -rf ~' },
      { label: 'Docs', route: '/docs', action: 'docs.open' },
      { label: 'Away', route: 'https://example.com' },
      { label: 'Delete', action: 'files.delete' },
      { label: 'Two blanks', action: 'test.single', refs: ['GET  /a'] },
      { label: 'PDF', action: 'docs.download', format: 'PDF' },
      { label: 'CI', action: 'ci.guide', provider: 'other' },
      { label: 'Run', action: 'terminal.run', command: ' ' },
    ),
    action(
      { label: 'Test', action: 'test.single', refs: ['GET /pets'] },
      { label: 'CI', action: 'ci.guide', provider: 'github' },
    ),
  ],
  [
    'a table with gaps',
    table([{ key: ' a ', label: 'A' }, { key: 'a' }, {}, { key: 'b' }], { a: 'x'.repeat(2001) }, 1, {
      b: null,
    }),
    {
      type: 'data-table',
      columns: [{ key: 'a', label: 'A' }, { key: 'b' }],
      rows: [
        [`${'x'.repeat(2000)}…`, ''],
        ['', null],
      ],
    },
  ],
  [
    'a table of lists and objects',
    table([{ key: 'a' }], { a: ['x', 1] }, { a: { b: 1 } }),
    { ...table([{ key: 'a' }]), rows: [['x, 1'], ['{"b":1}']] },
  ],
  [
    'a table of something that is no operation',
    { ...table([{ key: 'a' }], { a: 1 }), ref: 'pets' },
    undefined,
  ],
  ['a type of ours', { type: 'tool-confirm', confirmId: '1', status: 'awaiting' }, undefined],
])('%s', (_, card, expected) => {
  expect(normalizeCard(card)).toEqual(expected)
})

test('what is left out of a reply leaves the rest as it is', () => {
  const bad = Array(20).fill({ type: 'patch' })
  expect(reply({ message: 'Hi', cards: [...bad, question('a')] })).toMatchObject({ message: 'Hi', cards: [] })
  const asFunction = { name: 'spec_getOperation', arguments: { ref: 'GET /a' } }
  expect(reply({ toolCalls: [asFunction] }).toolCalls).toEqual([
    { tool: 'spec.getOperation', args: { ref: 'GET /a' } },
  ])
  const tools = ['quality.choose_project', 'rm', 'a.b.c.d.e.f', `a.${'b'.repeat(33)}`]
  expect(reply({ toolCalls: tools.map((tool) => ({ tool, args: [1] })) }).toolCalls).toEqual([
    { tool: 'quality.choose_project', args: {} },
  ])
  const plan = Array.from({ length: 501 }, (_, index) => ({ method: 'get', path: `/${index}` }))
  expect(reply({ message: 'Hi', plan }).plan).toEqual([])
})

test.each([
  ['[]', 'The model returned an invalid response envelope.'],
  ['{"message":" ","cards":[{"type":"patch"}]}', 'The model returned an empty response.'],
])('%s is no reply', (text, message) => {
  expect(() => parseResponseEnvelope(text)).toThrow(message)
})

const call = { tool: 'spec.getOperation', args: { ref: 'GET /a' } }
const asked = { toolCalls: [call] }
test.each<[string, string, object]>([
  [
    'calls in tags',
    'Let me see.<tool_call>\n{"name":"spec_getOperation","arguments":{"ref":"GET /a"}}\n</tool_call>',
    asked,
  ],
  ['a call alone', JSON.stringify(call), asked],
  [
    'calls as services write them',
    '{"tool_calls":{"function":{"name":"spec.getOperation","arguments":"{\\"ref\\":\\"GET /a\\"}"}}}',
    asked,
  ],
  ['a card alone', JSON.stringify(question('a')), { message: '', cards: [{ type: 'question' }] }],
  ['cards alone', JSON.stringify([question('a'), question('b')]), { cards: [{}, {}] }],
  [
    'words with JSON among them',
    'GET /a/{id} wants {"type":"object"}.',
    { message: 'GET /a/{id} wants {"type":"object"}.', isProse: true, cards: [] },
  ],
])('%s are read as what they stand for', (_, text, expected) => {
  expect(parseResponseEnvelope(text)).toMatchObject(expected)
})

test.each([
  ['opened', '['.repeat(1_000_000)],
  ['opened and closed', '['.repeat(500_000) + ']'.repeat(500_000)],
  ['as objects', '{"a":'.repeat(200_000)],
  ['in a card', `{"cards":[{"type":"patch","summary":"a","ops":${'['.repeat(999_000)}`],
])('1 MB of brackets, %s, do no harm', (_, text) => {
  expect(() => parseResponseEnvelope(text)).toThrow(/^(?:No valid JSON|The model returned)/)
})

test('a plan lists an endpoint once, and counts it when it has responses', () => {
  const plan = mergeEndpointPlans([{ method: 'POST', path: '/a' }], [{ method: 'post', path: '/a' }])
  expect(plan).toEqual([{ method: 'post', path: '/a' }])
  const document = (responses: object) => ({ paths: { '/a': { post: { responses } } } })
  expect([{}, { 200: {} }].map((each) => countImplementedPlanEndpoints(plan, document(each)))).toEqual([0, 1])
})
