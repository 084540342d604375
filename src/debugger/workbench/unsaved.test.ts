// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { useScratchRequestStore } from '../../request/scratch-request-store'
import { openDebugSession } from '../session/open-debug-session'
import { isTouched, isUnsaved } from './unsaved'

test.each(PROTOCOLS)(
  'a new %s request can be saved, but is worth a question only once somebody has worked on it',
  (protocol) => {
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
    expect([isUnsaved(target), isTouched(target)]).toEqual([true, false])
    store.getState().setUrl((url) => `${url}/pets`)
    expect(isTouched(target)).toBe(true)

    const other = open()
    other.store.getState().setAuth({ type: 'bearer', token: 't' })
    expect(isTouched(other.target)).toBe(true)
  },
)
