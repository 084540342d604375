// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { holdEdit } from '../../base/held-edits'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { openDebugSession } from '../session/open-debug-session'
import { closeDebugSession } from '../session/session-registry'
import { sessionKeyOf } from '../session/session-target'
import { isTouched, isUnsaved } from './unsaved'

test.each(PROTOCOLS)(
  'a new %s request can be saved, but is worth a question only once somebody has worked on it',
  (protocol) => {
    // Each call adds a draft of its own, so the second one starts without the changed address of
    // the first.
    const open = () => {
      const target = {
        documentId: 'd',
        scratchId: useScratchRequestStore.getState().addDraft('d', protocol).id,
      }
      return { target, ...openDebugSession(target, {})! }
    }
    const { target, store, flushDraft } = open()
    // The session writes down what it has made of the request.
    flushDraft()
    // Unsaved because it was never saved, yet untouched: its draft isn't dirty, and no credentials
    // are stored for it.
    expect([isUnsaved(target), isTouched(target)]).toEqual([true, false])
    store.getState().setUrl((url) => `${url}/pets`)
    expect(isTouched(target)).toBe(true)

    const other = open()
    // Credentials don't count as an edit. They make the request touched only because it was never
    // saved.
    other.store.getState().setAuth({ type: 'bearer', token: 't' })
    expect(isTouched(other.target)).toBe(true)
  },
)

test('what an editor still holds is an edit, and so is one of the last time that nobody has looked at since', () => {
  const { id: scratchId } = useScratchRequestStore.getState().add('d', 'http')
  const target = { documentId: 'd', scratchId }
  const { store, flushDraft } = openDebugSession(target, {})!
  flushDraft()
  expect(isTouched(target)).toBe(false)
  // Plays an editor whose text hasn't reached the store. `isTouched` flushes held edits before it
  // looks, which runs this callback; it releases itself first.
  const release = holdEdit(() => {
    release()
    store.setState({ body: '{"name": "Tom"}' })
  })
  expect(isTouched(target)).toBe(true)
  // With the session closed, the answer has to come from the journal.
  closeDebugSession(sessionKeyOf(target))
  expect(isTouched(target)).toBe(true)
})
