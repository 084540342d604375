// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from 'vitest'
import { findScratchRequest, useScratchRequestStore } from '../../request/scratch-request-store'
import { openDebugSession } from './open-debug-session'

test('what is edited of a quick request lies in its record, as long as there is one', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const requests = useScratchRequestStore.getState
  const { id } = requests().addDraft('d', 'http')
  const record = () => findScratchRequest(requests(), id)
  const session = openDebugSession({ documentId: 'd', scratchId: id }, {})!
  onTestFinished(session.end)
  const { setUrl, setBody, setRequestMethod } = session.store.getState()
  setUrl('https://a.example/pets')
  setRequestMethod('PUT')
  vi.advanceTimersByTime(300)
  expect(record()).toMatchObject({ request: { method: 'PUT', url: 'https://a.example/pets' }, saved: false })

  setBody('typed at last')
  session.store.setState({ summary: 'Mine' })
  expect(session.saveDebug()).toBe(true)
  expect(record()).toMatchObject({ title: 'Mine', request: { body: 'typed at last' }, saved: true })

  requests().remove(id)
  setBody('typed on')
  vi.advanceTimersByTime(300)
  expect([record(), session.saveDebug()], 'a deleted one does not come back').toEqual([undefined, false])
})
