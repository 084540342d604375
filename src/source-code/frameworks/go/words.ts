import type { Tracing } from '../../program/natives'
import type { Located } from '../../program/values'
import { refusal } from '../../sign-in/refusing'

// How programs in Go speak of people, and of refusing them.

/** What is looked up by such a name shows who sends a request. */
export const showsWho =
  /auth(?!or(?!i[sz]))|token|jwt|session|\bsid\b|user|\buid|claims|account|identity|principal|permission|api[-_]?key|(?<!idempotency|cache)-key\b|bearer/i
/** A token of a form is for that, and one that only brings the next is for nothing else. */
export const isForOthers = /[cx]srf|refresh|\bstate_|oauth_?state/i

/** Words of a refusal: a sign-in or a permission is missing. */
export const saysWhy = new RegExp(`${refusal.source}|no_?(?:token|session|auth|user)\\b|not_?logged`, 'i')
/** `http.Redirect(w, r, "/login", 302)` */
export const leadsToSignIn =
  /redirect\w*(?:log|sign)_?in|(?:log|sign)_?in\w*redirect|"name":"\w*redirect\w*"[^\n]*"value":"[^"]*(?:log|sign)[-_]?in\b/i
const saysError =
  /"(?:name|value)":(?:[45]\d\d\b|"(?:err\w*|\w*(?:Error|Bad|Invalid|Abort|Fail|NotFound|Conflict|Missing)\w*)")/i
export const isError = (said: string) =>
  saysWhy.test(said) || leadsToSignIn.test(said) || saysError.test(said)

/** Whether a function speaks of refusing people, whatever it does. */
export function speaksOfRefusal(tracer: Tracing, one: Located<'function'>): boolean {
  const source = sourceOf(tracer, one)
  return saysWhy.test(source) || leadsToSignIn.test(source)
}

/** Whether it speaks of people who have signed in. */
export const speaksOfPeople = (tracer: Tracing, one: Located<'function'>): boolean =>
  showsWho.test(sourceOf(tracer, one).replace(headersAllowed, ''))

const sourceOf = ({ program }: Tracing, { code, scope }: Located<'function'>): string =>
  program.excerpt(scope.module.path, code.line, code.lastLine).replace(comments, '')
/** `"Access-Control-Allow-Headers", "Authorization"` */
const headersAllowed = /Access-Control-[^\n]*/g
const comments = /^[ \t]*\/\/.*$/gm
