/*
 * Answers, for Java code followed with an anonymous request, what library classes would do there:
 * what a constructor makes, what a library's name stands for, what a base class's method gives.
 * The hooks go by names and by the things handed in, and give undefined where they have no answer.
 * Some leave by a throw instead: End closes the request's path with an outcome, while Thrown
 * carries an error that the Java code itself raises. The `way` holds the request and is told when
 * something was missed.
 */
import type { Expression } from '../../../code'
import type { SignIn } from '../../../program/contract'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { errorOf, noToken } from '../../../sign-in/anonymous/foreign'
import {
  decided,
  type Given,
  isMissing,
  missing,
  plain,
  type Thing,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { Language, Way } from '../../../sign-in/anonymous/way'
import { call, failure, tellsFailure, tellsNoUser } from './calls'
import { matcherMade } from './matchers'
import { builtResponse } from './requests'
import { notSignedIn } from './shiro-and-sa-token'
import { demand, nothing, statusIn, typeName } from './words'

// How Java reads for an anonymous request.

/** `if (Modes.isDesktop()) …`: who may call is described for a program that others use. */
const isTrial =
  /^is(?:Desktop|Dev(?:elopment)?|Local|Debug|Mock|Test(?:ing)?|\w*Compatibility|\w*Legacy)(?:Mode|Env(?:ironment)?|Profile)?(?:Enabled|Active)?$/
const nameOf = (to: Expression): string => (to.is === 'name' || to.is === 'member' ? to.name : '')

/** @param usual how users sign in where code reads only what others have found */
export const javaLanguage = (usual: SignIn | undefined): Language => ({
  above: 'super',
  areFieldsFixed: true,
  call,
  make(way, { path, args }) {
    // Sa-Token catches it, asks no later rule, and hands on.
    if (path === 'StopMatchException') throw new End('passed')
    // `new Page<>(current, size)`
    if (way.incomplete && args.some(isMissing) && /^(?:Page|BigDecimal|URL|URI)$/.test(path))
      return demand(way, missing)
    if (/RequestMatcher$/.test(path)) return matcherMade(path, args)
    // `new NotAuthorizedException(Response.status(UNAUTHORIZED).build())`
    const status = /Exception$/.test(path) ? args.map(statusIn).find(Boolean) : undefined
    // statusIn gives text such as '401', hence the Number. The first argument that has a status
    // decides; an exception without one falls through to undefined.
    if (status !== undefined) return errorOf(path, [plain(Number(status))])
    // `new ResponseEntity<>(cars, HttpStatus.OK)`
    const said = path === 'ResponseEntity' ? args.find((one) => statusIn(one) !== undefined) : undefined
    if (said) return builtResponse(plain(Number(statusIn(said))))
    return /^(?:ArrayList|LinkedList|HashSet|LinkedHashSet)$/.test(path)
      ? { is: 'list', items: [] }
      : undefined
  },
  kept(way, path) {
    // `HttpMethod.OPTIONS.matches(request.getMethod())`
    const [, method] = /\b(?:Http|Request)Method\.([A-Z]+)$/.exec(path) ?? []
    if (method) return plain(method)
    return /^(?:HttpServletRequest|ContainerRequestContext|ResourceInfo)$/.test(path)
      ? way.request
      : undefined
  },
  lacking,
  // Compared by identity: `nothing` is a copy of `missing`, so other missing things don't fail
  // here, and a copy of `nothing` would lose this meaning.
  fails: (one) => one === nothing,
  gives(way, { name, fixed, returns }) {
    // The pattern also matches the empty text that typeName gives for a type without a name, so
    // such methods get no answer either.
    if (!fixed || /^(?:void)?$/.test(typeName(returns))) return undefined
    // `if (user == null) return Answers.unlogin();`
    if (!way.incomplete && way.isForWho && tellsNoUser.test(name)) return builtResponse(plain(401))
    return way.incomplete && tellsFailure.test(name) ? failure() : undefined
  },
  setting: (_, one) => (one.is === 'call' && isTrial.test(nameOf(one.to)) ? plain(false) : undefined),
  isOf: (one, name) =>
    /^(?:HandlerMethod|(?:\w*HttpServlet|Container)(?:Request|Response))$/.test(name)
      ? one.is === 'object'
      : undefined,
  inherited(way, _, name, args) {
    if (name === 'preHandle') return plain(true)
    if (/^(?:isAccessAllowed|onAccessDenied)$/.test(name)) return notSignedIn(way)
    // `super.doFilter(request, response, chain)` has the chain last. Calling its `doFilter`
    // without arguments is enough, as the chain made in handedTo ignores them.
    const chain = args.at(-1)
    return chain?.is === 'object' && chain.members.has('doFilter')
      ? way.call(chain.members.get('doFilter')!, [])
      : undefined
  },
  session: () => usual,
  user: () => (usual ? [usual] : undefined),
})

/** What a method gives where there is nothing: `Optional.ofNullable(token).orElseThrow(…)`. */
function lacking(way: Way, name: string, args: Given): Thing | undefined {
  const [first = unknown] = args
  switch (name) {
    case 'isEmpty':
    case 'isBlank':
      return decided(true)
    case 'isPresent':
    case 'equals':
    case 'equalsIgnoreCase':
    case 'startsWith':
    case 'contains':
      return decided(false)
    case 'orElse':
    case 'defaultIfEmpty':
    case 'switchIfEmpty':
      // `orElse(null)` still stands for something that the request lacks, so a falsy fallback is
      // copied and marked; `orElse("guest")` passes unchanged.
      return first.is === 'plain' && !first.value ? { ...first, isMissed: true } : first
    case 'orElseGet':
    case 'or':
      return way.call(first, [])
    case 'orElseThrow': {
      // Noted before the supplier runs and before the throw, since nothing after the throw would
      // be reached.
      way.miss()
      throw new Thrown(args.length > 0 ? way.call(first, []) : noToken)
    }
    default:
      return undefined
  }
}
