// @vitest-environment jsdom
import { expect, onTestFinished, test } from 'vitest'
import { readJournal } from '../../request/draft-journal'
import { openDebugSession } from './open-debug-session'
import { journalKeyOf } from './session-target'

test('what was edited goes with an operation that moves, and waits for no other at its old place', () => {
  const from = { documentId: 'd', path: '/pets', method: 'post' }
  const to = { documentId: 'd', path: '/animals', method: 'post' }
  const document = { servers: [{ url: 'https://a.test' }], paths: { '/pets': { post: {} } } }
  const session = openDebugSession(from, document)!
  onTestFinished(session.end)
  session.store.getState().setBody('typed')
  session.flushDraft()
  const journal = () => [from, to].map((target) => readJournal(journalKeyOf(target)) !== undefined)
  expect(journal()).toEqual([true, false])
  session.move(to)
  expect(journal()).toEqual([false, true])
})
