import type { Expression, Statement } from '../../code'
import { nameIn, type Place } from './request-names'
import { leadsToSignIn, saysWhy } from './words'

// What single lines of Go do, as far as they say it themselves.

/** What code says, but for functions that stand in it. */
export const wordsOf = (one: Statement | Expression | ''): string =>
  JSON.stringify(one, (_, part) => (part?.is === 'function' ? undefined : part))

/** Whether a line speaks of refusing people, whatever becomes of it; of what stands below it that isn't asked here. */
export function speaksOfRefusal(one: Statement): boolean {
  if (one.is === 'ways' || one.is === 'block' || one.is === 'each') return false
  const words = wordsOf(one)
  return saysWhy.test(words) || leadsToSignIn.test(words)
}

/** `_ = writeError(w, 401)` only does something. */
export const withoutBlank = (one: Statement): Statement =>
  one.is === 'set' && one.to.is === 'name' && one.to.name === '_' ? { is: 'do', value: one.value } : one

/** `c.Set("user", user)` tells later handlers something. */
export const keeps = (one: Expression) => one.is === 'call' && /^(?:Set\w*|Locals|Next)$/.test(nameIn(one.to))

/** `slog.Warn("unauthorized", …)` is no answer. */
export const isLog = (one: Expression): one is Extract<Expression, { is: 'call' }> =>
  one.is === 'call' && /"name":"(?:\w*log(?:ger|rus)?|zap)"/i.test(JSON.stringify(one.to))

/** `log.Fatal(err)` */
export const endsAll = ({ to }: Extract<Expression, { is: 'call' }>) => /^(?:Fatal|Panic)/.test(nameIn(to))

export const isPanic = /^\{"is":"do","value":\{"is":"call","to":\{"is":"name","name":"panic"/

export const aborts = (one: Expression): one is Extract<Expression, { is: 'call' }> =>
  one.is === 'call' && one.to.is === 'member' && one.to.name.startsWith('Abort')

/** `if !sso.Check(w, r) { return }` */
export function saysNothing(body: readonly Statement[], last: Statement, { handed }: Place): boolean {
  if (last.is !== 'return' || (last.value && last.value.is !== 'constant')) return false
  const said = JSON.stringify(body)
  return ![...handed].some((name) => said.includes(`"name":"${name}"`))
}
