import type { Reply } from '../../program/contract'
import type { Located } from '../../program/values'
import { sendsAway } from '../../sign-in/refusing'

// What stands before handlers in Go refuses people in ways of its own: what it says and does tells more than a status.

/** In Go, guards are mostly made by functions that are called for what they do: `RequireRole("admin")`. */
export function makerOf({ code, scope: { module } }: Located<'function'>): string {
  if (module.language !== 'go') return ''
  for (const one of module.code.body) {
    if (one.is !== 'function' || one.code.line > code.line || one.code.lastLine < code.lastLine) continue
    const { receiver, name } = one.code
    return receiver ? `${receiver.type}.${name}` : name
  }
  return ''
}

/** What a guard of Go says or does to those whom it lets not pass. */
export const turnsAway = new RegExp(`${sendsAway.source}|\\.Abort\\w*\\(`, 'i')

/**
 * `if token == "" { c.Next(); return }`: this one only looks who is there, or only some programs ask for it. That there
 * is nobody to ask, as in `if manager == nil`, happens in tests.
 */
const letsStrangersPass =
  /(?:(?<!(?:manager|service|provider|verifier|store)\s*)==\s*(?:""|0|nil)|!\w*(?:must|enabled?|require|private)\w*)\s*\{\s*(?:return\s+)?(?:\w+\.Next\(\)|next\.ServeHTTP\([^)]*\)|next\(\w+\))/i

/** `if err == nil {`, `if user != nil {`, `if userID > 0 && isGone {`: what follows is about people who said who they are. */
const isSomebody =
  /\bif [^{\n]*(?:\berr\w* == nil|\b(?:user|token|session|claims|account)\w* (?:!= (?:nil|""|0)|> 0)(?: &&[^{|\n]*)?) \{/g

/** Whether a guard refuses nobody but those who said who they are. */
export function isForKnown(words: string): boolean {
  if (letsStrangersPass.test(words)) return true
  let left = words
  for (const { 0: test, index } of words.matchAll(isSomebody)) {
    let [end, depth] = [index + test.length, 1]
    for (; depth > 0 && end < words.length; end++)
      depth += words[end] === '{' ? 1 : words[end] === '}' ? -1 : 0
    left = left.replace(words.slice(index, end), '')
  }
  return left !== words && !turnsAway.test(left)
}

/** Handlers of Go may look who is there, and answer the others as well; whoever signs people in refuses some, too. */
export function isOpenToMost(
  path: string,
  words: string,
  replies: readonly Reply[],
  called: readonly string[],
): boolean {
  if (/\b(?:o?auth2?|log_?in|sign_?in)\b/i.test(path)) return true
  // `SecurityCheck(list)` stands around another one.
  const isGuard = /\bnext(?:\.ServeHTTP)?\(/.test(words) && sendsAway.test(words)
  return (
    !isGuard && !replies.some(({ status }) => status === '401') && !called.some((one) => asksNow.test(one))
  )
}
const asksNow = /(?:require|must|need|ensure)\w*(?:auth|user|log_?in|session)|token_?auth|authenticate$/i
