import { allHold, negated, type Perhaps, someHold } from './perhaps'

/** These are true for everybody, or for whoever has not signed in. */
const passes =
  /^(?:permitAll|isAnonymous|anonymous|IS_AUTHENTICATED_ANONYMOUSLY|ROLE_ANONYMOUS|IS_ANONYMOUS|true)$/i
/** Where a request comes from, or what it asks for, says nothing of who sends it. */
const isOfRequest = /^(?:hasIpAddress|hasVariable|request\.\w+)$/
const speaksOfUsers = /principal|authentication|user/i

/** Whether `hasRole('ADMIN') or hasIpAddress('10.0.0.1')` lets a request pass without a sign-in. */
export function letsPass(expression: string): Perhaps {
  const said = expression.trim()
  const choices = partsOf(said, /^(?:\|\||or|,)$/i)
  if (choices.length > 1) return someHold(choices.map(letsPass))
  const needs = partsOf(said, /^(?:&&|and)$/i)
  if (needs.length > 1) return allHold(needs.map(letsPass))
  const [not] = /^(?:!|not\b)/i.exec(said) ?? []
  if (not) return negated(letsPass(said.slice(not.length)))
  if (said.startsWith('(') && said.endsWith(')')) return letsPass(said.slice(1, -1))
  const [, name = ''] = /^([@#\w.]+)\s*(?:\(.*\))?$/s.exec(said) ?? []
  if (passes.test(name)) return true
  // Roles, permissions, and what a program asks by a method of its own: `@keeper.mayRead(#id)`.
  return (!name && !speaksOfUsers.test(said)) || isOfRequest.test(name) ? undefined : false
}

/** The parts between such words, as far as they stand in no brackets. */
export function partsOf(expression: string, joins: RegExp): string[] {
  const parts: string[] = []
  let [depth, from] = [0, 0]
  for (const { 0: token, index } of expression.matchAll(/'[^']*'|"[^"]*"|[(),]|\|\||&&|\b(?:or|and)\b/gi)) {
    if (token === '(') depth++
    else if (token === ')') depth--
    else if (depth === 0 && joins.test(token)) {
      parts.push(expression.slice(from, index))
      from = index + token.length
    }
  }
  return [...parts, expression.slice(from)]
}
