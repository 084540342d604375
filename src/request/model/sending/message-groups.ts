/*
 * Turns an untyped list of messages into groups with bounded sizes and distinct ids, and finds the
 * selected one. Entries that can't be read as a message are dropped, and the rest are repaired
 * field by field instead of being refused.
 */
import { newId } from '../../../base/id'
import { isRecord, textOf } from '../../../base/record'
import type { Schema } from '../../../openapi/document'
import { type MessageGroup, writtenMessage } from '../message-group'
import type { RequestState } from './request-state'

const mostGroups = 100
const longestName = 120
const longestBody = 1024 * 1024
export const longestReply = 64 * 1024

/**
 * Falls back to the first group when the selected id is gone; undefined only for an empty list.
 */
export const selectedMessageGroup = ({
  messageGroups,
  selectedMessage,
}: Pick<RequestState, 'messageGroups' | 'selectedMessage'>): MessageGroup | undefined =>
  messageGroups.find(({ id }) => id === selectedMessage) ?? messageGroups[0]

/** Messages as a document or an earlier session left them: anything may stand there. */
export function normalizeMessageGroups(list: unknown): MessageGroup[] {
  if (!Array.isArray(list)) return []
  const ids = new Set<string>()
  // The cut comes before the filter, so unreadable entries count towards the hundred.
  return list
    .slice(0, mostGroups)
    .map(writtenMessage)
    .filter((group) => group !== undefined)
    .map((group, index) => {
      // The first group to use an id keeps it; a later duplicate gets a fresh one, since selection
      // goes by id.
      const isOwn = typeof group.id === 'string' && group.id !== '' && !ids.has(group.id)
      const id = isOwn ? textOf(group.id) : freshId(index, ids)
      ids.add(id)
      return {
        id,
        ...(typeof group.description === 'string' && { description: group.description }),
        ...(isSchema(group.requestSchema) && { requestSchema: group.requestSchema }),
        ...(isSchema(group.responseSchema) && { responseSchema: group.responseSchema }),
        name: (textOf(group.name) || 'Message').slice(0, longestName),
        type: group.type === 'json' || group.type === 'binary' ? group.type : 'text',
        body: bodyText(group.body).slice(0, longestBody),
        ...(typeof group.response === 'string' && { response: group.response.slice(0, longestReply) }),
      }
    })
}

/** The same for the same list, so that reading a document twice makes no difference. */
function freshId(index: number, taken: ReadonlySet<string>): string {
  // Counts the groups that are left: in ["hello", null, {…}] the object becomes "message-2". If an
  // earlier group already has that id, newId() takes over.
  const id = `message-${index + 1}`
  return taken.has(id) ? newId() : id
}

const isSchema = (value: unknown): value is Schema => typeof value === 'boolean' || isRecord(value)

/** People write the body of a JSON message as YAML, too. */
const bodyText = (body: unknown): string =>
  typeof body === 'object' && body !== null ? JSON.stringify(body, null, 2) : String(body || '')
