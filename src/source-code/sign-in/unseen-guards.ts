import { isRecord, listOf } from '../../base/record'
import type { ScanOperation } from '../../codescan/model/records'

// No program lets strangers change its settings or somebody's profile. Where one seems to, a guard was overlooked.

/** Addresses that are for administrators, or for the user who calls them. */
const isOfOwner =
  /\/(?:admins?|administration|back-?office|me|profile|current-?user|my-(?!sql)[\w-]+|change-?password|users?\/(?:settings|preferences|notifications|avatar|keys|subscriptions|filters))(?:\/|$)/i

/** People use these before they have signed in. */
const comesBefore =
  /[/_-](?:log-?_?(?:in|out|off)|sign-?_?(?:in|up|out)|sessions?|register|registration|forgot\w*|lost|reset\w*|verify|confirm|callback|o?auth\d?|sso|saml|oidc|passkeys?|webauthn|2fa|otp|set-?up|init(?:iali[sz]e)?|install|bootstrap|captcha|tokens?|refresh)(?=[/_-]|$)/i

/** The same below `/admin` or `/me`, and what follows a password: `/admin/login/code`. */
const signsIn =
  /[/_-](?:(?:log-?_?in|sign-?_?in)\/|(?:log-?_?(?:in|out|off)|sign-?_?(?:in|up|out)|sessions?|forgot\w*|reset\w*|auth|callback|set-?up|init(?:iali[sz]e|-?_?password)?|bootstrap|tokens?|refresh)\/?$)/i

/** Pages, files and answers for machines are public in any program. */
const isForAll =
  /^\/?$|health|\/(?:ping|version)$|[/_-]static\/|assets?\/|favicon|robots|well-known|\.[a-z]\w*$/i

const changes = /^(?:POST|PUT|PATCH|DELETE)$/i

/** A single one may be a special case, such as a basket; with this many, and this share, guards aren't understood. */
const [fewest, least] = [3, 0.2]

const isLogin = /(?:^|[/_-])(?:log|sign)[-_]?in\/?$/i

/** @param operations those of one program in which people sign in */
export function doubtUnguarded(operations: readonly ScanOperation[]): void {
  const owned = operations.filter(
    ({ path }) => isOfOwner.test(path) && !signsIn.test(path) && !isForAll.test(path),
  )
  const unguarded = owned.filter(isPublic)
  const changing = unguarded.filter(({ method }) => changes.test(method))
  if (changing.length === 0) return
  const isOverlooked = unguarded.length >= fewest && unguarded.length >= least * owned.length
  const others = operations.filter(
    (one) =>
      !isOfOwner.test(one.path) && isPublic(one) && !comesBefore.test(one.path) && !isForAll.test(one.path),
  )
  doubt(isOverlooked ? [...unguarded, ...others] : changing)
}

const isPublic = ({ security, gaps }: ScanOperation) => !security && !gaps.includes('auth-unknown')

/** `X-Api-Key`, `X-Agent-Signature`; a token of the page is for all. */
const showsWho = /signature|(?:public|access|api)[-_]?key|secret|(?<!(?:[cx]srf|verification)[-_]?)token/i

/** What a handler reads of such headers decides what it answers: it is more than a parameter. */
export function doubtKeys(operations: readonly ScanOperation[]): void {
  const isRead = ({ parameters }: ScanOperation) =>
    parameters.some((one) => one.in === 'header' && showsWho.test(`${one.name}`))
  // Whoever calls a webhook signs what it sends.
  const isAside = ({ path }: ScanOperation) => comesBefore.test(path) || /hook/i.test(path)
  doubt(operations.filter((one) => isPublic(one) && isRead(one) && !isAside(one)))
}

const isSameAsNone = (way: unknown) => isRecord(way) && Object.keys(way).length === 0

/**
 * Strangers may read a little of what users see. Where they seem to change things as well, a guard that lets somebody
 * pass was misunderstood, and it stands before the others, too.
 *
 * @param operations those of one program
 */
export function doubtOptional(operations: readonly ScanOperation[]): void {
  const isChanging = ({ method, path }: ScanOperation) => changes.test(method) && !comesBefore.test(path)
  const isOptional = ({ security }: ScanOperation) => listOf(security).some(isSameAsNone)
  // Whoever comes with a password hasn't signed in yet.
  for (const one of operations)
    if (isOptional(one) && one.method === 'POST' && isLogin.test(one.path)) delete one.security
  const optional = operations.filter(isOptional)
  const changing = optional.filter(isChanging)
  if (changing.length < fewest) return
  // Where almost all changes are for users alone, the guard is understood.
  const ofUsers = operations.filter((one) => one.security && isChanging(one))
  const doubtful = changing.length >= least * ofUsers.length ? optional : changing
  for (const one of doubtful) delete one.security
  doubt(doubtful)
}

function doubt(operations: readonly ScanOperation[]): void {
  for (const one of operations) {
    one.gaps = [...one.gaps, 'auth-unknown'].sort()
    if (one.confidence === 'high') one.confidence = 'medium'
  }
}
