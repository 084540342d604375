import { expect, test } from 'vitest'
import type { PatchOp } from './cards'
import { historyWindow, type Turn, withTurns } from './conversation-memory'
import { afterAnswers } from './own-requests'
import { appliedDigest, turnDigest } from './turn-digest'

const turns = (count: number): Turn[] =>
  Array.from({ length: count }, (_, index) => ({
    role: index % 2 ? 'assistant' : 'user',
    content: `${index + 1}`,
  }))

const nothing = { summary: '', turns: [] }

test('all that no summary holds goes out with the new message, old turns in short', () => {
  const long = { role: 'user' as const, content: 'x'.repeat(4000) }
  const sent = historyWindow({ summary: '', turns: [long, ...turns(18), long] }, 'Now?')
  expect(sent.map(({ content }) => content.length)).toEqual([
    ...[700, ...turns(18).map(({ content }) => content.length)],
    ...[3500, 4],
  ])
  expect(historyWindow(nothing, 'Hi')).toEqual([{ role: 'user', content: 'Hi' }])
  expect(historyWindow(nothing, afterAnswers)[0]!.content).toMatch(/^\[host\] All clarification/)
})

test('old turns are folded into the summary once there are more than 20, and the oldest stay', () => {
  const [last] = turns(1)
  expect(withTurns({ summary: 'a', turns: turns(19) }, last!)).toEqual({
    summary: 'a',
    turns: [...turns(19), last],
  })
  const folded = withTurns({ summary: 'a', turns: turns(20) }, last!)
  expect(folded.turns).toEqual([...turns(20).slice(9), last])
  expect(folded.summary.split('\n')).toEqual([
    'a',
    'User: 1',
    'Assistant: 2',
    ...Array(7).fill(expect.anything()),
  ])
  const full = withTurns({ summary: 'x'.repeat(5990), turns: turns(20) }, last!)
  expect(full.summary).toBe(`${'x'.repeat(5990)}\nUser: 1\n…`)
})

test('a reply is remembered by what it proposed', () => {
  const ops: PatchOp[] = [
    { op: 'add', path: ['paths', '/x'], value: {} },
    { op: 'replace', path: ['paths', '/x', 'get'], value: { a: 1 } },
    ...Array<PatchOp>(8).fill({ op: 'remove', path: ['info', 'title'] }),
  ]
  const opsText = `add paths/x; replace paths/x/get = {"a":1}; ${'remove info/title; '.repeat(6)}+2 more`
  expect(appliedDigest(ops)).toBe(`[applied] ${opsText.replace(' = {"a":1}', '')}`)
  const workingTask = { id: 't', type: 'api-edit', mode: 'focused', target: 'GET /x', intent: 'Do' } as const
  expect(
    turnDigest({
      message: ' Done. ',
      workingTask,
      cards: [
        { type: 'patch', summary: 'X', ops, affects: { paths: [], resources: [] } },
        { type: 'question', question: 'Which?', options: [{ label: 'A', value: 'a' }] },
        { type: 'validation', checks: [{ status: 'pass', message: 'fine' }] },
        { type: 'action', title: 'Next', actions: [{ label: 'Docs', route: '/docs' }] },
        { type: 'data-table', columns: [], rows: [] },
        { type: 'scenario-fix', summary: 'Fix', instruction: 'Wait' },
      ],
    }).split('\n'),
  ).toEqual([
    'Done.',
    '[task] focused api-edit GET /x — Do',
    `[patch] X :: ${opsText}`,
    '[question] Which? Options: A=a',
    '[validation] pass: fine',
    '[actions] Next (/docs)',
    '[scenario-fix] Fix :: Wait',
  ])
})
