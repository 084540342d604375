/*
 * Turns the matcher expressions of security rules into Matcher values that answer true, false or
 * undefined, the last where it can't be told. The path starts in matcherOf, which goes by the kind
 * of value: lists and alternatives are joined, functions are run against a made-up request by
 * ofCode, and things of libraries go to ofPackage, which knows them by name. matcherFor reads
 * argument lists that mix methods and paths, and calls back into matcherOf for the rest. What
 * can't be read ends as `unread`, so that doubt is never turned into a plain yes or no. Exactness
 * is worked out alongside, for callers that order or compare matchers.
 */
import { fitting } from '../../program/fitting-pattern'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  holes,
  type Located,
  type Module,
  oneOf,
  plainTextOf,
  textOf,
  type Value,
} from '../../program/values'
import { End } from '../../sign-in/anonymous/ends'
import { waysThrough } from '../../sign-in/anonymous/ways'
import { javaLanguage } from './anonymous/language'
import { handedTo } from './anonymous/requests'
import { saidInCode } from './packages'
import { patternTest } from './path-patterns'
import { allHold, negated, type Perhaps, someHold } from './perhaps'
import { Sight } from './sight'

// Which requests a rule is for: `requestMatchers(GET, "/cars/**")`, `new OrRequestMatcher(…)`, `request -> …`.

/** A request that a rule is asked about. Its variables have a value that no rule names. */
export interface Asked {
  /**
   * Compared letter by letter in ofMethod, so it has to be in capitals, as methodIn yields it.
   */
  method: string
  /** Without the path of the whole program. */
  path: string
}

export interface Matcher {
  /**
   * Undefined means that it can't be told; callers have to keep that apart from false.
   */
  fits(asked: Asked): Perhaps
  /** How much of an address it names; nothing, where it is for all. */
  exactness: number
}

export const everything: Matcher = { fits: () => true, exactness: 0 }
/** Any request may be one of those that are out of sight. */
export const unread: Matcher = { fits: () => undefined, exactness: 0 }

export function anyOf(all: readonly Matcher[]): Matcher {
  const [only = unread] = all
  if (all.length < 2) return only
  return {
    fits: (asked) => someHold(all.map((one) => one.fits(asked))),
    exactness: Math.min(...all.map(({ exactness }) => exactness)),
  }
}

export const allOfThem = (all: readonly Matcher[]): Matcher => ({
  fits: (asked) => allHold(all.map((one) => one.fits(asked))),
  exactness: Math.max(0, ...all.map(({ exactness }) => exactness)),
})

/**
 * Turns round what anyOf answers for the whole list. The exactness is fixed, because the addresses
 * inside are those that it is not for.
 */
const noneOf = (all: readonly Matcher[]): Matcher => ({
  fits: (asked) => negated(anyOf(all).fits(asked)),
  exactness: 1,
})

export const ofMethod = (method: string): Matcher => ({
  fits: (asked) => asked.method === method,
  exactness: 1,
})

/** `/**` */
const isAll = /^\/?\*\*$/

export function ofPath(pattern: string): Matcher {
  if (isAll.test(pattern)) return everything
  const test = patternTest(pattern)
  return { fits: ({ path }) => test(path), exactness: Math.max(1, pattern.replace(/\*.*$/, '').length) }
}

/**
 * One anchor at either end is taken off and put back around a group, so that `a|b` is anchored as
 * a whole and not only at its outer ends. A pattern that isn't known, or that `fitting` makes
 * nothing of, can't be told.
 */
function ofExpression(pattern: string | undefined): Matcher {
  const test = pattern === undefined ? undefined : fitting(`^(?:${pattern.replace(/^\^|\$$/g, '')})$`)
  return test ? { fits: ({ path }) => test(path), exactness: 1 } : unread
}

/** `HttpMethod.GET`, or its name */
export const methodIn = (one: Value): string | undefined =>
  one.is === 'outside'
    ? /(?:^|\bHttpMethod\.)(GET|HEAD|POST|PUT|PATCH|DELETE|OPTIONS|TRACE)$/.exec(one.path)?.[1]
    : /^(?:GET|HEAD|POST|PUT|PATCH|DELETE|OPTIONS)$/.exec(plainTextOf(one) ?? '')?.[0]

/** What only the running program knows may be anything: `base + "/users/**"`; of a whole pattern it says nothing. */
function pathsIn(value: Value): Matcher | undefined {
  const said = textOf(value)
  if (said === undefined || said.replace(holes, '') === '') return undefined
  const whole = said.replace(holes, (_, __, at) => (at === 0 ? '**' : '*'))
  // A setting may have several.
  return anyOf(whole.split(/\s*,\s*(?=\/)/).map(ofPath))
}

const joining: Record<string, (all: readonly Matcher[]) => Matcher> = {
  OrRequestMatcher: anyOf,
  OrServerWebExchangeMatcher: anyOf,
  anyOf,
  AndRequestMatcher: allOfThem,
  AndServerWebExchangeMatcher: allOfThem,
  allOf: allOfThem,
  NegatedRequestMatcher: noneOf,
  NegatedServerWebExchangeMatcher: noneOf,
  not: noneOf,
}

/** `new AntPathRequestMatcher("/cars")`, `mvc.pattern("/cars")`, `antMatcher(GET, "/cars")`, `pathPattern("/cars")` */
const isOfPaths =
  /^(?:ant|mvc|path)Matchers?$|^(?:pattern|pathPattern|matcher)$|^(?:AntPath|Mvc|PathPattern)\w*(?:RequestMatcher|ExchangeMatcher)$/
const isOfExpressions = /^(?:regexMatcher|RegexRequestMatcher)$/

/** What the DSL has made of it already. */
export const matched = 'spring.matched'

export function matcherOf(tracer: Tracing, one: Value, module: Module): Matcher {
  // `open.getUrls().forEach(…)`, put together of annotations: those that have one are asked for that.
  const hidden = () => (gathersMarked(tracer, module.path) ? noRequest : unread)
  const read = () => pathsIn(one) ?? hidden()
  switch (one.is) {
    case 'either':
      return anyOf(one.of.map((each) => matcherOf(tracer, each, module)))
    case 'list': {
      // An array that code fills begins with what any of its items is.
      const items = one.items.filter((item) => !(isBare(item) && one.items.length > 1))
      const all = items.map((item) => matcherOf(tracer, item, module))
      // The list is complete where it is closed, or where a bare first item was dropped because
      // code has filled the array. Otherwise, and for an empty list, the hidden rest is joined to
      // what was read.
      const isWhole = items.length > 0 && (!one.open || items.length < one.items.length)
      return anyOf(isWhole ? all : [...all, hidden()])
    }
    case 'function':
      return ofCode(tracer, one)
    case 'object':
    case 'instance': {
      // A class of the program with a `matches` method of its own is asked by running that method;
      // anything else is read as text.
      const matches = tracer.member(one, 'matches', module)
      return matches.is === 'function' ? ofCode(tracer, matches) : read()
    }
    case 'outside':
      return ofPackage(tracer, one, module) ?? read()
    default:
      return read()
  }
}
const noRequest: Matcher = { fits: () => false, exactness: 1 }
const gathersMarked = saidInCode(/\bRequestMappingHandlerMapping\b[\s\S]*?\bgetHandlerMethods\(\)/)

function ofPackage(tracer: Tracing, one: Located<'outside'>, module: Module): Matcher | undefined {
  // Such a value carries a finished Matcher in its data, so nothing is read again.
  if (one.path === matched) return one.data as Matcher
  // `RequestMatcher open = new OrRequestMatcher(…)`
  const name = (one.maker ?? one.path).replace(/\(\)$/, '').split('.').at(-1)!
  const args = one.args ?? []
  if (/\bAnyRequestMatcher\b|^anyExchange$/.test(one.path)) return everything
  // Spring itself answers these.
  if (/\bEndpointRequest\./.test(one.path)) return ofPath('/actuator/**')
  // A rule for these fits no request that is asked about, so it never decides.
  if (/\bPathRequest\./.test(one.path)) return noRequest
  // Without the check for own keys, a call named `toString` or `constructor` would find a function
  // of the prototype and be taken for a joining matcher.
  const join = Object.hasOwn(joining, name) ? joining[name]! : undefined
  // Closed lists are opened first, so `new OrRequestMatcher(List.of(a, b))` reads the same as one
  // with `a, b`.
  if (join) return join(args.flatMap((arg) => flat(arg)).map((arg) => matcherOf(tracer, arg, module)))
  if (isOfExpressions.test(name))
    return matcherFor(tracer, args, module, (arg) => ofExpression(plainTextOf(arg)))
  // Undefined sends matcherOf on to reading the value as plain text.
  return isOfPaths.test(name) ? matcherFor(tracer, args, module) : undefined
}

/**
 * A matcher type without arguments names no address; in a list it only shows what kind its items
 * are.
 */
const isBare = (one: Value): boolean => one.is === 'outside' && /Matcher$/.test(one.path) && !one.args

/**
 * An open list stays in one piece, because matcherOf has to see that more may be in it.
 */
const flat = (value: Value): readonly Value[] => (value.is === 'list' && !value.open ? value.items : [value])

/** `(GET, "/cars", "/shops/**")`, in whatever order */
export function matcherFor(
  tracer: Tracing,
  args: readonly Value[],
  module: Module,
  read = (one: Value): Matcher => matcherOf(tracer, one, module),
): Matcher {
  const all = args.flatMap(flat).filter(({ is }) => is !== 'constant')
  // An argument that may be one of several methods gives each of them.
  const methods = all.flatMap((one) => allOf(one).flatMap((each) => methodIn(each) ?? []))
  // `new MvcRequestMatcher(introspector, "/cars")`
  const isPart = (one: Value) =>
    methodIn(oneOf(one)) !== undefined || /Introspector|Parser$/.test(pathOf(one))
  const others = all.filter((one) => !isPart(one))
  const ofMethods = methods.length > 0 ? [anyOf(methods.map(ofMethod))] : []
  if (others.length === 0) return methods.length > 0 ? ofMethods[0]! : unread
  return allOfThem([...ofMethods, anyOf(others.map(read))])
}

/**
 * Gives an empty text for values that aren't from outside, so that callers can test it with a
 * pattern straight away.
 */
export const pathOf = (value: Value | undefined): string => {
  const one = oneOf(value)
  return one.is === 'outside' ? one.path : ''
}

/** `request -> request.getRequestURI().startsWith("/open")` is asked with such a request. */
function ofCode(tracer: Tracing, code: Located<'function'>): Matcher {
  const fits = ({ method, path }: Asked) => {
    const target = { method, path, below: path, annotated: { method: [], type: [] } }
    const ways = waysThrough(tracer, {
      language: javaLanguage(undefined),
      // The function gets the made-up request as its only argument, and what it returns is decided
      // as a condition: true ends as passed, false as refused.
      handOver(way) {
        const { request } = handedTo(way, code, new Sight(target))
        return {
          request,
          args: () => [request],
          answer: (given) => new End(way.decide(given) ? 'passed' : 'refused'),
        }
      },
      asked: target,
      functions: [code],
      hasHandler: false,
    })
    const [first] = ways
    // The answer counts only where the search wasn't cut short and the ways all end alike. If one
    // passes and another is refused, the code depends on something unknown, and the answer is
    // undefined.
    const isOne = !ways.isCut && ways.every(({ how }) => how === first?.how)
    return isOne && first?.how !== 'open' ? first?.how === 'passed' : undefined
  }
  return { fits, exactness: 1 }
}
