import { fitting } from '../../../program/fitting-pattern'
import { holes, textOf, type Value } from '../../../program/values'
import { End, Thrown } from '../../../sign-in/anonymous/ends'
import { errorOf, makesError } from '../../../sign-in/anonymous/foreign'
import { isSignIn, responseWith, statusIn } from '../../../sign-in/anonymous/responses'
import {
  decided,
  type Given,
  isEmpty,
  isMissed,
  isMissing,
  missing,
  native,
  type Of,
  objectOf,
  plain,
  type Thing,
  tested,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { ForeignCall, Way } from '../../../sign-in/anonymous/way'
import { signInBy } from '../../../sign-in/sign-ins'
import { statusNamed } from '../../status'
import { foreignBases } from '../django-classes'
import { type Scheme, schemeOf } from '../fastapi-schemes'
import { foreignDecorator } from '../foreign-decorators'
import { servesAll, showsWho } from '../words'
import { isView, isVisitor, keyIn, matchOf, sentIn } from './requests'

const lastOf = (path: string) => path.replaceAll('()', '').split('.').at(-1)!

/** `class KeyCheck(APIKeyHeader)` finds no key, or refuses the request by itself. */
export function readBy(way: Way, { by, isOptional }: Scheme): Thing {
  way.signIns.push(by)
  way.miss()
  if (!isOptional) throw new Thrown(errorOf('unauthorized', [plain(401)]))
  return missing
}

/** Middleware hands a request on with these; what is around a handler calls that. */
export const handsOn = /^(?:dispatch|call_next|get_response|app|__call__)$/
export const passOn = (way: Way): never => {
  throw new End(way.isLast ? 'answered' : 'passed')
}

/** These functions refuse a request without a token. */
const demandsToken = /^(?:verify_jwt_in_request|jwt_required|fresh_jwt_required|jwt_refresh_token_required)$/
const readsToken =
  /^(?:get_jwt(?:_identity|_claims|_subject)?|get_current_user|current_identity|get_raw_jwt)$/
/** `abort(401)`, `self.permission_denied(request)` */
const signsIn =
  /^(?:authorize_(?:access_)?token|fetch_token|get_access_token|process_response|verify_and_process)$/
const aborts = /^(?:abort|permission_denied|not_authenticated|handle_no_permission)$/

type Does = (way: Way, args: Given, call: Omit<ForeignCall, 'args'>) => Thing | undefined

const same: Does = (_, [first = unknown]) => first
const listOf: Does = (_, args) => (args.length === 0 ? { is: 'list', items: [] } : args[0])

/** `max(role_of(user), order.role_of_all)`: what else there is may be more than nothing. */
const outermost: Does = (_, args) => {
  const all = args[0]?.is === 'list' ? args[0].items : args
  return all.length > 0 && all.every(isEmpty) ? all[0] : unknown
}

/** `if not all(answers): raise Forbidden` */
const decidedBy =
  (enough: boolean): Does =>
  (way, [all]) => {
    const held = all?.is === 'list' ? all.items.map((one) => way.truthOf(one)) : [undefined]
    return held.includes(enough) ? plain(enough) : held.includes(undefined) ? unknown : plain(!enough)
  }

const memberOf: Does = (way, [of = unknown, name, usual]) => {
  const found = textIn(name) === undefined ? unknown : way.member(of, textIn(name)!)
  const isNone = isMissing(found) || (isView(of) && found.is === 'plain' && found.value === undefined)
  if (!isNone || !usual) return found
  return isMissing(found) && usual.is === 'plain' ? { ...usual, isMissed: true } : usual
}

const isInstance: Does = (way, [one = unknown, type = unknown]) => {
  if (isVisitor(one)) return decided(/anonym/i.test(keyIn(type)))
  if (isMissing(one)) return decided(false)
  return one.is === 'plain' && (one.value ?? undefined) === undefined
    ? plain(false)
    : tested(way.isOf(one, type))
}

/** `orders.filter(owner=request.user)` fails: nobody is in no table. */
const asksTable: Does = (way, { named }) => {
  if (way.incomplete || ![...(named?.values() ?? [])].some(isVisitor)) return undefined
  way.miss()
  throw new Thrown(errorOf('TypeError', [plain(500)]))
}

/** `get_object_or_404(cars, path=request.GET.get('path'))` finds none without that. */
const findsRow: Does = (way, args) => {
  if (!way.incomplete || ![...args.slice(1), ...(args.named?.values() ?? [])].some(isMissing))
    return undefined
  way.miss()
  throw new Thrown(errorOf('NotFound', [plain(404)]))
}

/** `UUID(request.args.get('owner'))` fails without that: nothing is no text. */
const readsText: Does = (way, [first = unknown]) => {
  if (!way.incomplete || !isMissing(first)) return undefined
  way.miss()
  throw new Thrown(errorOf('TypeError', [plain(500)]))
}

/** `re.match(r'Bearer (\\S+)', header)`, `bearer.match(header)` */
const matches: Does = (_, [first = unknown, second = unknown], { path, self }) => {
  const isOfModule = /^(?:re|regex)\.\w+$/.test(path)
  const given = isOfModule ? second : first
  return isEmpty(given) ? missing : matching(lastOf(path), isOfModule ? first : self, given)
}

/** What functions do whose names say it all. */
const byName: Record<string, Does> = {
  list: listOf,
  set: listOf,
  dict: (_, args) => (args.length === 0 && !args.named ? objectOf({}) : (args[0] ?? unknown)),
  bool: same,
  str: same,
  int: (way, args, call) => readsText(way, args, call) ?? args[0],
  float: readsText,
  Decimal: readsText,
  UUID: readsText,
  loads: readsText,
  strptime: readsText,
  fromisoformat: readsText,
  unquote: readsText,
  unquote_plus: readsText,
  b64decode: readsText,
  // `HttpResponse(json.dumps({'error': 'Which?'}))`
  dumps: same,
  url_for: same,
  reverse: same,
  reverse_lazy: same,
  partial: same,
  resolve: (way, _, { path }) => (path.startsWith('django.urls.') ? matchOf(way) : undefined),
  // No more stands before the addresses of most installations.
  get_script_prefix: () => plain('/'),
  get_authorization_header: (way) => way.look('header', 'Authorization'),
  len: (_, [first = unknown]) => (first.is === 'list' ? plain(first.items.length) : first),
  max: outermost,
  min: outermost,
  all: decidedBy(false),
  any: decidedBy(true),
  // What a program asks its plugins has no answers without any.
  send: (_, __, { path }) => (path.startsWith('blinker.') ? { is: 'list', items: [] } : undefined),
  getattr: memberOf,
  hasattr: memberOf,
  isinstance: isInstance,
  filter: asksTable,
  exclude: asksTable,
  create: asksTable,
  get_or_create: asksTable,
  update_or_create: asksTable,
  get_object_or_404: findsRow,
  aget_object_or_404: findsRow,
  // `hmac.compare_digest(token, settings.TOKEN)`
  compare_digest: (_, args) => (args.some(isEmpty) ? decided(false) : undefined),
  match: matches,
  fullmatch: matches,
  search: matches,
  findall: matches,
  // `Request(scope)`
  Request: (way) => way.request,
  HTTPConnection: (way) => way.request,
  // `if not Permission(RoleNeed('editor')).can()`: nobody has any before signing in.
  can: (way, _, { self }) => (self && isPermission(way, self) ? way.look('user', 'can') : undefined),
}

export function call(way: Way, { to, path, args, self }: ForeignCall): Thing | undefined {
  const [first = unknown] = args
  const name = lastOf(path)
  if (self && isVisitor(self)) return way.member(self, name)
  // `token = await oauth2_scheme(request)`, `oauth2_scheme.__call__(request)`
  const scheme = schemeOf(to) ?? (self?.is === 'started' ? schemeOf(self.value) : undefined)
  if (scheme?.by) return readBy(way, scheme)
  const part = self?.is === 'object' && !self.type ? partOf(way, self, name, args) : undefined
  if (part) return part
  if (way.incomplete && self && way.isRequest(self) && /^(?:get_)?json$|^form$/.test(name)) return sentIn(way)
  if (Object.hasOwn(byName, name)) return byName[name]!(way, args, { to, path, self })
  // Each request has a context of its own, in which middleware has put what it found.
  if (/^contextvars\.ContextVar(?:\(\))?\.get$/.test(path))
    return objectOf({}, (one) => (showsWho(one) ? way.look('user', one) : unknown))
  if (demandsToken.test(name)) {
    way.signIns.push(signInBy('bearerAuth'))
    const optional = args.named?.get('optional')
    if (optional && way.truthOf(optional)) return missing
    way.miss()
    throw new Thrown(errorOf('unauthorized', [plain(401)]))
  }
  if (readsToken.test(name) && to) {
    way.signIns.push(signInBy('bearerAuth'))
    return way.look('user', name)
  }
  // `client.authorize_access_token(request)`: the request brings what another site has said of the user.
  if (signsIn.test(name)) {
    way.isSigningIn = true
    return unknown
  }
  if (aborts.test(name)) throw new Thrown(errorOf(name, args))
  if (handsOn.test(name)) return passOn(way)
  // `return login_required(view)(*args)`
  const guard = first.is === 'function' || isView(first) ? foreignDecorator(path) : undefined
  if (guard) return native(() => way.obey(guard, first))
  // `HttpResponseForbidden()` is an answer, and no error.
  if (makesError.test(path) && !/\bHttpResponse\w+$/.test(path)) return undefined
  // `has_group(user, groups)`
  if (args.some(isVisitor)) return missing
  return responseOf(path, args) ?? (servesAll.test(path) && !args.some(isMissing) ? unknown : undefined)
}

/** Of `flask_principal`, or one of the program that builds on that */
function isPermission({ tracer }: Way, one: Thing): boolean {
  if (one.is === 'started' && one.value.is === 'outside') return one.value.path.startsWith(principal)
  return one.is === 'object' && one.type !== undefined && foreignBases(tracer, one.type).includes(principal)
}
const principal = 'flask_principal.Permission'

/** `re.compile(r'^/static/').match(request.path)`, where both are known */
function matching(how: string, pattern: Thing | undefined, given: Thing): Thing | undefined {
  const text = textIn(given)
  const made =
    pattern?.is === 'started' && pattern.value.is === 'outside' ? pattern.value.args?.[0] : undefined
  const said = textIn(pattern) ?? textOf(made)
  if (text === undefined || (said === undefined && !made)) return undefined
  // `re.compile(settings.LOGIN_URL)`: whatever it is, it leads to that page.
  if (said === undefined) return /LOGIN/.test(wordsOf(made)) ? tested(isSignIn.test(text)) : undefined
  const whole = `(?:${said.replace(holes, '')})`
  const fits = fitting(how === 'match' ? `^${whole}` : how === 'fullmatch' ? `^${whole}$` : whole)
  return fits && tested(fits(text))
}

/** What stands in a value that only the running program knows: `env('LOGIN_URL').lstrip('/')` */
const wordsOf = (value: Value | undefined, depth = 0): string =>
  value?.is === 'outside' && depth < 4
    ? [value.path, ...[value.self, ...(value.args ?? [])].map((one) => wordsOf(one, depth + 1))].join(' ')
    : (textOf(value) ?? '')

/** `options.values()`, `options.get('page', 1)`, where all of a dictionary is known */
function partOf(way: Way, one: Of<'object'>, name: string, [key, usual]: Given): Thing | undefined {
  const { members, reads } = one
  // `'code' in request.args`, `'Authorization' in request.headers`
  if (reads && name === 'has' && keyIn(key))
    return isMissed(way.member(one, keyIn(key))) ? decided(false) : unknown
  if (reads || members.has('...')) return undefined
  if (name === 'values') return { is: 'list', items: [...members.values()] }
  const at = /^(?:get|has)$/.test(name) ? textIn(key) : undefined
  if (at === undefined) return undefined
  // `'error' in found`
  return name === 'has' ? plain(members.has(at)) : (members.get(at) ?? usual ?? plain(null))
}

/** `JsonResponse({}, status=401)`, `HttpResponseForbidden()`, `redirect(url_for('login'))` */
function responseOf(path: string, args: Given): Thing | undefined {
  const name = lastOf(path)
  // What a handler has given may be a response already.
  const isMade = args[0]?.is === 'object' && args[0].members.has('status')
  if (name === 'make_response' && isMade && !args[1]) return args[0]
  const code = ['status_code', 'status', 'code'].map((one) => args.named?.get(one)).find(statusIn)
  // `jsonify(error='Which car?')`
  const parts = name === 'jsonify' && args.named ? objectOf(Object.fromEntries(args.named)) : unknown
  const said = args[0] ?? args.named?.get('content') ?? args.named?.get('detail') ?? parts
  if (/redirect/i.test(name)) {
    const to = args[0] ?? args.named?.get('url')
    return responseWith(plain(302), unknown, /log_?in/i.test(name) || !to ? plain(name) : to)
  }
  if (code) return responseWith(code, said)
  const [, kind] = /^HttpResponse(\w+)$/.exec(name) ?? []
  if (kind) return responseWith(plain(statusNamed(kind) ?? 200), said)
  const [, status] = args
  return /Response$|^(?:jsonify|make_response)$/.test(name)
    ? responseWith(statusIn(status) ? status : plain(200), said)
    : undefined
}
