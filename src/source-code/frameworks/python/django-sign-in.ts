import type { FunctionCode } from '../../code'
import { bothRules } from '../../libraries/python-texts'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  instanceOf,
  itemsOf,
  type Located,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { elseMissed } from '../../sign-in/anonymous/things'
import { demandsUser } from '../../sign-in/names'
import { classRefuses, marksRefuse, mayRefuse } from '../../sign-in/refusing'
import { showAddress } from '../addresses-seen'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { answererOf, guardOf, noteAnswerer, outcomeOf } from './anonymous/guards'
import { classNamed, withoutCredentials } from './django-authentication'
import {
  attribute,
  basesOf,
  foreignBases,
  foundBy,
  marksAbove,
  nameOf,
  namesIn,
  typeOf,
  type View,
  viewAt,
} from './django-classes'
import { authenticationOf, signInBy, speaksOfNone, usualWays } from './django-credentials'
import { checksPageToken, wantPageToken } from './django-forgery'
import { beforeView } from './django-middleware'
import { chosenRules, type Letting, letsAnonymousIn, mildest, strictest } from './django-permissions'
import { pageMethods } from './django-ready'
import { sessionOf, settingNamed, settingsOf } from './django-settings'
import { failsAnonymous } from './django-tests'
import { ofVisitor } from './foreign-decorators'
import { aroundAll, decoratorsOf, nameSession, signInOfMarks } from './guards'

// Who may ask a view: its rules, its decorators, and what stands before all views.

/** A view may choose its rules by what is asked of it; one that can't be told is any of them. */
function rulesOf({ tracer, contract }: Reading, view: View, action: string): Value | undefined {
  const usual = attribute(tracer, view, 'permission_classes')
  const method = methodNamed(tracer, view, 'get_permissions')
  if (!method) return usual
  const chosen = chosenRules(tracer, { ...method, self: viewAt(contract, view, action) })
  if (!chosen) contract.gaps.add('auth-unknown')
  return chosen ? list(itemsOf(chosen).map((rule) => typeOf(tracer, oneOf(rule)))) : usual
}

/** Whether a decorator that stands around many views wants people to have signed in. */
const turnsAway = (tracer: Tracing, one: Value): boolean =>
  one.is === 'function'
    ? demandsUser.test(one.code.name) || outcomeOf(tracer, one).guard.does !== 'passes'
    : demandsUser.test(nameOf(one))

/** Views of packages that help people sign in have rules of their own: the usual ones do not hold for them. */
const letsIn =
  /^(?:dj_rest_auth|rest_auth|rest_framework_simplejwt)\..*(?:Login|Register|PasswordReset|Token|Email)\w*View$/

export function readPermissions(
  reading: Reading,
  code: FunctionCode | undefined,
  view: View | undefined,
  action = code?.name ?? '',
): void {
  const { contract, tracer } = reading
  const module = moduleOf(reading, view)
  const self = view && { self: instanceOf(view) }
  if (code) noteAnswerer(tracer, { is: 'function', code, scope: module.scope, ...self })
  readRules(reading, code, view, action)
  if (contract.security.size > 0) return
  const isRest = isOfFramework(tracer, code, view)
  const before = beforeView(reading, { module, marks: code?.marks ?? [], view, isRest })
  if (before === 'unknown') contract.gaps.add('auth-unknown')
  if (typeof before === 'string') return
  contract.signedInBy(before.by ?? sessionOf(tracer))
  contract.guards.length = 0
  contract.isOpen = false
  contract.gaps.delete('auth-unknown')
}

/** Where the code of a view stands. */
function moduleOf({ route }: Reading, view: View | undefined): Module {
  const handler = oneOf(route.handlers[0])
  return view?.module ?? (handler.is === 'function' ? handler.scope.module : route.module)
}

/** Decorators, classes with a sign-in of their own, and tests: after these, no rules are asked for. */
function saysItself(
  reading: Reading,
  code: FunctionCode | undefined,
  view: View | undefined,
  action: string,
): boolean {
  const { contract, tracer } = reading
  const { scope } = moduleOf(reading, view)
  // Django's own decorators, on a view or a class, require a session from the login page.
  const first = view && methodNamed(tracer, view, 'dispatch')
  const above = [
    ...(code?.marks ?? []),
    ...(view ? marksAbove(tracer, view) : []),
    ...(first?.code.marks ?? []),
  ]
  if (
    above.some(({ name, args }) => asksOnPage.test(isForMethods.test(name) ? JSON.stringify(args) : name))
  ) {
    askForSession(reading)
    return true
  }
  const own = signInOfView(tracer, code ? { is: 'function', code, scope } : unknown, view)
  if (own) {
    if (own.does === 'asks') contract.signedInBy(own.by!)
    else contract.guards.push(own)
    return true
  }
  // `class Desk(UserPassesTestMixin, TemplateView)`
  const isTested = view !== undefined && basesOf(tracer, view).includes('UserPassesTestMixin')
  const test = isTested ? methodNamed(tracer, view, 'test_func') : undefined
  if (test && failsAnonymous(tracer, test, viewAt(contract, view!, action), contract.method)) {
    askForSession(reading)
    return true
  }
  // `return not settings.REQUIRE_LOGIN or self.request.user.is_authenticated`
  if (test && outcomeOf(tracer, { ...test, self: instanceOf(view!) }).gives === elseMissed) {
    contract.guards.push({ does: 'asks some', by: sessionOf(tracer) })
    return true
  }
  return false
}

function readRules(
  reading: Reading,
  code: FunctionCode | undefined,
  view: View | undefined,
  action: string,
): void {
  const { contract, tracer, guards } = reading
  if (guards.some((one) => turnsAway(tracer, one))) contract.gaps.add('auth-unknown')
  // `@action(permission_classes=[IsAdminUser])` says it for one alone.
  const mark = code?.marks
    .flatMap(({ name, args }) =>
      name === 'permission_classes' ? args : args.filter((one) => one.name === 'permission_classes'),
    )
    .at(0)?.value
  const settings = membersOf(settingsOf(tracer))
  const module = moduleOf(reading, view)
  const said = mark ? tracer.evaluate(mark, module.scope) : view && rulesOf(reading, view, action)
  if (saysItself(reading, code, view, action)) return
  if (looksFirst(tracer, module, code, view)) contract.gaps.add('auth-unknown')
  const isRest = isOfFramework(tracer, code, view)
  const isToldElsewhere = !said && view && foreignBases(tracer, view).some((name) => letsIn.test(name))
  if (isToldElsewhere) contract.gaps.add('auth-unknown')
  const usual = isRest && !isToldElsewhere ? settings.get('DEFAULT_PERMISSION_CLASSES') : undefined
  // `[AllowAny] if IS_OPEN else [IsAuthenticated]`: only the running program knows.
  if (allOf(said ?? usual).length > 1) {
    contract.gaps.add('auth-unknown')
    return
  }
  const asked = said
    ? itemsOf(said).flatMap(apart)
    : itemsOf(usual).map((rule) => classNamed(tracer, rule, module))
  const rules = list(asked)
  const names = namesIn(rules)
  const permissions = names.join()
  if (
    view &&
    basesOf(tracer, view).some((name) => /^(?:Access|UserPassesTest|PermissionRequired)Mixin$/.test(name))
  )
    contract.gaps.add('auth-unknown')
  // What is asked here can't be told.
  const isJoined = names.length > 0 && !permissions
  const letting = lettingOf(reading, view, action, asked)
  const isOpen = !permissions || letting.every(Boolean)
  if (isJoined || letting.includes('perhaps')) contract.gaps.add('auth-unknown')
  // `permission_classes = []` says it, too, for a view or for all; so do settings that don't speak of it.
  const isSilent = isRest && !isToldElsewhere && !said && !usual && speaksOfNone(settingsOf(tracer))
  const givesNoUser = letting.length === 0 && (isSilent || oneOf(said ?? usual).is === 'list')
  const asking = authenticationOf(tracer, module, code, view)
  const ways = itemsOf(asking)
    .flatMap(allOf)
    .map((one) => classNamed(tracer, one, module))
  const waysToShow = () => {
    const shown = asking ? ways.map((one) => signInBy(tracer, one)) : usualWays(tracer)
    // Any of them is enough: with one that can't be told, the others are not all.
    return shown.includes(undefined) ? [] : shown.flatMap((one) => one ?? [])
  }
  // `if request.path in OPEN: return None`
  showAddress(reading, reading.path)
  const meeting = isRest ? ways.map((one) => withoutCredentials(tracer, one)) : []
  contract.seen = undefined
  const isRefused = meeting.includes('refuses')
  if (isOpen && !isRefused && (meeting.includes(undefined) || (isRest && asking && !isListed(asking))))
    contract.gaps.add('auth-unknown')
  // `order.is_public or order.owner == request.user`
  if (isOpen && !isRefused && strictest(letting) === 'to some') {
    const [by, ...or] = waysToShow()
    const isTold = by && !contract.gaps.has('auth-unknown')
    contract.guards.push(isTold ? { does: 'asks some', by, or } : { does: 'unknown' })
    return
  }
  contract.isOpen = isOpen && !isRefused && (letting.length > 0 || givesNoUser)
  if (isOpen && (!isRest || contract.isOpen) && !contract.gaps.has('auth-unknown'))
    askView(reading, code, view, isRest, waysToShow)
  if ((isOpen && !isRefused) || isJoined) return
  const keys = isRefused
    ? []
    : keysOf(
        tracer,
        asked.filter((_, at) => !letting[at]),
      )
  const found = keys.length > 0 ? keys : waysToShow()
  for (const one of found) contract.signedInBy(one)
  if (found.length === 0) contract.gaps.add('auth-unknown')
  const session = sessionOf(tracer)
  const isForSession = asking ? ways.some((one) => checksPageToken(tracer, one)) : found.includes(session)
  if (isForSession && found.includes(session)) wantPageToken(reading, found.length === 1)
}

/** Whom each rule lets in without credentials. */
function lettingOf(
  { contract, tracer, route }: Reading,
  view: View | undefined,
  action: string,
  asked: readonly Value[],
): Letting[] {
  // Those that make or list things have none to ask about.
  const isAboutOne = route.path.includes('<') && !/^(?:list|create)$/.test(action)
  const thing = isAboutOne ? ((view && foundBy(tracer, contract, view)) ?? unknown) : undefined
  const lets = (rule: Value): Letting => {
    const name = nameOf(rule)
    const opens =
      /AllowAny/.test(name) || (contract.method === 'GET' && /(?:Or(?:Anon)?|^)ReadOnly$/.test(name))
    if (opens && !asksItself(tracer, rule)) return 'all'
    const about = view ? viewAt(contract, view, action) : object([])
    return letsAnonymousIn(tracer, rule, contract.method, about, thing)
  }
  // All of them have to let a request in. Of alternatives, `IsOwner | IsShared`, either may be what counts.
  return asked.map((rule) => {
    const ways = allOf(rule)
    if (ways.length === 1) return lets(rule)
    return mildest(
      ways.map((way) => strictest(apart(way).map((one) => (nameOf(one) ? lets(one) : 'perhaps')))),
    )
  })
}

/** Rules let all in: the view itself may still look for a user. */
function askView(
  reading: Reading,
  code: FunctionCode | undefined,
  view: View | undefined,
  isRest: boolean,
  waysToShow: () => SignIn[],
): void {
  const { contract, tracer } = reading
  const { scope } = moduleOf(reading, view)
  const self = view && { self: instanceOf(view) }
  const answerer = code && answererOf(tracer, { is: 'function', code, scope, ...self })
  if (!isRest && answerer) {
    contract.guards.push(answerer)
    nameSession(contract, sessionOf(tracer))
  } else if (isRest && (!answerer || answerer.does === 'answers')) contract.guards.push({ does: 'answers' })
  // `permission_classes = [AllowAny]`, and then `if not request.user.has_perm('view', order): raise NotFound()`
  else if (answerer && /^asks/.test(answerer.does)) {
    const [by, ...or] = answerer.by && answerer.by !== ofVisitor ? [answerer.by] : waysToShow()
    contract.guards.push(by ? { ...answerer, by, or } : { does: 'unknown' })
    contract.isOpen = false
  }
}

/** `return request.headers.get('X-Key') == settings.KEY`: rules that ask for no user, but for something of their own. */
function keysOf(tracer: Tracing, rules: readonly Value[]): SignIn[] {
  const keys = rules.map((rule) => {
    const asks = rule.is === 'type' ? methodNamed(tracer, rule, 'has_permission') : undefined
    const by = asks && outcomeOf(tracer, asks).guard.by
    // `request.auth` is what authentication classes have found.
    return by?.scheme.type === 'apiKey' && by.scheme.name !== 'Authorization' ? by : undefined
  })
  return keys.every(Boolean) ? keys.flatMap((one) => one ?? []) : []
}

/** `IsGuest & IsReadOnly` are two rules. */
const apart = (rule: Value): Value[] =>
  rule.is === 'outside' && rule.path === bothRules ? (rule.args ?? []).flatMap(apart) : [rule]

/** Whom something of a package lets in, as its makers say; a program may still close all that it has. */
export function admit(reading: Reading, who: 'public' | 'session' | undefined, isRest = false): void {
  const { contract, route } = reading
  const isOpen = who === 'public' && beforeView(reading, { module: route.module, marks: [], isRest })
  if (who === 'session') askForSession(reading)
  else if (isOpen === 'passes') contract.isOpen = true
  else contract.gaps.add('auth-unknown')
}

/** `return create_order(request)`: a view that only passes requests on requires what the other one does. */
export function askBehind({ tracer, contract }: Reading, { code, scope }: Located<'function'>): void {
  if (contract.security.size > 0) return
  const source = tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  const handed = [...source.matchAll(/^[ \t]*return (\w+)\(request\b/gm)].map(([, name]) => name!)
  if (handed.length !== source.match(/\breturn\b/g)?.length) return
  const others = handed
    .filter((name) => [...contract.called].some((one) => one.endsWith(`.${name}`)))
    .map((name) => oneOf(tracer.names.find(scope.module, name, 'value')))
  const ways = others.map((next) =>
    next.is === 'function' ? signInOfMarks(tracer, next, sessionOf(tracer)) : undefined,
  )
  if (ways.length === 0 || ways.some((one) => one?.does !== 'asks')) {
    // `return update(request)`, where a decorator above that may ask for more.
    const mayAsk = others.some(
      (next) => next.is === 'function' && decoratorsOf(tracer, next).some(({ does }) => does !== 'passes'),
    )
    if (mayAsk) {
      contract.guards.length = 0
      contract.gaps.add('auth-unknown')
    }
    return
  }
  contract.signedInBy(ways[0]!.by!)
  contract.gaps.delete('auth-unknown')
}

/** A rule of the program's own, whatever it is called, may ask for more than its name says. */
const asksItself = (tracer: Tracing, rule: Value): boolean =>
  rule.is === 'type' &&
  (methodNamed(tracer, rule, 'has_permission') !== undefined ||
    basesOf(tracer, rule).some((name) => /IsAuthenticated$|IsAdminUser$|ModelPermissions$/.test(name)))

const isListed = (value: Value) => allOf(value).every((one) => one.is === 'list')

/** What decorators of the program's own want, what stands above all of a class, or what that does first. */
function signInOfView(tracer: Tracing, handler: Value, view: View | undefined): Guard | undefined {
  const session = sessionOf(tracer)
  // `class Orders(LoginRequiredMixin, ListView)`
  const required = view
    ? basesOf(tracer, view).filter((name) => /^(?:Login|Permission)RequiredMixin$/.test(name))
    : []
  if (required.includes('LoginRequiredMixin') || (required.length > 0 && !hasRules(tracer)))
    return { does: 'asks', by: session }
  const own = handler.is === 'function' ? signInOfMarks(tracer, handler, session) : undefined
  if (own || !view) return own
  const first = ['dispatch', 'initial'].flatMap((name) => methodNamed(tracer, view, name) ?? [])
  const guards = [
    ...aroundMethods(tracer, handler, view),
    ...first.map((method) => guardOf(tracer, { ...method, self: instanceOf(view) })),
  ]
  const asking = guards.find(({ does }) => does === 'asks')
  return asking && { ...asking, by: asking.by && asking.by !== ofVisitor ? asking.by : session }
}

/** `@method_decorator(members_only('staff'), name='dispatch')` above a class */
const aroundMethods = (tracer: Tracing, handler: Value, view: View): Guard[] =>
  putAround(tracer, view, handler.is === 'function' ? handler.code : undefined).flatMap((one) => {
    const around = oneOf(one)
    return around.is === 'function'
      ? [aroundAll(tracer, around, handler.is === 'function' ? handler : around)]
      : []
  })

/** The decorators that a class puts around this method, or around all of its methods. */
const putAround = (tracer: Tracing, view: View, code: FunctionCode | undefined): Value[] =>
  marksAbove(tracer, view).flatMap(({ name, args: [put, second] }) => {
    if (!put || !isForMethods.test(name)) return []
    const method = second && textOf(tracer.evaluate(second.value, view.module.scope))
    const isForOther = method !== undefined && method !== 'dispatch' && method !== code?.name
    return isForOther ? [] : [tracer.evaluate(put.value, view.module.scope)]
  })

/** These rules may let anybody see something: `is_published | is_editor`. */
const hasRules = (tracer: Tracing): boolean =>
  allOf(settingNamed(tracer, 'AUTHENTICATION_BACKENDS'))
    .flatMap(itemsOf)
    .some((one) => plainTextOf(one)?.startsWith('rules.') === true)

/** Views of Django itself know nothing of the rules for all others, and those that hand out tokens require none. */
export function isOfFramework(
  tracer: Tracing,
  code: FunctionCode | undefined,
  view: View | undefined,
): boolean {
  if (!view) return Boolean(code?.marks.some(({ name }) => /(?:^|\.)api_view$/.test(name)))
  const bases = basesOf(tracer, view)
  if (bases.some((name) => /^(?:GenericViewSet|GenericAPIView|APIView)$/.test(name))) return true
  return !bases.some((name) => name === 'View' || Object.hasOwn(pageMethods, name) || handsOut.test(name))
}
const handsOut = /^(?:Token(?:Obtain|Refresh|Verify|View)\w*|Obtain(?:AuthToken|JSONWebToken)\w*)$/

/** What a view does with a request before it reaches its method. */
const first =
  /^(?:dispatch|initial|initialize_request|check_permissions|perform_authentication|test_func|get_queryset|filter_queryset)$/

/** Whether the program checks requests in a way of its own, which may refuse them despite other rules. */
function looksFirst(
  tracer: Tracing,
  module: Module,
  code: FunctionCode | undefined,
  view: View | undefined,
): boolean {
  const named = (code?.marks ?? []).filter(({ name }) => !isForMethods.test(name) && !isOfRest.test(name))
  const ofMethod = (code?.marks ?? []).filter(({ name }) => isForMethods.test(name))
  const put = [
    ...(view ? putAround(tracer, view, code) : []),
    ...ofMethod.flatMap(({ args: [one] }) => (one ? [tracer.evaluate(one.value, module.scope)] : [])),
  ]
  return (
    marksRefuse(tracer, named, module) ||
    put.some((one) => mayRefuse(tracer, one)) ||
    Boolean(view && classRefuses(tracer, view, first))
  )
}

/** Read for what they say: `@permission_classes([AllowAny])` */
const isOfRest = /(?:^|\.)(?:(?:permission|authentication)_classes|api_view|action|require_\w+)$/
export const asksOnPage = /(?:^|[."])(?:(?:login|permission|staff_member)_required|user_passes_test)(?:$|")/
/** `@method_decorator(login_required, name='dispatch')` */
const isForMethods = /(?:^|\.)method_decorator$/

const askForSession = ({ contract, tracer }: Reading): void => contract.signedInBy(sessionOf(tracer))
