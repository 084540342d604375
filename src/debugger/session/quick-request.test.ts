// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import { readJournal } from '../../request/draft-journal'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { openDebugSession } from './open-debug-session'
import { journalKeyOf } from './session-target'

test('what is edited of a quick request lies in its record, as long as there is one', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const requests = useScratchRequestStore.getState
  const { id } = requests().addDraft('d', 'http')
  // Read afresh at each call, as the store may put a new record in place of the old.
  const record = () => findScratchRequest(requests(), id)
  const target = { documentId: 'd', scratchId: id }
  // An empty document is enough here: the operation of a quick request is made from its record in
  // the store, not looked up in the paths.
  const session = openDebugSession(target, {})!
  const journal = () => readJournal(journalKeyOf(target))
  onTestFinished(session.end)
  const { setUrl, setBody, setRequestMethod } = session.store.getState()
  setUrl('https://a.example/pets')
  setRequestMethod('PUT')
  // The fake clock passes the delay after which edits are written down.
  vi.advanceTimersByTime(300)
  expect(record()).toMatchObject({ request: { method: 'PUT', url: 'https://a.example/pets' }, saved: false })

  setBody('typed at last')
  session.store.setState({ summary: 'Mine' })
  // The clock hasn't moved since the last edits, so the journal has them before the delayed write.
  expect(journal(), 'what a crash leaves').toMatchObject({ edited: {} })
  expect(session.saveDebug()).toBe(true)
  expect(journal()).toBe(undefined)
  expect(record()).toMatchObject({ title: 'Mine', request: { body: 'typed at last' }, saved: true })

  requests().remove(id)
  setBody('typed on')
  // Gives a delayed write the time to run, which would otherwise bring the record back unnoticed.
  vi.advanceTimersByTime(300)
  expect([record(), session.saveDebug()], 'a deleted one does not come back').toEqual([undefined, false])
  expect(journal(), 'nor what was typed into it').toBe(undefined)
})
