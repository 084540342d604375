import type { Guard, SignIn } from '../../program/contract'
import { once } from '../../program/once'
import type { Located } from '../../program/values'
import { withoutDoubles } from '../../sign-in/guards'
import { type Asked, everything, type Matcher } from './request-matchers'

// Spring Security has chains of filters and rules. The first chain that is for a request takes it, and the first of its
// rules that fits decides who may send it.

export interface Rule {
  for: Matcher
  does: 'asks' | 'passes' | 'unknown'
  /** Settings say whether it is there. */
  isPerhaps?: true
}

export interface Chain {
  /** The file that says it: programs beside it have chains of their own. */
  file: string
  for: Matcher
  /** Those with a lower number are asked first. */
  order: number
  rules: Rule[]
  /** What becomes of requests that no rule fits. */
  rest: Rule['does']
  ways: SignIn[]
  /** Filters that the program has put into it. */
  filters: Located<'function'>[]
  /** A filter of a package looks who asks, too: what that wants isn't told. */
  isUntold?: true
  /** Headers that filters of packages want beside the sign-in. */
  headers: string[]
  /** It keeps no sessions: whoever has signed in shows it again each time. */
  isStateless?: true
  /** Settings say whether it is there. */
  isPerhaps?: true
  /** Requests that change something need a token of the session in this header. */
  forgery?: { header: string; spared: Matcher[]; isForSome?: true }
}

export const chainsOf = once((): Chain[] => [])

/** What decides about a request. */
interface Decision {
  does: Guard['does']
  /** A rule says it for its address, and not for all. */
  isNamed: boolean
  /** The same, or its chain is for a few addresses. */
  isNarrow: boolean
}

/** The rules that may decide: the first that surely fits, and those before it where that can't be told. */
function deciding({ rules, rest }: Pick<Chain, 'rules' | 'rest'>, asked: Asked): Rule[] {
  const found: Rule[] = []
  for (const one of rules) {
    const fits = one.for.fits(asked)
    if (fits !== false) found.push(one)
    if (fits && !one.isPerhaps) return found
  }
  return [...found, { for: everything, does: rest }]
}

/** What rules do with a request that shows nothing of who sends it. */
export function decided(
  chain: Pick<Chain, 'rules' | 'rest'> & Partial<Pick<Chain, 'for'>>,
  asked: Asked,
): Decision {
  const found = deciding(chain, asked)
  const { does, for: matcher } = found.at(-1)!
  const isForFew = (chain.for?.exactness ?? 0) > 0
  // `web.ignoring().requestMatchers("/ping")` has no rules.
  const isNamed = matcher.exactness > 0 || (isForFew && chain.rules.length === 0)
  const isNarrow = isNamed || isForFew
  if (found.every((one) => one.does === does)) return { does, isNamed, isNarrow }
  // `if (!settings.isEnabled()) all.anyRequest().permitAll()`, before the rules that ask
  const isLeftToSettings = found.every((one) => one.isPerhaps || one.does === 'asks')
  return { does: does === 'asks' && isLeftToSettings ? 'asks some' : 'unknown', isNamed, isNarrow }
}

/** The chains that may take a request: the one that surely does, and those before it where that can't be told. */
export function taking(chains: readonly Chain[], asked: Asked): { chains: Chain[]; isSure: boolean } {
  const inOrder = chains.toSorted(
    (one, other) => one.order - other.order || other.for.exactness - one.for.exactness,
  )
  const found: Chain[] = []
  for (const one of inOrder) {
    const fits = one.for.fits(asked)
    if (fits !== false) found.push(one)
    if (fits && !one.isPerhaps) return { chains: found, isSure: true }
  }
  // Where settings choose between several, one of them is there.
  return { chains: found, isSure: found.some((one) => one.for.fits(asked)) }
}

/** Settings choose one of several chains: only what all of them accept is sure. */
export const inAll = ([first = [], ...others]: readonly (readonly SignIn[])[]): SignIn[] =>
  withoutDoubles(first.filter(({ name }) => others.every((ways) => ways.some((one) => one.name === name))))
