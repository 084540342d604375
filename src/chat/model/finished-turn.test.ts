import { expect, test } from 'vitest'
import { RepairFailedError } from '../../ai/model/chat-client'
import { requestError } from '../../request/model/request-error'
import { assistantErrorMessage } from './assistant-error'
import type { PatchOp } from './cards'
import type { WorkingTask } from './chat-session'
import { buildCompletionCard, completionCardKey } from './completion-card'
import { planAfter } from './reply/endpoint-plan'
import { english } from './test/english'

test.each<[unknown, string, boolean]>([
  [new Error('No model configured'), 'No model configured\n\nNo model configured', true],
  [new Error('fetch failed'), 'Model service connection failed\n\nfetch failed', true],
  [requestError('timeout', 'Gave up.'), 'Model service connection failed\n\nGave up.', true],
  [new Error('Contract violation in reply'), 'Contract check failed\n\nContract violation in reply', false],
  [
    new RepairFailedError('Not so.', ''),
    expect.stringMatching(/^The AI model’s reply .*\n\nNot so\.$/),
    false,
  ],
  ['Quota exceeded', 'Error: Quota exceeded', true],
  [{}, 'Error: Failed to get AI response', false],
  [new Error('Refused, api_key=1f2e3d4c5b6a7988'), 'Error: Refused, api_key=[redacted]', false],
])('%j is told as %j', (error, content, hasButton) => {
  const message = assistantErrorMessage(error, english, 5)
  expect(message).toMatchObject({ role: 'assistant', content, cards: [], timestamp: 5 })
  expect(message.actions?.[0]?.id).toBe(hasButton ? 'open-ai-settings' : undefined)
})

const plan = (count: number) => Array.from({ length: count }, (_, id) => ({ method: 'get', path: `/${id}` }))
const document = (count: number) => ({
  paths: Object.fromEntries(plan(count).map(({ path }) => [path, { get: { responses: { 200: {} } } }])),
})
const focused: WorkingTask = { id: 't', type: 'api-edit', mode: 'focused', target: 'get /0', intent: '' }
const cardOf = (work: Partial<Parameters<typeof buildCompletionCard>[0]>) =>
  buildCompletionCard({ plan: [], document: document(10), desktop: true, ...work }, english)

test('finished work suggests what comes next', () => {
  expect(cardOf({ task: focused })).toMatchObject({
    title: 'Endpoint ready',
    description: 'GET /0 is updated. Continue with:',
    actions: [
      { action: 'test.single', refs: ['GET /0'] },
      { action: 'scenario.plan' },
      { route: '/docs' },
      { action: 'docs.generate' },
      { action: 'mock.start' },
      { route: '/models' },
    ],
  })
  const all = cardOf({ plan: plan(10), desktop: false })!
  expect(all.actions.length).toBe(4)
  expect(all.actions[0]).toMatchObject({ action: 'scenario.run', goal: expect.stringContaining('GET /9.') })
  expect(all.actions[0]).not.toHaveProperty('refs')
  expect(cardOf({ plan: plan(1) })).toMatchObject({
    description: '1 endpoint is ready. Continue with:',
    actions: [{ action: 'test.single', refs: ['GET /0'] }, {}, {}, {}, {}],
  })
})

test.each([
  ['a plan that is not', { plan: plan(11) }],
  ['no plan', {}],
  ['an operation that has no responses yet', { task: { ...focused, target: 'PUT /0' }, plan: plan(1) }],
  ['a target that names none', { task: { ...focused, target: 'pets' }, plan: plan(1) }],
])('%s finished suggests nothing', (_, work) => {
  expect(cardOf(work)).toBeUndefined()
})

test('what was only edited is no endpoint that was made', () => {
  const write = (path: string): PatchOp => ({
    op: 'replace',
    path: ['paths', path, 'get', 'summary'],
    value: '',
  })
  const edited = planAfter([], ['/0', '/1'].map(write), document(1), document(2))
  expect(cardOf({ plan: edited })?.description).toBe('1 endpoint is ready. Continue with:')
  expect(cardOf({ plan: planAfter([], [write('/0')], document(1), document(1)) })).toBeUndefined()
  // What was asked for counts, however often it was edited since.
  expect(planAfter(plan(1), [write('/0')], document(1), document(1))).toEqual(plan(1))
})

test('the same work is known again', () => {
  const [a, b] = plan(2)
  expect(completionCardKey(undefined, [b!, a!])).toBe(completionCardKey(undefined, [a!, b!]))
  expect([completionCardKey(focused, []), completionCardKey(undefined, [])]).toEqual(['focused:t', undefined])
})
