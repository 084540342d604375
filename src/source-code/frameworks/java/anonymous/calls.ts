import { fitting } from '../../../program/fitting-pattern'
import { Thrown } from '../../../sign-in/anonymous/ends'
import { noToken } from '../../../sign-in/anonymous/foreign'
import { not, same } from '../../../sign-in/anonymous/operators'
import {
  decided,
  type Given,
  isMissing,
  missing,
  native,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  textIn,
  unknown,
} from '../../../sign-in/anonymous/things'
import type { ForeignCall, Way } from '../../../sign-in/anonymous/way'
import { statusNamed } from '../../status'
import { sourceWithNames } from '../credentials'
import { fits } from '../path-patterns'
import { settingNamed } from '../settings'
import { matcherKept } from './matchers'
import { builtResponse, responseOf, securityContext } from './requests'
import { ofShiro, router, shiroSubject } from './shiro-and-sa-token'
import { demand, lastOf, nothing, showsWho, typeName } from './words'

// What packages of Java do with an anonymous request.

/** What services out of sight were given, who may have filled in what it lacks: `cars.save(car)`. */
export const handedOn = new WeakSet<Thing>()

export const tellsFailure =
  /^(?:fail(?:ed|ure)?|error|badRequest|invalid)(?=[A-Z]|$)|^(?:gen|make|build|return)(?:Fail|Error)/
export const tellsNoUser = /^(?:un|not?|need)_?(?:log(?:ged)?_?in|auth\w*)$/i
export const failure = () => objectOf({ code: plain(500) })
const findsByKey = /^(?:get|select)By(?:Id|PrimaryKey)$/
/** What makes something of a text can't do that with null, and neither can what takes plain numbers. */
const needsAll =
  /^(?!String\.)[A-Z]\w*\.(?:valueOf|parse(?:Int|Long|Double|Float|Short|Byte)?|fromString)$|^(?:PageHelper\.(?:startPage|offsetPage)|PageRequest\.of)$/
/** `rules.validate(order)` fills in nothing. */
const onlyLooks = /^(?:valid|check|verif|assert|ensure|accepts|supports|(?:is|has|can)[A-Z])/
const checksToken = /(?:^|\.)(?:parse\w*(?:Claims|Jws|Jwt|Token)|decode\w*|verify\w*|validate\w*)$/i

/** `import static org.springframework.util.StringUtils.hasText` */
function withOwner({ module }: Way, path: string): string {
  const from = path.includes('.') ? undefined : module.code.imports.find(({ local }) => local === path)?.from
  const owner = from && lastOf(from)
  return owner && /^[A-Z]/.test(owner) ? `${owner}.${path}` : path
}

/** `openPaths.contains(address)`, `exchange.place().startsWith("/open")` */
const isOfAddress = (one: Thing | undefined): boolean =>
  one?.is === 'plain' && (one.tells !== undefined || /^\/\w/.test(String(one.value)))

export function call(way: Way, { to, path: said, args, self }: ForeignCall): Thing | undefined {
  const path = self ? said : withOwner(way, said)
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (isOfAddress(self) || args.some(isOfAddress)) way.seeRoute()
  // That of Vert.x, from wherever its context comes
  if (name === 'normalizedPath' && way.request) return way.call(way.member(way.request, 'getRequestURI'), [])
  if (/^(?:Optional|Mono)\.empty$/.test(path)) return plain(undefined)
  if (self?.is === 'plain' && self.value === undefined && !self.isMissed) {
    if (/^is(?:Present|Empty)$/.test(name)) return plain(name === 'isEmpty')
    if (name === 'orElse') return first
  }
  // `tenant.getKey().equals(key)`, where the request has none
  if (self && isMissing(first) && /^(?:equals(?:IgnoreCase)?|contentEquals|startsWith)$/.test(name))
    return decided(false)
  // `roles.getById(order.getRoleId())` of MyBatis gives null, and not an empty `Optional`.
  if (way.incomplete && isMissing(first) && findsByKey.test(name)) return nothing
  // `asSystem(() -> tenants.find(key))`, where that calls `operation.get()`
  if (self?.is === 'function' && /^(?:get|accept|test|run)$/.test(name)) return way.call(self, args)
  // `tenants.stream().filter(one -> one.getKey().equals(key)).findFirst()`
  if (name === 'filter' && self?.is === 'unknown' && first.is === 'function') {
    const held = way.call(first, [something])
    return held.is === 'plain' && held.isMissed && !held.value ? missing : unknown
  }
  // `Mono.fromCallable(() -> settings.isOpen()).flux().switchMap(isOpen -> …)`
  if (/^(?:switchMap|concatMap|flatMapMany)$/.test(name) && first.is === 'function')
    return way.call(first, [self ?? unknown])
  // `orders.find(id).map(order -> …)`: there may be none.
  const isMaybe = way.isLast && self === unknown && first.is === 'function'
  if (isMaybe && /^(?:map|flatMap|ifPresent)$/.test(name) && !way.choose()) return plain(undefined)
  // `….orElseGet(() -> make(order.getKind()))` is done only for want of one.
  if (way.incomplete && self && self.is !== 'plain' && name === 'orElseGet')
    return self.is !== 'unknown' || way.choose() ? self : way.call(first, [])
  // `private static final ThreadLocal<User> current`, where a filter has put who it is
  if (name === 'get' && self && keepsUser(self)) return way.look('user', '')
  if (name === 'matches' && self?.is === 'started' && self.value.is === 'outside') {
    const kept = matcherKept(self.value)
    if (kept.is === 'object') return way.call(way.member(kept, name), args)
  }
  const known = knownByPath(way, path, args)
  if (known) return known
  // `HandlerInterceptor.super.preHandle(…)`
  if (name === 'preHandle') return plain(true)
  if (/^(?:Response|ResponseEntity|ServerResponse|HttpResponse)\.\w+$/.test(path))
    return builtResponse(name === 'status' ? first : plain(Number(statusNamed(name) ?? 200)))
  if (/^(?:find|get|has|is)\w*Annotat\w*$/.test(name) && args.length > 1 && first.is === 'object')
    return way.call(way.member(first, /^(?:has|is)/.test(name) ? 'hasAnnotation' : 'getAnnotation'), [second])
  // `routes.find(request).isAnnotationPresent(Open.class)`
  if (/^(?:get|is|has)\w*Annotation(?:Present)?$/.test(path) && way.request)
    return way.call(way.member(way.call(way.member(way.request, 'getResourceMethod'), []), path), args)
  const compared = /^(?:StringUtils|StrUtil|CharSequenceUtil)\./.test(path)
    ? comparedTexts(name, args)
    : undefined
  if (compared !== undefined) return plain(compared)
  const setting = settingAsked(way, name, args)
  if (setting) return setting
  // `MapUtils.getString(params, "ids")`
  if (way.incomplete && /^MapUtils?\.get\w+$/.test(path)) return way.call(way.member(first, 'get'), [second])
  // `Kind.valueOf(null)` of an enumeration
  const isOfEnum = name === 'valueOf' && self?.is === 'started' && self.value.is === 'type'
  if (way.incomplete && args.some(isMissing) && (isOfEnum || needsAll.test(path))) return demand(way, missing)
  // `Tokens.verify(null)` throws, of whatever package it is.
  // Of inputs, that isn't sure: `checker.validateAccess(carId, ownerId)` may do with one of them.
  const isUnsure = way.incomplete && /(?:^|\.)validate\w*$/.test(path)
  const key = (way.incomplete ? args.slice(0, 1) : args).find(isMissing)
  if (key && !isUnsure && checksToken.test(path)) return demand(way, key)
  const isStatic = to !== undefined && /^[A-Z]/.test(path)
  // `ShopException.fail(Answers.NOT_LOGIN)`
  if (isStatic && /(?:Exception|Error)\.(?:fail|raise|throw\w*|cast)$/.test(path)) throw new Thrown(noToken)
  if (!isStatic && !onlyLooks.test(name)) for (const one of args) handedOn.add(one)
  // `R.failed("Which car?")`
  if (way.incomplete && isStatic && tellsFailure.test(name)) return failure()
  if (!isStatic || args.length === 0) return undefined
  return helped(way, path, args)
}

/** `environment.getProperty("shop.path")`, `environment.getActiveProfiles()` */
function settingAsked(way: Way, name: string, [first, other]: Given): Thing | undefined {
  const isProfile = name === 'getActiveProfiles'
  const asked = isProfile ? 'spring.profiles.active' : name === 'getProperty' ? textIn(first) : undefined
  if (asked === undefined) return undefined
  const said = settingNamed(way.tracer.program, asked, way.module.path)
  if (said?.includes('${') || (isProfile && !said)) return unknown
  if (isProfile) return { is: 'list', items: said!.split(/[\s,]+/).map((one) => plain(one)) }
  return said === undefined && other?.is === 'plain' ? other : plain(said ?? null)
}

/** `StringUtils.isBlank(key)`, `Objects.requireNonNull(key)`, `List.of(key)` */
function helped(way: Way, path: string, args: Given): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (isSomeText(first) && /^(?:is|has)/.test(name)) return unknown
  switch (name) {
    case 'isEmpty':
    case 'isBlank':
    case 'isNull':
    case 'isNullOrEmpty':
      return not(way, first)
    case 'isAnyEmpty':
    case 'isAnyBlank':
    case 'isContainEmpty':
    case 'hasEmpty':
    case 'hasBlank':
    case 'hasNull':
      return args.some(isMissing) ? decided(true) : unknown
    case 'isNoneEmpty':
    case 'isNoneBlank':
    case 'isAllNotEmpty':
    case 'isAllNotBlank':
      return args.some(isMissing) ? decided(false) : unknown
    case 'isNotEmpty':
    case 'isNotBlank':
    case 'isNotNull':
    case 'nonNull':
    case 'hasText':
    case 'hasLength':
      return not(way, not(way, first))
    case 'equals':
    case 'equalsIgnoreCase':
    case 'isEqual':
      return same(way, first, second, false)
    case 'requireNonNull':
    case 'checkNotNull':
    case 'notNull':
    case 'notEmpty':
    case 'notBlank':
      return demand(way, first)
    case 'of':
    case 'ofNullable':
    case 'just':
    case 'justOrEmpty':
    case 'trim':
    case 'trimToNull':
    case 'strip':
    case 'stripToNull':
    case 'valueOf':
      if (/^(?:List|Set|Stream)\b/.test(path)) return { is: 'list', items: [...args] }
      return isMissing(first) ? missing : first
    case 'asList':
    case 'newArrayList':
    case 'newHashSet':
      return { is: 'list', items: [...args] }
    case 'matches':
      return fitsWhole(textIn(first), textIn(second))
    default:
      return undefined
  }
}

/** `private static String path`, which nothing has filled so far */
const isSomeText = (one: Thing): boolean =>
  one.is === 'started' && one.value.is === 'instance' && typeName(one.value.typed.type) === 'String'

/** `StringUtils.startsWithAny(address, "/login", "/open/")`; undefined unless both sides are known. */
function comparedTexts(name: string, [whole, ...parts]: Given): boolean | undefined {
  const [, how, any] = /^(startsWith|endsWith|contains|equals)(Any)?$/.exec(name) ?? []
  const said = whole && textIn(whole)
  const given = parts.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  if (!how || said === undefined || given.length === 0 || (!any && given.length > 1)) return undefined
  const isNull = (one: Thing) => one.is === 'plain' && (one.value ?? undefined) === undefined
  const all = given.filter((one) => !isNull(one)).map(textIn)
  const holds = (part: string) =>
    how === 'startsWith'
      ? said.startsWith(part)
      : how === 'endsWith'
        ? said.endsWith(part)
        : how === 'contains'
          ? said.includes(part)
          : said === part
  if (all.some((part) => part !== undefined && holds(part))) return true
  return all.includes(undefined) ? undefined : false
}

function keepsUser(one: Thing): boolean {
  const value = one.is === 'started' ? one.value : undefined
  if (value?.is !== 'outside' || !/ThreadLocal\b/.test(value.path)) return false
  return value.self?.is === 'type' && isOfPerson.test(value.self.code.name)
}
const isOfPerson = /user|member|account|login|staff|admin|principal|session|^basecontext/i

/** What well-known classes give. */
function knownByPath(way: Way, path: string, args: Given): Thing | undefined {
  const [first = unknown, second = unknown] = args
  const name = lastOf(path)
  if (/^SecurityContextHolder\.getContext$/.test(path)) return securityContext(way)
  if (path === 'SecurityUtils.getSubject') return shiroSubject(way)
  const own = ofShiro(way, path)
  if (own) return own
  // `WebUtils.toHttp(request)`
  if (name === 'toHttp') return first
  const whole = /^StringUtils\.split/.test(path) ? textIn(first) : undefined
  if (whole !== undefined)
    return { is: 'list', items: whole.split(textIn(second) ?? ',').map((one) => plain(one.trim())) }
  // `HttpStatus.UNAUTHORIZED.value()`
  if (/^HttpStatus\.\w+\.\w*(?:[vV]alue|[cC]ode)$/.test(path))
    return plain(Number(statusNamed(path.split('.')[1]!)))
  if (/^(?:StpUtil|[sS]tpLogic[\w()]*)\./.test(path)) {
    const found = way.look('session', '')
    return /^(?:check|getLoginId(?!DefaultNull))/.test(name) ? demand(way, found) : found
  }
  // `MDC.get("token")`, which a filter has put there
  if (path === 'MDC.get' && showsWho.test(textIn(first) ?? '')) return way.look('user', '')
  if (/^RequestContextHolder\./.test(path))
    return objectOf({
      getRequest: native(() => way.request!),
      getResponse: native(responseOf),
      '...': unknown,
    })
  if (/^(?:WebUtils|(?:Jakarta)?ServletUtil)\.getCookie$/.test(path))
    return way.look('cookie', textIn(second) ?? '')
  // Hutool's `ServletUtil.getHeaderIgnoreCase(request, "X-Key")`
  if (/^(?:Jakarta)?ServletUtil\.getHeader/.test(path))
    return way.call(way.member(first, 'getHeader'), [second])
  if (/^SaRouter\./.test(path)) return router(way, true, name, args)
  if (name === 'getBean') {
    const type = first.is === 'started' && first.value.is === 'type' ? first.value : undefined
    // It lists the addresses of all handlers when the program starts.
    if (type && sourceWithNames(way.tracer, type.module).includes('RequestMappingHandlerMapping'))
      return objectOf({}, () => native(() => ({ is: 'list', items: [plain('/**')] })))
    const value =
      type &&
      way.tracer.instance({ type: { is: 'named', name: type.code.name, of: [] }, module: type.module })
    return value && started(value, true)
  }
  // `ValidationUtils.rejectIfEmpty(errors, "name", "Which?")`
  if (/^ValidationUtils\.rejectIfEmpty/.test(path)) {
    if (!isMissing(way.call(way.member(first, 'getFieldValue'), [second]))) return unknown
    way.miss()
    return way.call(way.member(first, 'rejectValue'), [second])
  }
  // `matcher.match("/open/**", request.getRequestURI())`
  if (/^match(?:es|Start)?$/.test(name) && args.length === 2) {
    const [pattern, address] = args.map(textIn)
    return pattern !== undefined && address !== undefined && pattern.startsWith('/')
      ? plain(fits(pattern, address))
      : undefined
  }
  return undefined
}

/** `"/login".matches("/log.*")` */
function fitsWhole(pattern: string | undefined, text: string | undefined): Thing {
  const test = pattern === undefined || text === undefined ? undefined : fitting(`^(?:${pattern})$`)
  return test ? plain(test(text!)) : unknown
}
