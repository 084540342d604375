import { listOf, recordOf } from '../../../base/record'
import { plainValue } from '../../libraries/written-schemas'
import type { SignIn } from '../../program/contract'
import { fitting } from '../../program/fitting-pattern'
import type { Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { holes, oneOf, outside, plainTextOf, type Value } from '../../program/values'
import { signInBy, signInIn, signInWithCookie } from '../../sign-in/sign-ins'
import { each } from '../../types/basics'
import { methodOf } from '../marks'
import type { Reading } from '../routes'
import { settingsIn, withParameters } from './symfony-parameters'

// `access_control` in the settings says for whole parts of a program who may ask; the first rule that fits holds. Its
// firewalls say how people sign in there.

/** Who may call it: signed-in users, everybody, or also some others, by what settings or classes of the program say. */
export type Access = 'signed in' | 'everybody' | 'some' | 'unknown'

/** Whether an expression of the settings means an address; undefined where that can't be told. */
type Place = (path: string) => boolean | 'rarely' | undefined

interface Rule {
  isAt: Place
  /** The one that it is for, by its name. */
  route?: string | undefined
  methods: string[]
  access: Access
}

interface Firewall {
  isAt: Place
  /** The firewall is switched off there, whatever the rules say. */
  isOff: boolean
  signIn: SignIn
}

interface Security {
  rules: Rule[]
  firewalls: Firewall[]
}

const isSecurity = /(?:^|\/)config\/(?:[\w-]+\/)*security\.ya?ml$/
const everybody = /PUBLIC_ACCESS\b|ANONYMOUSLY\b/
/** These imply a signed-in user; what a voter of the program says is another matter. */
const impliesUser = /\b(?:ROLE_\w+|IS_AUTHENTICATED(?:_FULLY|_REMEMBERED)?\b(?!_))/

/** Who may do what needs this: `ROLE_ADMIN`, `PUBLIC_ACCESS`, `is_granted('ROLE_USER') or object.isOpen`. */
export function accessFor(needed: string): Access {
  if (/\bor\b|\|\|/.test(needed)) return 'some'
  return everybody.test(needed) ? 'everybody' : impliesUser.test(needed) ? 'signed in' : 'some'
}

/**
 * Who may ask for this path, where the settings say it.
 * @param name what the program calls the route, as far as we know: more may stand before it
 */
export function accessAt(tracing: Tracing, method: string, path: string, name?: string): Access | undefined {
  const { rules, firewalls } = securityOf(tracing)
  const wall = firewalls.find((one) => one.isAt(path) === true || one.isAt(path) === undefined)
  if (wall?.isOff && wall.isAt(path) === true) return 'everybody'
  let isUnsure = false
  for (const { methods, route, access, isAt } of rules) {
    if (methods.length > 0 && !methods.includes(method)) continue
    const isNamed = route === undefined || route === name
    if (!isNamed && (access === 'everybody' || !route.endsWith(name ?? ''))) continue
    const isMeant = isAt(path)
    if (isMeant === true) return isNamed && !(isUnsure && access === 'everybody') ? access : 'unknown'
    // If some addresses of a route require a sign-in, all of them may.
    if (access === 'signed in') isUnsure ||= isMeant !== false
    else if (isMeant === undefined) return 'unknown'
  }
  return isUnsure ? 'unknown' : undefined
}

/** How people sign in for this path: its firewall says it. */
export const signInAt = (tracer: Tracing, path: string): SignIn | undefined =>
  securityOf(tracer).firewalls.find((one) => one.isAt(path) === true && !one.isOff)?.signIn

/** The route requires a sign-in; the settings of its firewall may say which. */
export function noteSignIn({ contract, tracer, path }: Reading): void {
  const signIn = signInAt(tracer, path)
  if (signIn) contract.signedInBy(signIn)
  else contract.gaps.add('auth-unknown')
}

/** `{ path: ^/users/[^/]+$, role: ROLE_USER }` is no proper YAML, but Symfony reads it. */
const withQuotes = (text: string) =>
  text.replace(/(\{[ \t]*path:[ \t]*)([^\s'"][^,'"\n]*?)(?=[ \t]*,[ \t]*\w+:)/g, "$1'$2'")

const session = signInWithCookie('PHPSESSID')

const securityOf = once((tracing: Tracing): Security => {
  const { program } = tracing
  const ofFiles = [...program.settings].flatMap(([path, text]) =>
    isSecurity.test(path) ? [settingsIn(withQuotes(text)).security] : [],
  )
  const said = [...ofFiles, ...saidByCode(tracing)].map(recordOf)
  const security = {
    rules: said.flatMap((one) => listOf(one.access_control)).flatMap((one) => ruleOf(tracing, one)),
    firewalls: said
      .flatMap((one) => Object.values(recordOf(one.firewalls)))
      .flatMap((one) => firewallOf(tracing, one)),
  }
  return security
})

const container = 'ContainerConfigurator'
const setting = 'symfony.Setting'

/** `[TokenAuthenticator::class]` */
const namesIn = (value: Value): string[] | undefined => {
  const one = oneOf(value)
  const names = (one.is === 'list' ? one.items : []).map(oneOf).flatMap((item) => {
    const type = item.is === 'outside' ? item.types?.[0]?.type : undefined
    return item.is === 'type' ? item.code.name : type?.is === 'named' ? type.name : []
  })
  return names.length > 0 ? names : undefined
}
const isSecurityCode = /(?:^|\/)config\/(?:[\w-]+\/)*security\.php$/
const saidByCode = once((): unknown[] => [])

const noteExtension: Native = ({ tracer, args: [name, said], self }) => {
  if (plainTextOf(name) === 'security') saidByCode(tracer).push(plainValue(said))
  return self
}

/** `$container->extension('security', ['access_control' => […]])` */
export const securityCalls: Record<string, Native> = {
  [`${container}.extension`]: noteExtension,
  ...each('ContainerBuilder.prependExtensionConfig ContainerBuilder.loadFromExtension', noteExtension),
  // `$config->accessControl()->path('^/orders')->roles(['ROLE_USER'])`
  'SecurityConfig.accessControl': ({ tracer, args }) => {
    const entry = recordOf(plainValue(args[0]))
    saidByCode(tracer).push({ access_control: [entry] })
    return outside(setting, { data: entry })
  },
  'SecurityConfig.firewall': ({ tracer, args: [name, said] }) => {
    const entry = recordOf(plainValue(said))
    saidByCode(tracer).push({ firewalls: { [plainTextOf(name) ?? '']: entry } })
    return outside(setting, { data: entry })
  },
  'SecurityConfig.*': () => outside(setting, { data: {} }),
  /** What has no value of its own begins a part: `->formLogin()->checkPath('/login')`. */
  [`${setting}.*`]: ({ self, args: [value], data }) => {
    const one = oneOf(self)
    const about = (one.is === 'outside' ? one.data : {}) as Record<string, unknown>
    const name = String(data).replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)
    if (value) {
      about[name] = namesIn(value) ?? plainValue(value)
      return one
    }
    const part = {}
    about[name] = part
    return outside(setting, { data: part })
  },
}

const setsSecurity = /(?:ExtensionConfig|loadFromExtension)\(\s*['"]security['"]/

/** An extension may add to the settings: `$container->prependExtensionConfig('security', […])`. */
function readExtension(tracer: Tracing, path: string): void {
  const { program } = tracer
  if (!setsSecurity.test(program.excerpt(path, 1, Number.POSITIVE_INFINITY))) return
  const module = program.module(path)
  for (const { code } of module?.types.values() ?? [])
    for (const method of code.methods)
      if (setsSecurity.test(program.excerpt(path, method.line, method.lastLine)))
        tracer.limited(5000, () =>
          tracer.call(methodOf(method, code, module!), [outside('ContainerBuilder')], module!),
        )
}

/** Settings may be functions, too. */
export function readSecurityCode(tracer: Tracing): void {
  for (const path of tracer.program.paths) {
    if (/(?:Extension|Bundle|Kernel)\.php$/.test(path)) readExtension(tracer, path)
    const module = isSecurityCode.test(path) ? tracer.program.module(path) : undefined
    if (!module) continue
    tracer.run(module)
    const make = oneOf(module.result)
    const [first] = make.is === 'function' ? make.code.parameters : []
    const isOwn = first?.type?.is === 'named' && /(?:^|\\)SecurityConfig$/.test(first.type.name)
    tracer.call(make, [outside(isOwn ? 'SecurityConfig' : container)], module)
  }
}

/** What may stand in an address for one of its variables. */
const samples = ['x', '7', 'en']
const variable = /\{!?\w+(?:<(?:[^{}]|\{[^{}]*\})*>)?[^{}]*\}/g
const isLanguage = /\{!?_?(?:locale|lang)/
const language = /^[a-z]{2}(?:_[A-Z]{2})?$/

/** `^/api/(doc|info)$`; what is no expression that we know may mean anything. */
function placeOf(tracing: Tracing, said: unknown): Place {
  const text = withParameters(tracing, String(said ?? '^/'))
  const fits = text.search(holes) < 0 ? fitting(text) : undefined
  const words = [...new Set(text.match(/\w+/g))]
  return (path) => {
    if (!fits) return undefined
    // `^/{_locale}/` names a variable as routes do.
    if (!path.includes('{') || (text.includes('{') && fits(path))) return fits(path)
    // `^/api` means nothing below `/{_locale}`.
    const filled = (one: string, word: string) => (isLanguage.test(one) && !language.test(word) ? 'en' : word)
    const isFit = (word: string) => fits(path.replace(variable, (one) => filled(one, word)))
    const found = new Set(samples.map(isFit))
    if (found.size > 1) return undefined
    if (found.has(true)) return true
    // `^/users/new` means one of `/users/{name}`, and `^/(de|fr)/users` all of `/{_locale}/users`.
    const fitted = words.filter(isFit)
    const isAnyLanguage = isLanguage.test(path) && fitted.some((word) => language.test(word))
    return fitted.length > 0 && (isAnyLanguage ? undefined : 'rarely')
  }
}

function ruleOf(tracing: Tracing, entry: unknown): Rule[] {
  const { path, roles, role, methods, ips, host, port, route, attributes, allow_if } = recordOf(entry)
  const { _route: named = route, ...others } = recordOf(attributes)
  // `allow_if: 'is_authenticated() and request.isSecure()'`
  const asked = String(allow_if ?? '')
  const isForUsers = /\bis_(?:fully_)?authenticated\(\)/.test(asked) && !/\bor\b|\|\||!|\bnot\b/.test(asked)
  const isForFew = Boolean(ips ?? host ?? port) || Object.keys(others).length > 0
  return [
    {
      isAt: placeOf(tracing, path),
      route: named === undefined ? undefined : String(named),
      methods: [methods ?? []].flat().flatMap((one) =>
        String(one)
          .toUpperCase()
          .split(/[|,]\s*/),
      ),
      access: isForFew
        ? 'unknown'
        : allow_if && !isForUsers
          ? 'some'
          : isForUsers && !(roles ?? role)
            ? 'signed in'
            : accessFor(JSON.stringify(roles ?? role ?? '')),
    },
  ]
}

/** The address that a class of the program's own looks for: `str_starts_with($request->getPathInfo(), '/api/')`. */
function placeIn({ program }: Tracing, matcher: string): string {
  const name = matcher.slice(matcher.lastIndexOf('\\') + 1)
  const [module] = program.defining('php', name)
  const code = module?.types.get(name)?.code
  const source = code ? program.excerpt(module!.path, code.line, code.lastLine) : ''
  return `^${/['"](\/[\w/-]+)['"]/.exec(source)?.[1] ?? '/'}`
}

/** A class of the program's own reads the credentials: `$request->headers->get('X-Token')`. */
function byOwnClass({ program }: Tracing, names: unknown): SignIn | undefined {
  for (const said of [names ?? []].flat().map(String)) {
    const name = said.slice(said.lastIndexOf('\\') + 1)
    const [module] = program.defining('php', name)
    const code = module?.types.get(name)?.code
    const found = code && signInIn(program.excerpt(module!.path, code.line, code.lastLine))
    if (found) return found
  }
  return undefined
}

function firewallOf(tracing: Tracing, entry: unknown): Firewall[] {
  const { pattern, security, request_matcher: matcher, ...said } = recordOf(entry)
  const isOff = security === false
  // That it holds for some alone may be said elsewhere.
  if (isOff && (pattern === undefined || Object.keys(said).length > 0)) return []
  const words = JSON.stringify(said)
  const signIn =
    (said.stateless === true ? byOwnClass(tracing, said.custom_authenticators) : undefined) ??
    // A login there gives a token.
    ('jwt' in said ? signInBy('bearerAuth') : undefined) ??
    (/"(?:form_login|json_login|remember_me)"/.test(words) && said.stateless !== true
      ? session
      : /jwt|access_token|bearer|oauth|api_?token/i.test(words)
        ? signInBy('bearerAuth')
        : 'http_basic' in said
          ? signInBy('basicAuth')
          : session)
  const place = pattern ?? (matcher === undefined ? undefined : placeIn(tracing, String(matcher)))
  return [{ isAt: placeOf(tracing, place), isOff, signIn }]
}
