import type { EndpointLocation } from './move-operation'
import { isMethodToken } from './path-item'

/** An operation as people and the assistant name it: "GET /pets". */
export const formatOperationRef = (method: string, path: string): string => `${method.toUpperCase()} ${path}`

export function parseOperationRef(reference: string): EndpointLocation | null {
  const [, method, path] = /^(\S+)\s+(.+)$/.exec(reference.trim()) ?? []
  return isMethodToken(method) && path ? { method: method.toLowerCase(), path } : null
}

/** Whether both name one operation, in whatever letter case they write its method. */
export const isSameOperation = (one: EndpointLocation | undefined, other: EndpointLocation): boolean =>
  one?.path === other.path && one.method.toLowerCase() === other.method.toLowerCase()
