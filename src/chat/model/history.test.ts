import { expect, test } from 'vitest'
import type { ChatCard } from './cards'
import type { ChatMessage } from './chat-session'
import { historyOf } from './history'

const message = (
  role: ChatMessage['role'],
  content: string,
  more: Partial<ChatMessage> = {},
): ChatMessage => ({
  id: content,
  role,
  content,
  timestamp: 1,
  ...more,
})
const summaryPath = ['paths', '/pets', 'get', 'summary']
const affects = { paths: [], resources: [] }
const listed = (ref: string) => ({ ref, method: '', path: '', tags: [], protocol: 'http', secured: false })

const found = {
  type: 'tool-confirm' as const,
  cardId: '1',
  confirmId: '1',
  tool: 'database.runSelect',
  title: 'May it read this?',
  detail: 'Ann',
  isShownFirst: true as const,
}

test.each<[string, ChatCard, string]>([
  [
    'a proposal with what stood there before',
    {
      type: 'patch',
      summary: 'Shorter',
      affects,
      status: 'applied',
      ops: [
        { op: 'replace', path: summaryPath, value: 'List' },
        { op: 'remove', path: ['info', 'description'] },
      ],
      seen: { paths: { '/pets': { get: { summary: 'All the pets' } } }, info: { description: 'Pets' } },
    },
    '[patch, applied] Shorter :: replace paths/pets/get/summary = "List" (before: "All the pets"); remove info/description (before: "Pets")',
  ],
  [
    'one that waits',
    {
      type: 'patch',
      summary: 'X',
      affects,
      ops: [{ op: 'add', path: ['tags'], value: [] }],
      seen: { tags: 1 },
    },
    '[patch, pending] X :: add tags',
  ],
  [
    'a list with its numbers',
    {
      type: 'operation-list',
      cardId: '1',
      title: 'APIs',
      count: 2,
      operations: [listed('GET /a'), { ...listed('GET /b'), summary: 'B' }],
    },
    '[list] APIs\n1. GET /a\n2. GET /b B',
  ],
  [
    'a question with its answer',
    { type: 'question', question: 'Who?', options: [{ label: 'Staff', value: 's' }], answer: 'Staff' },
    '[question] Who? Answer: Staff',
  ],
  [
    'what became of a tool',
    {
      type: 'tool-confirm',
      cardId: '1',
      confirmId: '1',
      tool: 'theme.set',
      title: 'Dark',
      detail: '',
      status: 'denied',
    },
    '[denied] theme.set: Dark',
  ],
  [
    'nothing yet of what a tool has found',
    { ...found, status: 'awaiting' },
    '[awaiting] database.runSelect: May it read this?',
  ],
  [
    'what was found once the user agrees',
    { ...found, status: 'applied' },
    '[applied] database.runSelect: Ann',
  ],
  ['nothing of what nobody here knows', { type: 'hologram' } as never, ''],
])('a model reads %s', (_, card, line) => {
  const { turns } = historyOf([message('assistant', 'Here.', { cards: [card] })], '')
  expect(turns).toEqual([{ role: 'assistant', content: ['Here.', line].filter(Boolean).join('\n') }])
})

test('what was said stands there once, in turns, and without what is no news to a model', () => {
  const messages = [
    message('assistant', 'Welcome', { greetingKey: 'hello' }),
    message('user', 'A shop', { quote: { kind: 'endpoint', target: 'GET /a', title: 'GET /a' } }),
    message('assistant', 'First'),
    message('user', 'yes', { isDone: true }),
    message('assistant', 'Second'),
    message('assistant', 'No connection', { isFailure: true }),
    message('user', 'And now?'),
  ]
  const before = [
    { role: 'user', content: '(about GET /a) A shop' },
    { role: 'assistant', content: 'First\n\nSecond' },
  ]
  expect(historyOf(messages, 'And now?').turns).toEqual(before)
  expect(historyOf(messages, 'Go on').turns).toEqual([...before, { role: 'user', content: 'And now?' }])
})

test('of a long conversation the last turns come whole, and of the others what was said last', () => {
  const long = 'x'.repeat(5000)
  const messages = Array.from({ length: 60 }, (_, index) =>
    message(index % 2 ? 'assistant' : 'user', `${index} ${long}`),
  )
  const { summary, turns } = historyOf(messages, '')
  expect(turns.map(({ content }) => content.slice(0, 2))).toEqual(
    Array.from({ length: 12 }, (_, index) => `${48 + index}`),
  )
  expect(turns[0]!.content).toHaveLength(3500)
  expect(summary.length).toBeLessThanOrEqual(6000)
  expect(summary.split('\n').at(-1)).toMatch(/^Assistant: 47 x/)
})
