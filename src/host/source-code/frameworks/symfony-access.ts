import { listOf, recordOf } from '../../../base/record'
import type { SignIn } from '../program/contract'
import type { Tracing } from '../program/natives'
import type { Reading } from './routes'
import { signInBy, signInWithCookie } from './sign-ins'
import { settingsIn, withParameters } from './symfony-parameters'

// `access_control` in the settings says for whole parts of a program who may ask; the first rule that fits holds. Its
// firewalls say how people sign in there.

/** Who may ask: only somebody who has signed in, everybody, or some whom nobody here can tell. */
export type Access = 'signed in' | 'everybody' | 'some'

/** The addresses that an expression means. */
interface Place {
  /** They begin with one of these. */
  starts: string[]
  /** What comes then: nothing, a further part, or anything. */
  end: 'nothing' | 'part' | 'anything'
}

interface Rule extends Place {
  /** The one that it is for, by its name. */
  route?: string | undefined
  methods: string[]
  access: Access
}

interface Firewall extends Place {
  signIn: SignIn
}

interface Security {
  rules: Rule[]
  firewalls: Firewall[]
}

const isSecurity = /(?:^|\/)config\/(?:[\w-]+\/)*security\.ya?ml$/
const everybody = /PUBLIC_ACCESS\b|ANONYMOUSLY\b/
/** Nobody has these before he has signed in; what a voter of the program's own says is another matter. */
const ofSomebody = /\b(?:ROLE_\w+|IS_AUTHENTICATED(?:_FULLY|_REMEMBERED)?\b(?!_))/

/** Who may do what needs this: `ROLE_ADMIN`, `PUBLIC_ACCESS`, `is_granted('ROLE_USER') or object.isOpen`. */
export function accessFor(needed: string): Access {
  if (/\bor\b|\|\|/.test(needed)) return 'some'
  return everybody.test(needed) ? 'everybody' : ofSomebody.test(needed) ? 'signed in' : 'some'
}

/**
 * Who may ask for this path, where the settings say it.
 * @param name what the program calls the route, as far as we know: more may stand before it
 */
export function accessAt(tracing: Tracing, method: string, path: string, name?: string): Access | undefined {
  const isMeant = ({ route, access }: Rule) =>
    route === undefined || route === name || (access !== 'everybody' && route.endsWith(name ?? ''))
  const rule = securityOf(tracing).rules.find(
    (one) => (one.methods.length === 0 || one.methods.includes(method)) && isMeant(one) && fits(one, path),
  )
  return rule?.route === undefined || rule.route === name ? rule?.access : 'some'
}

/** Whoever asks for this has signed in: how, the settings may say. */
export function noteSignIn({ contract, tracer, path }: Reading): void {
  const signIn = securityOf(tracer).firewalls.find((one) => fits(one, path))?.signIn
  if (signIn) contract.signedInBy(signIn)
  else contract.gaps.add('auth-unknown')
}

/** `{ path: ^/users/[^/]+$, role: ROLE_USER }` is no proper YAML, but Symfony reads it. */
const withQuotes = (text: string) =>
  text.replace(/(\{[ \t]*path:[ \t]*)([^\s'"][^,'"\n]*?)(?=[ \t]*,[ \t]*\w+:)/g, "$1'$2'")

const session = signInWithCookie('PHPSESSID')

const fits = ({ starts, end }: Place, path: string) =>
  starts.some(
    (start) =>
      path === start ||
      (end === 'anything' && path.startsWith(start)) ||
      (end === 'part' && path.startsWith(`${start.replace(/\/$/, '')}/`)),
  )

function securityOf(tracing: Tracing): Security {
  const { found, program } = tracing
  const known = found.get('symfony access') as Security | undefined
  if (known) return known
  const said = [...program.settings].flatMap(([path, text]) =>
    isSecurity.test(path) ? [recordOf(settingsIn(withQuotes(text)).security)] : [],
  )
  const security = {
    rules: said.flatMap((one) => listOf(one.access_control)).flatMap((one) => ruleOf(tracing, one)),
    firewalls: said
      .flatMap((one) => Object.values(recordOf(one.firewalls)))
      .flatMap((one) => firewallOf(tracing, one)),
  }
  found.set('symfony access', security)
  return security
}

/** `^/api/(doc|info)$`: of an expression that goes on, what it begins with. */
function placeOf(tracing: Tracing, said: unknown): (Place & { isWhole: boolean }) | undefined {
  const text = withParameters(tracing, String(said ?? '^/'))
  if (/^\^?\/?(?:\.\*)?$/.test(text)) return { starts: ['/'], end: 'anything', isWhole: true }
  const [, start, choices, rest = ''] = /^\^([\w/{}-]*)(?:\(([\w|/-]+)\))?(.*)$/s.exec(text) ?? []
  if (start === undefined) return undefined
  const starts = choices ? choices.split('|').map((one) => start + one) : [start]
  const end = /^\/?\??\$$/.test(rest) ? 'nothing' : /^\((?:\/\|\$|\$\|\/)\)$/.test(rest) ? 'part' : 'anything'
  return { starts, end, isWhole: rest === '' || end !== 'anything' }
}

/** One that lets people in has to be understood wholly. */
function ruleOf(tracing: Tracing, entry: unknown): Rule[] {
  const { path, roles, role, methods, ips, host, port, route, attributes, allow_if } = recordOf(entry)
  const { _route: named = route, ...others } = recordOf(attributes)
  const place = placeOf(tracing, path)
  if (!place) return []
  const isOpen = Boolean(ips ?? host ?? port ?? allow_if) || Object.keys(others).length > 0 || !place.isWhole
  return [
    {
      ...place,
      route: named === undefined ? undefined : String(named),
      methods: [methods ?? []].flat().flatMap((one) =>
        String(one)
          .toUpperCase()
          .split(/[|,]\s*/),
      ),
      access: isOpen ? 'some' : accessFor(JSON.stringify(roles ?? role ?? '')),
    },
  ]
}

function firewallOf(tracing: Tracing, entry: unknown): Firewall[] {
  const { pattern, security, ...said } = recordOf(entry)
  const place = security === false ? undefined : placeOf(tracing, pattern)
  if (!place) return []
  const words = JSON.stringify(said)
  const signIn =
    /"(?:form_login|json_login|remember_me)"/.test(words) && said.stateless !== true
      ? session
      : /jwt|access_token|bearer|oauth|api_?token/i.test(words)
        ? signInBy('bearerAuth')
        : 'http_basic' in said
          ? signInBy('basicAuth')
          : session
  return [{ ...place, signIn }]
}
