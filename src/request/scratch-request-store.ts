import { create } from 'zustand'
import { newId } from '../base/id'
import { i18n } from '../locales/i18n'
import type { Protocol } from '../openapi/operation-protocol'
import { keepQuickRequests } from './keep-quick-requests'
import { placeLateRequests } from './late-requests'
import type { MessageGroup } from './model/message-group'
import type { SavedDebugRequest } from './model/saved-debug-request'
import {
  createScratchRequest,
  type RequestLists,
  type ScratchRequest,
  type ScratchRequests,
} from './model/scratch-request'

export interface ScratchRequestStore extends ScratchRequests {
  add: (documentId: string, protocol: Protocol) => ScratchRequest
  addDraft: (documentId: string, protocol: Protocol) => ScratchRequest
  addExisting: (documentId: string, request: ScratchRequest) => void
  update: (id: string, patch: Partial<Omit<ScratchRequest, 'id' | 'documentId' | 'saved'>>) => void
  updateRequest: (id: string, patch: Partial<SavedDebugRequest>) => void
  setMessages: (id: string, messages: MessageGroup[]) => void
  saveDraft: (id: string) => ScratchRequest | null
  remove: (id: string) => void
  duplicate: (documentId: string, id: string) => ScratchRequest | null
  clearDocument: (documentId: string) => void
}

const findIn = (lists: RequestLists, id: string): ScratchRequest | undefined =>
  Object.values(lists)
    .flat()
    .find((request) => request.id === id)

export const findScratchRequest = (
  { drafts, byDocument }: ScratchRequests,
  id: string,
): ScratchRequest | undefined => findIn(drafts, id) ?? findIn(byDocument, id)

const changeList = (
  lists: RequestLists,
  documentId: string,
  change: (requests: ScratchRequest[]) => ScratchRequest[],
): RequestLists => ({ ...lists, [documentId]: change(lists[documentId] ?? []) })

const withoutDocument = (lists: RequestLists, documentId: string): RequestLists => {
  const { [documentId]: _, ...others } = lists
  return others
}

function newRequest(documentId: string, protocol: Protocol): ScratchRequest {
  return createScratchRequest(documentId, protocol, {
    labels: { summary: i18n.t(`debug.newOperation.${protocol}`), messageName: i18n.t('debug.newMessage') },
  })
}

export const useScratchRequestStore = create<ScratchRequestStore>()((set, get) => {
  /** Changes the list that the request stands in, or belongs into. */
  const setList = (
    { documentId, saved }: ScratchRequest,
    change: (requests: ScratchRequest[]) => ScratchRequest[],
  ) => {
    const kind = saved ? 'byDocument' : 'drafts'
    set((state) => ({ [kind]: changeList(state[kind], documentId, change) }))
  }
  const put = (request: ScratchRequest): ScratchRequest => {
    setList(request, (requests) => [...requests, request])
    return request
  }
  const change = (id: string, patchFor: (request: ScratchRequest) => Partial<ScratchRequest>) => {
    const found = findScratchRequest(get(), id)
    if (!found) return
    const changed = { ...found, ...patchFor(found), updatedAt: Date.now() }
    setList(found, (requests) => requests.map((request) => (request === found ? changed : request)))
  }

  return {
    byDocument: {},
    drafts: {},
    add: (documentId, protocol) => put({ ...newRequest(documentId, protocol), saved: true }),
    addDraft: (documentId, protocol) => put(newRequest(documentId, protocol)),
    addExisting: (documentId, request) => {
      if (!findScratchRequest(get(), request.id)) put({ ...request, documentId, saved: true })
    },
    update: (id, patch) => change(id, () => patch),
    updateRequest: (id, patch) => change(id, ({ request }) => ({ request: { ...request, ...patch } })),
    setMessages: (id, messages) => change(id, () => ({ messages })),
    saveDraft: (id) => {
      const found = findScratchRequest(get(), id)
      if (!found || found.saved) return found ?? null
      const saved = { ...found, saved: true, updatedAt: Date.now() }
      // In one step: nobody may find it missing.
      set(({ drafts, byDocument }) => ({
        drafts: changeList(drafts, found.documentId, (requests) => requests.filter((each) => each !== found)),
        byDocument: changeList(byDocument, found.documentId, (requests) => [...requests, saved]),
      }))
      return saved
    },
    remove: (id) => {
      const found = findScratchRequest(get(), id)
      if (found) setList(found, (requests) => requests.filter((request) => request !== found))
    },
    duplicate: (documentId, id) => {
      const found = findScratchRequest(get(), id)
      if (found?.documentId !== documentId) return null
      const title = i18n.t('debug.copyOf', { name: found.title })
      const copy = structuredClone(found)
      const now = Date.now()
      // The title follows the operation's summary on the next edit.
      copy.operation.summary = title
      return put({ ...copy, id: newId(), title, createdAt: now, updatedAt: now })
    },
    clearDocument: (documentId) =>
      set(({ byDocument, drafts }) => ({
        byDocument: withoutDocument(byDocument, documentId),
        drafts: withoutDocument(drafts, documentId),
      })),
  }
})

keepQuickRequests(useScratchRequestStore)
placeLateRequests(useScratchRequestStore)
