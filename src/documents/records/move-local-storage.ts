import { isRecord, type JsonObject } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { sanitizeStoredAuth } from '../../request/model/auth/stored-auth'
import type { ScratchRequest } from '../../request/model/scratch-request'
import { type RecordStore, recordKey } from './record-store'

const lists = {
  quick: 'korrindal.scratch.v1',
  designs: 'korrindal:data-model-designs:v1',
  conversations: 'korrindal.conversations.v1',
  sessions: 'korrindal.chat.sessions.v1',
  published: 'korrindal.cloud.documents',
}
const savedRequest = 'korrindal.debug.v1:'
const signIn = 'korrindal.auth:'

/**
 * Earlier versions kept quick requests, saved requests, designs and the order of conversations in local storage. It may
 * be full, so nothing is written there, and it is emptied only when all of it has arrived.
 */
export async function moveLocalStorage(storage: Storage, records: RecordStore): Promise<void> {
  const changes = new Map<string, unknown>()
  const moved: string[] = []
  const take = (key: string, keep: (value: unknown) => void) => {
    const value = tryJson(storage.getItem(key) ?? '')
    // What can't be read stays.
    if (value === undefined) return
    keep(value)
    moved.push(key)
  }

  const documentOf = new Map<string, string>()
  take(lists.quick, (stored) => {
    for (const request of quickRequests(stored)) {
      documentOf.set(request.id, request.documentId)
      changes.set(recordKey(request.documentId, 'quick', request.id), request)
    }
  })
  take(lists.designs, (stored) => {
    for (const [key, design] of designs(stored)) {
      const [documentId = '', dialect] = key.split(':')
      changes.set(recordKey(documentId, 'design', dialect), design)
    }
  })
  take(lists.conversations, (stored) => {
    for (const [documentId, conversations] of entriesOf(stateOf(stored).documents))
      changes.set(recordKey(documentId, 'conversations'), conversations)
  })
  take(lists.sessions, (sessions) => {
    for (const [id, session] of entriesOf(sessions))
      changes.set(recordKey(id.split(':')[0]!, 'conversation', id), session)
  })
  take(lists.published, (links) => {
    for (const [documentId, link] of entriesOf(links)) changes.set(recordKey(documentId, 'published'), link)
  })
  for (const key of Object.keys(storage)) {
    if (key.startsWith(savedRequest)) {
      const [documentId, path, method] = (tryJson(key.slice(savedRequest.length)) ?? []) as string[]
      if (documentId)
        take(key, (draft) => changes.set(recordKey(documentId, 'request', `${method} ${path}`), draft))
    } else if (key.startsWith(signIn)) {
      // "<document>:<request>", or "scratch:scratch:<id>" of a quick one.
      const [, first = '', name = ''] = /^([^:]*):(.*)$/s.exec(key.slice(signIn.length)) ?? []
      const documentId = first === 'scratch' ? documentOf.get(name.replace('scratch:', '')) : first
      take(key, (auth) => {
        // The first ones held more than may lie anywhere.
        if (documentId) changes.set(recordKey(documentId, 'auth', name), sanitizeStoredAuth(auth))
      })
    }
  }
  if (moved.length === 0) return
  await records.bring(changes)
  for (const key of moved) storage.removeItem(key)
}

const stateOf = (stored: unknown): JsonObject => {
  const state = isRecord(stored) ? stored.state : undefined
  return isRecord(state) ? state : {}
}
const entriesOf = (value: unknown): [string, unknown][] => (isRecord(value) ? Object.entries(value) : [])
const versionOf = (stored: unknown) => Number((isRecord(stored) && stored.version) || 0)

function quickRequests(stored: unknown): ScratchRequest[] {
  const { byDocument, drafts } = stateOf(stored)
  const requestsIn = (lists: unknown) =>
    entriesOf(lists).flatMap(([, requests]) => requests as ScratchRequest[])
  // The first version kept no drafts.
  const isSaved = (saved?: boolean) => versionOf(stored) < 2 || (saved ?? true)
  return [
    ...requestsIn(byDocument).map((each) => ({ ...each, saved: isSaved(each.saved) })),
    ...requestsIn(drafts),
  ]
}

function designs(stored: unknown): [string, unknown][] {
  const { designs, unreadable } = stateOf(stored)
  // The first version could not design by itself.
  const withoutAutomatic = (design: unknown) =>
    versionOf(stored) < 2 && isRecord(design) ? { ...design, autoUpdate: false } : design
  return [...entriesOf(unreadable), ...entriesOf(designs)].map(([key, design]) => [
    key,
    withoutAutomatic(design),
  ])
}
