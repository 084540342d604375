import type { ScanOperation } from '../../../codescan/model/records'

// Nothing is called public because we saw nobody ask: where people sign in somewhere, more has to speak for it.

/** Stands in the code of programs that ask who somebody is. */
export const signsIn =
  /\b(?:jwt|jsonwebtoken|passport|bearer|basic_?auth|authenticat(?:e|ed|ion|or)|login_required|current_?user|unauthorized|HttpSecurity|IsAuthenticated)\b/i

/** Words near a route that mean somebody who has signed in. */
const speaksOfIt =
  /auth(?!or)|signed_?in|logged_?in|require_?(?:user|login)|(?:current|session|req(?:uest)?|ctx|context)[._]?(?:get_?)?user(?:_?id)?\b|\b_?admin\w*\s*:|:\s*admin\w*|permission|privileg|forbidden|\b40[13]\b|is_?admin|admin_?access|restricted|signature|(?<!\b(?:const|let|var)\s(?:mut\s)?)\b(?:user|session|account|claims|identity)\s*:\s*&?(?:\w+::)*\w*(?:User|Session|Account|Claims|Identity)\b/i

/** `@requires('edit')` leaves no doubt. */
const requires = /@(?:\w+\.)*requires\b/

/** Whom nobody sends away. */
const lenient = /\w*(?:maybe|optional)\w*/gi

/** Whoever comes here has not signed in yet. */
const comesBefore =
  /(?:log_?-?in|sign_?-?(?:in|up)|register|registration|token|(?:auth\w*|tokens?|sessions?|jwt)\/refresh|^(?:\/(?:api|v\d+))*\/refresh|forgot|reset|callback|verify|confirm)(?:[-_]?(?:check|email|password|token|account|code))?\/*$/i

/** Whoever reads this is no person. */
const isForMachines =
  /(?:health|healthz|ready|live|ping|version|status|metrics|robots\.txt|favicon\.ico|well-known)[^/]*\/?$/i

/**
 * @param operations those of one program
 * @param wordsOf the code that adds an operation, the code that answers it, and what that calls
 */
export function openSignIns(
  operations: readonly ScanOperation[],
  wordsOf: (operation: ScanOperation) => string,
): void {
  const isSettled = ({ security, gaps }: ScanOperation) => Boolean(security) || gaps.includes('auth-unknown')
  const isUnderstood = operations.some(isSettled)
  for (const operation of operations) {
    if (isSettled(operation)) continue
    if (isUnderstood && !seemsClosed(operation, wordsOf(operation))) continue
    operation.gaps = [...operation.gaps, 'auth-unknown'].sort()
    if (operation.confidence === 'high') operation.confidence = 'medium'
  }
}

function seemsClosed({ method, path, responses }: ScanOperation, words: string): boolean {
  if (requires.test(words)) return true
  const own = path.replace(/\{[^}]*\}/g, '')
  if (comesBefore.test(own) && !/\badmins?\b/i.test(own)) return false
  // What its code calls may have refused somebody.
  if (responses.some(({ statusCode }) => /^40[13]$/.test(statusCode))) return true
  if (method === 'GET' && isForMachines.test(own)) return false
  return speaksOfIt.test(words.replace(lenient, ''))
}
