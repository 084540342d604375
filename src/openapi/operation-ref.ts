import { isKnownMethodName, methodMentionPattern } from './method'
import type { EndpointLocation } from './move-operation'
import { isMethodToken } from './path-item'

/** An operation as people and the assistant name it: "GET /pets". */
export const formatOperationRef = (method: string, path: string): string => `${method.toUpperCase()} ${path}`

export function parseOperationRef(reference: string): EndpointLocation | null {
  const [, method, path] = /^(\S+)\s+(.+)$/.exec(reference.trim()) ?? []
  return isMethodToken(method) && path ? { method: method.toLowerCase(), path } : null
}

/** The operations that a text names: "Now change post /pets/{id}." */
export const mentionedRefs = (text: string): string[] =>
  Array.from(text.matchAll(methodMentionPattern())).flatMap(([, method, path]) =>
    // A full stop ends the sentence, not the path.
    isKnownMethodName(method!) ? [formatOperationRef(method!, path!.replace(/(?<=.)\.+$/, ''))] : [],
  )

/** Whether both name one operation, in whatever letter case they write its method. */
export const isSameOperation = (one: EndpointLocation | undefined, other: EndpointLocation): boolean =>
  one?.path === other.path && one.method.toLowerCase() === other.method.toLowerCase()
