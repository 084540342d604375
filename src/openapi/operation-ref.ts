import { isKnownMethodName, methodMentionPattern } from './method'
import type { EndpointLocation } from './move-operation'
import { isMethodToken } from './path-item'

/** An operation as people and the assistant name it: "GET /pets". */
export const formatOperationRef = (method: string, path: string): string => `${method.toUpperCase()} ${path}`

export function parseOperationRef(reference: string): EndpointLocation | null {
  const [, method, path] = /^(\S+)\s+(.+)$/.exec(reference.trim()) ?? []
  return isMethodToken(method) && path ? { method: method.toLowerCase(), path } : null
}

const mentions = methodMentionPattern()

/** Chinese, Japanese and Korean sentences go on without a blank: "GET /pets的描述". */
const nextWord = /(?<=[\w}])[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}].*$/u

/** The operations that a text names, and where: "Now change post /pets/{id}." */
export const mentionsIn = (text: string): { ref: string; start: number; end: number }[] =>
  Array.from(text.matchAll(mentions)).flatMap(({ 0: found, 1: method = '', 2: path = '', index }) => {
    if (!isKnownMethodName(method)) return []
    // A full stop or a colon ends the sentence, not the path.
    const named = path.replace(nextWord, '').replace(/(?<=.)[.:]+$/, '')
    const end = index + found.length - (path.length - named.length)
    return [{ ref: formatOperationRef(method, named), start: index, end }]
  })

export const mentionedRefs = (text: string): string[] => mentionsIn(text).map(({ ref }) => ref)

/** Whether both name one operation, in whatever letter case they write its method. */
export const isSameOperation = (one: EndpointLocation | undefined, other: EndpointLocation): boolean =>
  one?.path === other.path && one.method.toLowerCase() === other.method.toLowerCase()
