import type { Parameter } from '../../openapi/document'
import { parameterKey } from '../../openapi/reading/operations'
import { sameValue } from '../../openapi/text/same-value'
import type { MessageGroup } from './message-group'

/** What a document says of a request, as far as the request follows it: the rest is the user's own. */
export interface DocumentedRequest {
  summary: string
  method: string
  body: string
  bodyType: string
  parameters: Parameter[]
}

const isSame = (a: unknown, b: unknown) => sameValue(a, b, false)

/**
 * An edited request after its document has changed: what nobody has edited is what the document says now.
 *
 * @param before what the document said when the request was edited or saved; requests saved long ago don't tell
 */
export function followDocument(
  edited: Partial<DocumentedRequest>,
  before: Partial<DocumentedRequest> | undefined,
  now: DocumentedRequest,
): DocumentedRequest {
  const { summary, method, body, bodyType, parameters } = edited
  const isOwn = (name: 'summary' | 'method') => edited[name] !== undefined && edited[name] !== before?.[name]
  // A text means nothing without its type.
  const hasOwnBody = body !== undefined && !(body === before?.body && bodyType === before.bodyType)
  return {
    summary: isOwn('summary') ? summary! : now.summary,
    method: isOwn('method') ? method! : now.method,
    body: hasOwnBody ? body : now.body,
    bodyType: hasOwnBody ? (bodyType ?? now.bodyType) : now.bodyType,
    parameters: parameters ? mergeParameters(parameters, before?.parameters, now.parameters) : now.parameters,
  }
}

/** Each member by itself: what the user has not touched is what the document says now. */
export function followMembers<Members extends object>(
  edited: Members,
  before: Partial<Members>,
  now: Partial<Members>,
): Members {
  const names = Object.keys({ ...edited, ...now }) as (keyof Members)[]
  const followed = names.map((name) => [name, (isSame(edited[name], before[name]) ? now : edited)[name]])
  return Object.fromEntries(followed.filter(([, value]) => value !== undefined))
}

/** Messages are the same by their ids. */
export function followMessages(
  edited: readonly MessageGroup[],
  before: readonly MessageGroup[],
  now: readonly MessageGroup[],
): MessageGroup[] {
  const find = (list: readonly MessageGroup[], id: string) => list.find((message) => message.id === id)
  const kept = edited.flatMap((message) => {
    const [old, theirs] = [find(before, message.id), find(now, message.id)]
    if (!old) return [message]
    if (theirs) return [followMembers(message, old, theirs)]
    return isSame(message, old) ? [] : [message]
  })
  const added = now.filter(({ id }) => !find(edited, id) && !find(before, id))
  const messages = [...kept, ...added]
  // A request has one message at least.
  return messages.length > 0 ? messages : [...edited]
}

/** By place and name: who adds, changes or removes one parameter has nothing against what others do to the rest. */
export function mergeParameters(
  edited: readonly Parameter[],
  before: readonly Parameter[] | undefined,
  now: readonly Parameter[],
): Parameter[] {
  const find = (list: readonly Parameter[] | undefined, wanted: Parameter) =>
    list?.find((parameter) => parameterKey(parameter) === parameterKey(wanted))
  const kept = edited.flatMap((parameter) => {
    const theirs = find(now, parameter)
    const isUntouched = isSame(parameter, find(before, parameter))
    if (!isUntouched) return [parameter]
    return theirs ? [theirs] : []
  })
  const added = now.filter((parameter) => !find(edited, parameter) && !find(before, parameter))
  return [...kept, ...added]
}
