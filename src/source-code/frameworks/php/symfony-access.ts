import { listOf, recordOf } from '../../../base/record'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { accessFor } from './symfony-anonymous'
import { type Firewall, firewallOf } from './symfony-firewalls'
import { settingsIn, withParameters } from './symfony-parameters'
import { type Access, accessBy, both, either } from './symfony-permissions'
import { type Place, placeOf } from './symfony-places'
import { saidByCode } from './symfony-security-code'

// `access_control` in the settings says for whole parts of a program who may ask; the first rule that fits holds.

interface Rule {
  isAt: Place
  /** The one that it is for, by its name. */
  route: string | undefined
  methods: readonly string[]
  access: Access
  /** It holds for some requests alone, such as those from certain addresses. */
  isForSome: boolean
}

interface Security {
  rules: Rule[]
  firewalls: Firewall[]
}

/**
 * Who may ask for this path, where the settings say it.
 * @param name what the program calls the route, as far as we know: more may stand before it
 */
export function accessAt(tracing: Tracing, method: string, path: string, name = ''): Access | undefined {
  const { rules, firewalls } = securityOf(tracing)
  const wall = firewalls.find(({ isAt }) => isAt(path) !== false && isAt(path) !== 'rarely')
  // Without a firewall, nobody reads the rules.
  if (wall ? wall.isOff && wall.isAt(path) === true : firewalls.length > 0) return 'everybody'
  const before: { access: Access; isTold: boolean }[] = []
  const settled = (last: Access): Access => {
    if (before.every(({ access }) => access === last)) return last
    return before.every(({ isTold }) => isTold) ? 'some' : 'unknown'
  }
  for (const { methods, route, access, isAt, isForSome } of rules) {
    if (methods.length > 0 && !methods.includes(method)) continue
    const isNamed = route === undefined || route === name
    if (!isNamed && (!name || !route.endsWith(name))) continue
    const isMeant = isAt(path)
    // That they let in whoever sits beside the server doesn't help others.
    const isCertain = isMeant === true && !isForSome
    if (isMeant === false || (!isCertain && access === 'everybody')) continue
    if (isMeant === true && isNamed && !isForSome) return settled(access)
    before.push({ access, isTold: isMeant === true && isNamed })
  }
  return before.length > 0 ? settled('everybody') : undefined
}

/** How people sign in for this path: its firewall says it. */
export const signInsAt = (tracer: Tracing, path: string): readonly SignIn[] =>
  securityOf(tracer).firewalls.find((one) => one.isAt(path) === true && !one.isOff)?.signIns ?? []

export const firewallsOf = (tracer: Tracing): readonly Firewall[] => securityOf(tracer).firewalls

const isSettings = /(?:^|\/)config\/(?!(?:.*\/)?(?:test|dev)\/).*\.ya?ml$/

/** `{ path: ^/users/[^/]+$, role: ROLE_USER }` is no proper YAML, but Symfony reads it. */
const withQuotes = (text: string) =>
  text.replace(/(\{[ \t]*path:[ \t]*)([^\s'"][^,'"\n]*?)(?=[ \t]*,[ \t]*\w+:)/g, "$1'$2'")

const securityOf = once((tracing: Tracing): Security => {
  const ofFiles = [...tracing.program.settings].flatMap(([path, text]) =>
    isSettings.test(path) && /^security:/m.test(text) ? [settingsIn(withQuotes(text)).security] : [],
  )
  const said = [...ofFiles, ...saidByCode(tracing)].map(recordOf)
  const strategy = said.flatMap((one) => recordOf(one.access_decision_manager).strategy ?? [])[0]
  const security = {
    rules: said
      .flatMap((one) => listOf(one.access_control))
      .map((one) => ruleOf(tracing, one, strategies[String(strategy ?? 'affirmative')] ?? agreed)),
    firewalls: said
      .flatMap((one) => Object.values(recordOf(one.firewalls)))
      .flatMap((one) => firewallOf(tracing, one)),
  }
  return security
})

type Decision = (votes: readonly Access[]) => Access

/** Whatever else counts votes, those that are alike decide. */
const agreed: Decision = (votes) => (votes.every((one) => one === votes[0]) ? votes[0]! : 'unknown')

/** How the votes on a role, on a sign-in and on an expression become one. */
const strategies: Record<string, Decision> = { affirmative: either, unanimous: both }

function ruleOf(tracing: Tracing, entry: unknown, decide: Decision): Rule {
  const { path, roles, role, methods, ips, ip, host, port, route, attributes, allow_if } = recordOf(entry)
  const { _route: named = route, ...others } = recordOf(attributes)
  const texts = (said: unknown) => [said ?? []].flat().flatMap((one) => String(one).split(/[|,]\s*/))
  const granted = (attribute: string) => accessFor(tracing, attribute)
  const needed = texts(roles ?? role)
  const isRole = (one: string) => one.startsWith('ROLE_')
  // Each class of voters answers for all that it knows.
  const votes = [needed.filter(isRole), needed.filter((one) => !isRole(one))].flatMap((some) =>
    some.length > 0 ? either(some.map(granted)) : [],
  )
  if (allow_if) votes.push(accessBy(withParameters(tracing, String(allow_if)), granted))
  return {
    isAt: placeOf(tracing, path),
    route: named === undefined ? undefined : String(named),
    methods: texts(methods).map((one) => one.toUpperCase()),
    // One that demands nothing lets all in: `requires_channel: https`.
    access: votes.length > 0 ? decide(votes) : 'everybody',
    isForSome: Boolean(ips ?? ip ?? host ?? port) || Object.keys(others).length > 0,
  }
}
