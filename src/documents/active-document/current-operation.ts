import { createStore } from 'zustand'
import { ownMember } from '../../openapi/document'
import type { EndpointLocation } from '../../openapi/move-operation'
import { isSameOperation } from '../../openapi/operation-ref'
import { findOperation, operationKeys } from '../../openapi/reading/operations'
import { goTo } from '../../platform/navigation'
import { useDocumentStore } from '../use-document-store'
import { getActiveSpec } from './active-spec'
import { showInText } from './document-problems'
import { textFault } from './text-fault'

/** What the user reads, designs or tests, of the document in front: each tool opens with it. */
const store = createStore<{ documentId: string | null; place?: EndpointLocation | undefined }>(() => ({
  documentId: null,
}))

export function currentOperation(): EndpointLocation | undefined {
  const { documentId, place } = store.getState()
  return documentId === useDocumentStore.getState().activeId ? place : undefined
}

/** Without a place: something else is in front, such as a quick request. */
export function lookAt(place: EndpointLocation | undefined): void {
  if (place && isSameOperation(currentOperation(), place)) return
  store.setState({
    documentId: useDocumentStore.getState().activeId,
    place: place && { path: place.path, method: place.method },
  })
}

/** Without a place: what describes the whole API. */
export function openInText(place?: EndpointLocation): void {
  const { document } = getActiveSpec()
  const found = place && findOperation(document, place)
  // Of an operation in another file the text has its path.
  const keys = found
    ? operationKeys(document, found)
    : place && ownMember(document?.paths, place.path) !== undefined && ['paths', place.path]
  if (keys) lookAt(place)
  showInText(keys || (textFault() ?? ['info']))
}

interface AskedTest {
  place: EndpointLocation
  /** The request goes where the chosen environment leads, whatever its own choice was. */
  inEnvironment: boolean
}

/** What somebody wants to test, until its request is shown. */
let asked: AskedTest | undefined

export function openInTest(place: EndpointLocation, inEnvironment = false): void {
  lookAt(place)
  asked = { place, inEnvironment }
  goTo('/test')
}

/** Tells once, whoever shows the request of an operation, how it was asked for. */
export function askedTest(place: EndpointLocation): AskedTest | undefined {
  if (!asked || !isSameOperation(asked.place, place)) return undefined
  const found = asked
  asked = undefined
  return found
}
