/*
 * Reads the `<http>` elements of Spring Security's XML settings into the same Chain objects that
 * the rest of the security code asks. readSecurityFiles adds them to the shared list of chainsOf;
 * filesOf supplies the texts with comments removed and constants filled in. chainsInFiles cuts a
 * text into elements, and chainOf makes of each its scope, rules and ways to sign in. Beans that
 * an element refers to by id are looked up across all these files, since they may stand in another
 * one.
 */
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { plainTextOf } from '../../program/values'
import { withoutDoubles } from '../../sign-in/guards'
import { signInBy } from '../../sign-in/sign-ins'
import { isTestFile } from '../../test-files'
import { letsPass } from './access-expressions'
import { credentialsIn, sourceWithNames } from './credentials'
import { notePlaced } from './filter-outcomes'
import { allOfThem, anyOf, everything, type Matcher, ofMethod, ofPath, unread } from './request-matchers'
import { type Chain, chainsOf } from './security-chains'
import { signInBySession } from './sign-in'

// Spring Security's chains as XML has them: `<http pattern="/api/**"><intercept-url … /><custom-filter … /></http>`.

const attribute = (tag: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(tag)?.[1]

/**
 * A file is worth cutting up only if it says which addresses are open or closed, or gives a chain
 * a pattern.
 */
const saysWho = /\bintercept-url\b|\ssecurity="none"|<(?:\w+:)?http\s[^>]*\bpattern=/

/**
 * Comments go first, so that rules which are commented out don't count.
 */
const filesOf = once((tracer: Tracing): [path: string, text: string][] =>
  [...tracer.program.settings].flatMap(([path, text]): [string, string][] =>
    path.endsWith('.xml') && !isTestFile(path)
      ? [[path, withConstants(tracer, text.replace(/<!--[\s\S]*?-->/g, ''))]]
      : [],
  ),
)

/** `pattern="/#{T(shop.web.Cars).URL}/**"` names a constant of the code. */
const withConstants = (tracer: Tracing, text: string): string =>
  text.replace(/#\{\s*T\((?:\w+\.)*(\w+)\)\.(\w+)\s*\}/g, (whole, name: string, constant: string) => {
    const [module] = tracer.program.defining('java', name)
    const type = module?.types.get(name)
    // The expression stays as written where the class or its constant can't be read.
    return (type && plainTextOf(tracer.member(type, constant, module!))) ?? whole
  })

/** What makes the object of that name, which may stand in another file. */
function beanOf(tracer: Tracing, id: string): string {
  // Takes either a tag that closes itself or everything up to the closing tag of the same name,
  // which the back reference ensures.
  const tag = new RegExp(`<([\\w:-]+)\\b[^>]*\\bid="${id}"(?:[^>]*/>|[\\s\\S]*?</\\1>)`)
  for (const [, text] of filesOf(tracer)) {
    // The plain search comes first and spares the costly pattern for files that don't have the id.
    const [bean] = text.includes(`id="${id}"`) ? (tag.exec(text) ?? []) : []
    if (bean) return bean
  }
  // An empty text lets the patterns of the callers find nothing, without a check for a missing
  // bean.
  return ''
}

/** `<bean id="ofNews" class="…AntPathRequestMatcher"><constructor-arg value="/news/**"/></bean>`; others are out of sight. */
function matchedBy(tracer: Tracing, id: string): Matcher {
  // Only values that begin with a slash are taken for paths, so other arguments of the bean are
  // passed over.
  const paths = Array.from(beanOf(tracer, id).matchAll(/\bvalue="(\/[^"]*)"/g), ([, path]) => ofPath(path!))
  return paths.length > 0 ? anyOf(paths) : unread
}

/** A `CompositeFilter` has others in it. */
function filtersOf(tracer: Tracing, id: string, depth = 0): string[] {
  const bean = beanOf(tracer, id)
  // The depth ends the search where composites refer to one another in a circle.
  if (!/\bclass="[\w.]*\bCompositeFilter"/.test(bean) || depth > 3) return [bean]
  return [...bean.matchAll(/<ref\s+bean="([^"]+)"/g)].flatMap(([, one]) => filtersOf(tracer, one!, depth + 1))
}

/** Where a filter that looks for credentials stands in a chain. */
const placesOfSignIn = /^(?:PRE_AUTH|BASIC_AUTH)_FILTER$/

/** What a filter of a package looks for, by its name. */
const waysNamed: [RegExp, SignIn][] = [
  [/^Basic/, signInBy('basicAuth')],
  [/^(?:OAuth2|Bearer)/, signInBy('bearerAuth')],
]

/** How those sign in that the filters of a chain look for: `<custom-filter ref="tokenFilter" position="PRE_AUTH_FILTER"/>` */
function shownTo(tracer: Tracing, path: string, chain: string): SignIn[] {
  const all: SignIn[] = []
  for (const [tag] of chain.matchAll(/<(?:\w+:)?custom-filter\b[^>]*>/g)) {
    // `position` goes before `before`; a filter with neither isn't one that signs in.
    const isOfSignIn = placesOfSignIn.test(attribute(tag, 'position') ?? attribute(tag, 'before') ?? '')
    for (const bean of filtersOf(tracer, attribute(tag, 'ref') ?? '')) {
      const [, name = ''] = /\bclass="[\w.]*\b(\w+)"/.exec(bean) ?? []
      const [module] = tracer.program.defining('java', name)
      // It stands in this chain alone.
      const own = module?.types.get(name)
      // Noted before the check below, because a filter of the program belongs to this chain
      // wherever it stands in it.
      if (own) notePlaced(tracer, own.code)
      if (!isOfSignIn) continue
      // The element itself tells most, then the code of the program's own class, and last the
      // name: a package's `BasicAuthenticationFilter` gives basic auth.
      const way = /^<(?:\w+:)?resource-server\b/.test(bean)
        ? signInBy('bearerAuth')
        : module
          ? credentialsIn(tracer, path, sourceWithNames(tracer, module))
          : waysNamed.find(([named]) => named.test(name))?.[1]
      if (way) all.push(way)
    }
  }
  return withoutDoubles(all)
}

export const readSecurityFiles = once((tracer: Tracing): void => {
  // Appends to the list that others share, so running it twice would double the chains; `once`
  // prevents that.
  chainsOf(tracer).push(...chainsInFiles(tracer))
})

/** The chains of all files. */
function* chainsInFiles(tracer: Tracing): Generator<Chain> {
  for (const [path, text] of filesOf(tracer)) {
    if (!saysWho.test(text)) continue
    // The look ahead keeps `<http-basic` from being taken for a new element, and the piece before
    // the first element is dropped.
    for (const part of text.split(/<(?:\w+:)?http(?=[\s>])/).slice(1)) {
      const [tag = '', ...rest] = part.split('>')
      const [inner = ''] = rest.join('>').split(/<\/(?:\w+:)?http>/, 1)
      yield* chainOf(tracer, path, tag, inner)
    }
  }
}

function* chainOf(tracer: Tracing, path: string, tag: string, inner: string): Generator<Chain> {
  const place = attribute(tag, 'pattern')
  const matcher = attribute(tag, 'request-matcher-ref')
  // A pattern goes before a reference to a matcher; a chain with neither is for all requests.
  const scope = place !== undefined ? ofPath(place) : matcher ? matchedBy(tracer, matcher) : everything
  const usual: Chain = {
    file: path,
    for: scope,
    order: 0,
    rules: [],
    rest: 'passes',
    ways: [],
    filters: [],
    headers: [],
  }
  if (attribute(tag, 'security') === 'none') {
    // Sorted before all others, so it takes its requests ahead of a wider chain; having no rules,
    // it lets them pass by `rest`. Between two of these the difference is NaN, which is falsy, so
    // exactness decides.
    yield { ...usual, order: Number.NEGATIVE_INFINITY }
    return
  }
  const rules = [...inner.matchAll(/<(?:\w+:)?intercept-url(\s[^>]*)>/g)].flatMap(
    ([, one = '']): Chain['rules'] => {
      const [pattern, method] = [attribute(one, 'pattern'), attribute(one, 'method')]
      // A rule without `access` counts as open to all. An expression that letsPass can't judge
      // gives undefined and becomes `unknown`, not `asks`.
      const passes = letsPass(attribute(one, 'access') ?? 'permitAll')
      const does = passes === undefined ? 'unknown' : passes ? 'passes' : 'asks'
      const meant = [...(method ? [ofMethod(method)] : []), ofPath(pattern ?? '/**')]
      return [{ for: meant.length > 1 ? allOfThem(meant) : meant[0]!, does }]
    },
  )
  // Such a chain of its own leaves it to the methods who may call them.
  if (rules.length === 0 && scope === everything) return
  // With an empty list, `decided` would say that a chain for a few addresses names them itself, as
  // it does for `security="none"`. This rule passes the same requests but leaves the chain merely
  // narrow.
  if (rules.length === 0) rules.push({ for: everything, does: 'passes' })
  const said = [
    ...(/<(?:\w+:)?http-basic\b/.test(inner) ? [signInBy('basicAuth')] : []),
    ...(/<(?:\w+:)?form-login\b/.test(inner) ? [signInBySession(tracer, path)] : []),
    // `access="#oauth2.hasScope('cars.read')"`
    ...(inner.includes('#oauth2.') ? [signInBy('bearerAuth')] : []),
  ]
  const shown = shownTo(tracer, path, inner)
  const isStateless = attribute(tag, 'create-session') === 'stateless'
  // Who has signed in elsewhere is known by the session.
  const isOfSession = said.length + shown.length === 0 && !isStateless && matcher === undefined
  const ways = isOfSession ? [signInBySession(tracer, path)] : withoutDoubles([...said, ...shown])
  const csrf = /<(?:\w+:)?csrf\b[^>]*>/.exec(inner)?.[0]
  // The element counts as switched on unless it says `disabled="true"`; without the element no
  // token is noted.
  const isForged = csrf !== undefined && attribute(csrf, 'disabled') !== 'true'
  yield {
    ...usual,
    rules,
    ways,
    ...(isStateless && { isStateless }),
    ...(isForged && { forgery: { header: 'X-CSRF-TOKEN', spared: [] } }),
  }
}
