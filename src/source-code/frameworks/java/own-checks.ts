import type { Expression, FunctionCode, Statement } from '../../code'
import type { Reading } from '../routes'
import { isKeyHeader } from '../ways-to-sign-in'

/** What is false for every anonymous request. */
const isUser =
  /^(?:is(?:User|Caller)?InRole|has(?:Any)?Role|is\w*(?:Admin(?:istrator)?|Authenticated|LoggedIn|SignedIn)|can(?:Manage|Modify|Edit|Write|Delete|Create)\w*)$/
/** Calls that sign a user in: checks after these are no guards. */
const signsIn = /"name":"(?:authenticate|log_?in|sign_?in)\w*"/i

const nameOf = (to: Expression): string => (to.is === 'name' || to.is === 'member' ? to.name : '')

/** `authenticate()` without arguments looks who sent the request. */
const isOfRequest = ({ to, args }: Extract<Expression, { is: 'call' }>): boolean =>
  args.length === 0 && /^authenticate$/.test(nameOf(to))

const missesUser = (when: Expression | undefined): boolean =>
  when?.is === 'not' && when.of.is === 'call' && (isUser.test(nameOf(when.of.to)) || isOfRequest(when.of))

const refuses = (body: readonly Statement[]): boolean => {
  const last = body.at(-1)
  if (last?.is === 'block') return refuses(last.body)
  return last?.is === 'throw' || /UNAUTHORIZED|FORBIDDEN|"value":40[13]\b/.test(JSON.stringify(last ?? ''))
}

/** `if (!user.isAdministrator()) throw new ForbiddenException();`, whatever else a method does */
export function asksItself({ body }: Pick<FunctionCode, 'body'>): boolean {
  for (const one of body) {
    const [first] = one.is === 'ways' ? one.ways : []
    if (first && missesUser(first.when) && refuses(first.body)) return true
    if (one.is === 'return' || signsIn.test(JSON.stringify(one))) return false
    if (one.is === 'block' && !one.maybe && asksItself(one)) return true
  }
  return false
}

/** What code asks that wants to know who has signed in. */
const asksForUser =
  /\b(?:SecurityContext(?:Holder)?|SecurityUtils|StpUtil|(?:Authentication)?Principal|Authentication|getUserPrincipal|getRemoteUser|getSession|SessionAttribute|\w*(?:[cC]urrent|[lL]ogin|[sS]igned[iI]n|[aA]uthenticated)_?(?:User|Account|Member|Id)\w*)\b|getHeader\(\s*"?(?:\w+\.)*(?:authori[sz]ation|[\w-]*token)|(?:getAttribute|MDC\.get)\(\s*["']?(?:\w+\.)*\w*(?:user|member|account|principal|login|token)/i

/** Whether a handler, or what it calls, has words for a signed-in user, or reads what shows who that is. */
export const speaksOfUser = ({ tracer, contract }: Pick<Reading, 'tracer' | 'contract'>): boolean =>
  [...contract.header.members.keys()].some((name) => isKeyHeader.test(name)) ||
  [...contract.helpers].some(([{ line, lastLine }, { path }]) =>
    asksForUser.test(tracer.program.excerpt(path, line, lastLine)),
  )
