/*
 * Runs a batch review against a fake client to pin down when an earlier answer is reused, and
 * reads answers directly to see which lines they may speak of. The cache belongs to the module and
 * outlives a single call, so the first test depends on the order of its calls.
 */
import { expect, test, vi } from 'vitest'
import type { AiChatClient } from '../../ai/model/chat-client'
import { readFindings } from '../model/read-findings'
import { change, snapshotOf, workspaceOf } from '../model/test/records'
import { reviewBatch } from './review-batch'

test('the same lines are judged once for each model and language, and again where that has failed', async () => {
  const snapshot = snapshotOf({ 'a.ts': 'one\n' })
  const workspace = workspaceOf(snapshot, [change('a.ts', '', 'one\n')])
  const batch = [{ path: 'a.ts', side: 'new' as const, from: 1, to: 1, hunk: 0 }]
  const requestContent = vi.fn(async () => ({ content: '{"findings": []}', finishReason: 'stop' }))
  const review = (model: string, language: string, revision = '1') =>
    reviewBatch(snapshot, { ...workspace, revision }, batch, {
      client: { config: { model }, requestContent } as unknown as AiChatClient,
      language,
      signal: new AbortController().signal,
    })
  // A failed request leaves nothing in the cache, so the first round of the loop has to ask again
  // for the same model and language.
  requestContent.mockRejectedValueOnce(new Error('It failed.'))
  await expect(review('small', 'en')).rejects.toThrow()
  for (const [model, language] of Object.entries({ small: 'en', large: 'en', largest: 'de' })) {
    requestContent.mockClear()
    await review(model, language)
    // Another revision alone still finds the cached answer.
    await review(model, language, '2')
    expect(requestContent, model).toHaveBeenCalledOnce()
  }
  await review('small', 'de')
  // One call is left from the last round of the loop, and the new pair of model and language adds
  // the second.
  expect(requestContent).toHaveBeenCalledTimes(2)
})

test('what is said of changed lines that another batch has is not taken', () => {
  const workspace = workspaceOf(snapshotOf({}), [change('a.ts', '', 'one\ntwo\n')])
  const texts = { title: 't', evidence: 'e', recommendation: 'r', category: 'c', confidence: 'high' }
  const read = (line: number) => {
    const found = { path: 'a.ts', side: 'new', line, priority: 'P1', ...texts }
    const batch = [{ path: 'a.ts', side: 'new' as const, from: 1, to: 1, hunk: 0 }]
    return readFindings(JSON.stringify({ findings: [found] }), workspace, batch)
  }
  expect(read(1)).toMatchObject([{ line: 1 }])
  expect(() => read(2)).toThrow('invalid review')
})
