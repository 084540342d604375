import { refusal } from '../../sign-in/refusing'

// How programs in Go speak of people, and of refusing them.

/** What is looked up by such a name shows who sends a request. */
export const showsWho =
  /auth(?!or(?!i[sz]))|token|jwt|session|\bsid\b|user|\buid|claims|account|identity|principal|permission|\badmin|\brole|api[-_]?key|(?<!idempotency|cache)-key\b|bearer/i
/** Words of a refusal: a sign-in or a permission is missing. */
export const saysWhy = new RegExp(
  `${refusal.source}|no_?(?:token|session|auth|user)\\b|not_?logged|(?:log|sign)[- ]?in (?:is )?required|credentials?_?invalid`,
  'i',
)
/** `http.Redirect(w, r, "/login", 302)` */
export const leadsToSignIn =
  /redirect\w*(?:log|sign)_?in|(?:log|sign)_?in\w*redirect|"name":"\w*redirect\w*"[^\n]*"value":"[^"]*(?:log|sign)[-_]?in\b/i
const saysError =
  /"(?:name|value)":(?:[45]\d\d\b|"(?:err\w*|\w*(?:Error|Bad|Invalid|Abort|Fail|NotFound|Conflict|Missing)\w*)")/i
/** What is wrong then is not who sends the request. */
export const isOfOthers = (said: string) =>
  /"value":(?:400|40[5689]|4[12]\d|5\d\d)\b|BadRequest|Conflict|Unprocessable|TooMany|Server_?Error|Bad_?Gateway|Unavailable|Timeout/i.test(
    said,
  ) && !saysWhy.test(said)
export const isError = (said: string) =>
  saysWhy.test(said) || leadsToSignIn.test(said) || saysError.test(said)
