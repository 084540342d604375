/*
 * Turns request matchers into things whose `matches` and `matcher` can be asked of a request.
 * matcherMade starts from constructor arguments, matcherKept from the value of a field, which it
 * converts from the inside out before handing it to matcherMade. Combined matchers ask their parts
 * through the same `matches`, so they can be nested. What can't be told stays unknown on the way
 * up instead of counting as no match.
 */
import { plainTextOf, type Value } from '../../../program/values'
import { type Given, objectOf, plain, type Thing, textIn, unknown } from '../../../sign-in/anonymous/things'
import { fits } from '../path-patterns'
import { allHold, negated, type Perhaps, someHold } from '../perhaps'
import { lastOf, natives } from './words'

// What Spring Security asks of addresses: `new AntPathRequestMatcher("/login")`.

/** `new AntPathRequestMatcher("/login", "POST")` */
const matcher = (args: Given): Thing => {
  const [pattern, method] = args.map(textIn)
  return objectOf({
    ...natives('matches matcher', ([request]) => {
      const said = (name: string) => {
        const member = request?.is === 'object' ? request.members.get(name) : undefined
        return member?.is === 'native' ? textIn(member.does([])) : undefined
      }
      const path = said('getServletPath')
      if (pattern === undefined || path === undefined) return unknown
      // Without a method the pattern alone decides. With ("/login", "POST"), a GET of /login fits
      // the pattern, but 'GET' isn't 'POST', so the answer is false.
      return plain(fits(pattern, path) && (method === undefined || method === said('getMethod')))
    }),
    '...': unknown,
  })
}

/**
 * hasOwn keeps names that every object inherits, such as `toString`, from being taken for a
 * joining class. Names outside the table are read as a pattern with an optional method.
 */
export const matcherMade = (path: string, args: Given): Thing =>
  Object.hasOwn(joining, path) ? joined(joining[path]!, args) : matcher(args)

/** `private final RequestMatcher open = new AntPathRequestMatcher("/login")` */
export function matcherKept(value: Value): Thing {
  if (value.is === 'list') return { is: 'list', items: value.items.map(matcherKept) }
  const name = value.is === 'outside' ? (value.maker ?? value.path).replace(/\(\)$/, '') : ''
  if (value.is === 'outside' && /RequestMatcher$/.test(name))
    return matcherMade(lastOf(name), (value.args ?? []).map(matcherKept))
  const said = plainTextOf(value)
  return said === undefined ? unknown : plain(said)
}

const joining: Record<string, (all: readonly Perhaps[]) => Perhaps> = {
  OrRequestMatcher: someHold,
  AndRequestMatcher: allHold,
  NegatedRequestMatcher: ([one]) => negated(one),
}

/** `new OrRequestMatcher(new AntPathRequestMatcher("/login"), …)`, also of a list */
const joined = (join: (all: readonly Perhaps[]) => Perhaps, args: Given): Thing => {
  const parts = args.flatMap((one) => (one.is === 'list' ? one.items : [one]))
  return objectOf({
    ...natives('matches matcher', (given) => {
      const holds = join(
        parts.map((part) => {
          const matches = part.is === 'object' ? part.members.get('matches') : undefined
          const said = matches?.is === 'native' ? matches.does(given) : unknown
          // Three outcomes: true, false, or undefined where a part gives no plain answer, which
          // `join` has to weigh.
          return said.is === 'plain' ? said.value === true : undefined
        }),
      )
      return holds === undefined ? unknown : plain(holds)
    }),
    '...': unknown,
  })
}
