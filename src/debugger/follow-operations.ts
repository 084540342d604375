import { inSteps } from '../base/steps'
import { findOperationNode, getActiveSpec, onActiveSpec } from '../documents/active-document/active-spec'
import { documentRecords } from '../documents/records/document-records'
import { recordKey } from '../documents/records/record-store'
import { operationAuthKey, readStoredAuth, storeAuth } from '../documents/requests/auth-storage'
import {
  forgetDebugDraft,
  moveDebugDraft,
  movedDraft,
  readDebugDraft,
} from '../documents/requests/debug-drafts'
import { moveNamedRequests, readNamedRequests } from '../documents/requests/named-requests'
import type { OpenApiDocument } from '../openapi/document'
import type { EndpointLocation } from '../openapi/move-operation'
import { markOf, movedOperations, type OperationMark } from '../openapi/moved-operations'
import { findOperation } from '../openapi/reading/operations'
import { sameValue } from '../openapi/text/same-value'
import { clearJournal, readJournal, writeJournal } from '../request/draft-journal'
import { moveDebugSession } from './session/session-registry'
import { journalKeyOf } from './session/session-target'
import { tabActions, tabsOf } from './tabs/workspace-tabs'

/**
 * What is kept for an operation goes where that goes, whoever changes its path: somebody who types, a colleague, another
 * branch. Answers how to stop.
 */
export function followOperations(documentId: string): () => void {
  const key = recordKey(documentId, 'operations')
  const known = () => (documentRecords.get(key) as OperationMark[] | undefined) ?? []
  /** The document that all is kept for. */
  let last: OpenApiDocument | undefined
  let isFollowing = false

  function keep(marks: readonly OperationMark[]) {
    if (!sameValue(marks, known())) documentRecords.keep(key, marks)
  }

  /** By these the operations are found again, also with the next start. One that is gone is known by what it was. */
  function note() {
    if (!last) return
    const marks = new Map(known().map((mark) => [nameOf(mark), mark]))
    for (const place of placesWithBelongings(documentId)) {
      const mark = markOf(last, place)
      if (mark) marks.set(nameOf(place), mark)
    }
    keep([...marks.values()])
  }

  async function follow() {
    // Operations may stand in other files.
    const { whole: document, documentId: shownId, isBroken } = getActiveSpec()
    if (isFollowing || isBroken || !document || document === last || shownId !== documentId) return
    isFollowing = true
    try {
      await moveAll(document)
    } finally {
      isFollowing = false
    }
    // Somebody has typed on meanwhile.
    void follow()
  }

  async function moveAll(document: OpenApiDocument) {
    note()
    const marks = known()
    const before = last
    last = document
    const wasThere = (place: EndpointLocation) =>
      marks.some((mark) => nameOf(mark) === nameOf(place)) || findOperation(before, place) !== undefined
    const moved = await inSteps(movedOperations(marks, document, wasThere))
    for (const [from, to] of moved) moveBelongings(documentId, document, from, to)
    keep(marks.filter((mark) => !moved.some(([from]) => from === mark)))
    // Operations may have gone since the tabs were stored. Later on a tab outlives its operation: somebody may be typing.
    if (!before) tabActions(documentId).closeLost(document)
    note()
  }

  // Whatever is kept for an operation was made in its tab.
  const ends = [onActiveSpec(() => void follow()), tabsOf(documentId).subscribe(note)]
  void follow()
  return () => {
    for (const end of ends) end()
  }
}

const nameOf = ({ path, method }: EndpointLocation): string => `${method.toUpperCase()} ${path}`

/** All operations for which something is kept, or open. */
function placesWithBelongings(documentId: string): EndpointLocation[] {
  const names = (['request', 'named'] as const).flatMap((kind) => [
    ...documentRecords.all(documentId, kind).keys(),
  ])
  const keys = (['edited', 'auth'] as const).flatMap((kind) => [
    ...documentRecords.all(documentId, kind).keys(),
  ])
  const tabs = tabsOf(documentId).getState().tabs
  return [
    ...names.map((name) => ({
      method: name.slice(0, name.indexOf(' ')),
      path: name.slice(name.indexOf(' ') + 1),
    })),
    // "/pets:get"; those of quick requests and of sign-ins begin otherwise.
    ...keys
      .filter((key) => key.startsWith('/'))
      .map((key) => ({
        path: key.slice(0, key.lastIndexOf(':')),
        method: key.slice(key.lastIndexOf(':') + 1),
      })),
    ...tabs.flatMap(({ node }) => {
      const { path, method } = node?.metadata ?? {}
      return path !== undefined && method ? [{ path, method }] : []
    }),
  ]
}

/** Where something is kept already, nothing takes its place. */
function moveBelongings(
  documentId: string,
  document: OpenApiDocument,
  from: EndpointLocation,
  to: EndpointLocation,
): void {
  if (readDebugDraft(documentId, from.path, from.method) && !readDebugDraft(documentId, to.path, to.method)) {
    moveDebugDraft(documentId, from, to)
    forgetDebugDraft(documentId, from.path, from.method)
  }
  if (readNamedRequests(documentId, to).length === 0) moveNamedRequests(documentId, from, to)
  const auth = readStoredAuth(operationAuthKey(documentId, from))
  if (auth && !readStoredAuth(operationAuthKey(documentId, to)))
    storeAuth(operationAuthKey(documentId, to), auth)
  const [oldJournal, newJournal] = [from, to].map((place) => journalKeyOf({ documentId, ...place })) as [
    string,
    string,
  ]
  const edits = readJournal(oldJournal)
  if (edits && !readJournal(newJournal)) {
    const { saved, edited } = edits
    writeJournal(newJournal, { saved: movedDraft(saved, from, to), edited: movedDraft(edited, from, to) })
    clearJournal(oldJournal)
  }
  moveDebugSession(documentId, from, to)
  const tab = tabsOf(documentId)
    .getState()
    .tabs.find(
      ({ node }) => node?.metadata?.path === from.path && node.metadata.method === from.method.toLowerCase(),
    )
  const node = findOperationNode(document, to)
  if (tab?.node && node) tabActions(documentId).retargetNode(tab.node, node)
}
