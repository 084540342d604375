import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { constraintsOf } from './constraints'

// Spring Security has chains of filters and rules, each for some addresses; what Shiro and a `web.xml` ask is kept alike.

export interface Rule {
  method?: string
  paths: readonly string[]
}

export interface Chain {
  /** The file that says it: programs beside it have rules of their own. */
  file?: string
  /** What it is for, if not for all. */
  scope?: readonly Rule[]
  /** The filter chain is switched off there. */
  isIgnored?: true
  rules: (Rule & { asks: boolean; maybe?: boolean; by?: string })[]
  ways: SignIn[]
  /** It keeps no sessions: whoever has signed in shows it again each time. */
  isStateless?: true
  /** How it knows people where nothing in the program says that. */
  usual?: SignIn
  /** All its rules are known: whatever none of them names is open. */
  isWhole?: boolean
  /** The header that requests need which change something, and those that don't. */
  forgery?: { header?: string; spared: Rule[]; isForSome?: boolean }
}

export const chainsOf = once(({ program }: Tracing): Chain[] =>
  constraintsOf(program).map(({ file, constraints }) => ({ file, rules: [...constraints], ways: [] })),
)

/** `/**` */
export const isAll = /^(?=.*\*)[/*]+$/
