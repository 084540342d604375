import { isMethodToken } from './path-item'

/** What a user may pick from where a method is chosen. */
export const HTTP_METHODS = [
  'GET',
  'POST',
  'PUT',
  'PATCH',
  'DELETE',
  'HEAD',
  'OPTIONS',
  'TRACE',
  'CONNECT',
  'QUERY',
  'COPY',
  'LINK',
  'UNLINK',
  'PURGE',
  'LOCK',
  'UNLOCK',
  'PROPFIND',
  'PROPPATCH',
  'MKCOL',
  'MOVE',
  'REPORT',
  'SEARCH',
  'ACL',
  'BIND',
  'UNBIND',
  'REBIND',
  'CHECKIN',
  'CHECKOUT',
  'UNCHECKOUT',
  'VERSION-CONTROL',
  'UPDATE',
  'LABEL',
  'MERGE',
  'BASELINE-CONTROL',
  'MKACTIVITY',
  'MKCALENDAR',
  'MKREDIRECTREF',
  'UPDATEREDIRECTREF',
  'ORDERPATCH',
  'MKWORKSPACE',
  'VIEW',
] as const

const knownMethods: ReadonlySet<string> = new Set(HTTP_METHODS)

const methodLabels: Record<string, string> = {
  delete: 'DEL',
  patch: 'PAT',
  options: 'OPT',
  connect: 'CON',
  trace: 'TRC',
}

const protocolLabels: Record<string, string> = {
  websocket: 'WS',
  graphql: 'GQL',
  grpc: 'gRPC',
  mcp: 'MCP',
}

const label = (labels: Record<string, string>, name: string): string =>
  Object.hasOwn(labels, name) ? labels[name]! : name.slice(0, 4).toUpperCase()

export const methodBadge = (method: string): string => label(methodLabels, method.trim().toLowerCase())

export function protocolBadge(protocol: string, method = 'GET'): string {
  const name = protocol.trim().toLowerCase()
  return name === 'http' || name === 'sse' ? methodBadge(method) : label(protocolLabels, name)
}

/** Upper-case words count as methods of their own ("FOO"), others only when they are well known ("get"). */
export const isKnownMethodName = (text: string): boolean =>
  isMethodToken(text) && (text === text.toUpperCase() || knownMethods.has(text.toUpperCase()))

/**
 * Finds "METHOD /path" in free text: group 1 is any token (test it with `isKnownMethodName`), group 2 the path.
 * The path ends at white space, quotes, closing brackets and the punctuation of Latin and Chinese sentences.
 * No method is longer than 64 characters, and looking for longer ones takes minutes in a percent-encoded picture.
 */
export const methodMentionPattern = (): RegExp =>
  /\b([\w!#$%&'*+.^`|~-]{1,64})\s+(\/[^\s,;!?)\]<>"'`\uFF0C\u3002\uFF1B\uFF1A\uFF01\uFF1F\u3001\uFF09\u201C\u201D\u2018\u2019]*)/g
