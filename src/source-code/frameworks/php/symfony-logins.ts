/*
 * Describes the requests that firewalls answer as logins and logouts. `loginAt` compares a path
 * and a route name with the settings of the firewalls, and after these with authenticators written
 * in the program. What it finds carries a method and a function `answer`, which writes body
 * fields, replies and gaps into the contract when `noteLogin` calls it. The result tells whether
 * the request ends there or goes on to the controller.
 */
import { type JsonObject, recordOf } from '../../../base/record'
import { formType } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Input, isKnown, outside, texts, unknown } from '../../program/values'
import { string } from '../../types/basics'
import { Marks, methodNamed } from '../marks'
import type { Reading } from '../routes'
import { firewallsOf } from './symfony-access'
import { askingCode, typeNamed } from './symfony-firewalls'
import { answerReturned } from './symfony-responses'

// Firewalls answer logins and logouts themselves: what stands in their controllers mostly never runs.

/** What it does with the request: it answers, or reads it for the controller. */
type Answer = 'answers' | 'goes on'

type Login = (reading: Reading, said: JsonObject, of: JsonObject) => Answer

const textOr = (said: unknown, usual: string): string => (typeof said === 'string' ? said : usual)

/** `login[username]` and `user.name` stand within another field. */
function ask(body: Input, name: string): void {
  // `login[username]` splits into `login` and `username`, with the empty rest after the bracket
  // filtered out. Every field on the way down becomes required, since the inner one can't be sent
  // without the outer.
  const field = name
    .split(/[.[\]]+/)
    .filter(Boolean)
    .reduce((one: Input, part) => {
      one.required = true
      return one.get(part)
    }, body)
  field.required = true
  field.schema = texts
}

const replyTo = ({ contract }: Reading, said: JsonObject): Answer => {
  // A success handler may answer anything, so this is noted as a gap; without one, a redirect is
  // the reply.
  if (said.success_handler) contract.gaps.add('response-unknown')
  else contract.reply({ status: '302' })
  return 'answers'
}

const logins: Record<string, Login> = {
  form_login(reading, said) {
    const body = reading.contract.bodyAs(formType)
    ask(body, textOr(said.username_parameter, '_username'))
    ask(body, textOr(said.password_parameter, '_password'))
    // The token is a field of the form only where the settings turn it on or name a generator for
    // it.
    if (said.enable_csrf === true || said.csrf_token_generator)
      ask(body, textOr(said.csrf_parameter, '_csrf_token'))
    return replyTo(reading, said)
  },
  json_login(reading, said) {
    const { contract, tracer } = reading
    const body = contract.bodyAs('application/json')
    ask(body, textOr(said.username_path, 'username'))
    ask(body, textOr(said.password_path, 'password'))
    // Without a success handler the controller behind the login writes the answer, so only the
    // body is noted here.
    if (!said.success_handler) return 'goes on'
    if (!/^lexik_jwt/.test(String(said.success_handler))) return replyTo(reading, said)
    const settings = [...tracer.program.settings.values()]
    // A program that has the refresh token package among its settings gets `refresh_token` beside
    // `token`, and both are required.
    const names = [
      'token',
      ...(settings.some((text) => text.includes('"gesdinet/jwt-refresh')) ? ['refresh_token'] : []),
    ]
    const properties = Object.fromEntries(names.map((name) => [name, string]))
    contract.reply({ status: '200', schema: { type: 'object', properties, required: names } })
    const isChanged = tracer.program.paths.some(
      (path) =>
        /(?:Listener|Subscriber|Success\w*)\.php$/.test(path) &&
        /\bAuthenticationSuccessEvent\b/.test(tracer.program.excerpt(path, 1, 400)),
    )
    // Listeners to the success event can add to the answer, and cookies can take the token out of
    // it. The reply stays as the best guess, with its schema marked as not fully known.
    if (isChanged || settings.some((text) => /^[ \t]+set_cookies:/m.test(text)))
      contract.gaps.add('response-schema-unknown')
    return 'answers'
  },
}

/**
 * `json_login` has no usual path: without a `check_path` its place stays undefined, which
 * `leadsTo` never accepts.
 */
const usualPaths = { form_login: '/login_check', json_login: undefined, logout: '/logout' }

/**
 * A place may be an address or the name of a route: `/login` is compared with the path,
 * `app_login` with the name.
 */
const leadsTo = (said: unknown, path: string, name: string): boolean =>
  typeof said === 'string' && (said.startsWith('/') ? said === path : said === name)

interface Found {
  method: 'POST' | 'GET'
  answer(reading: Reading): Answer
}

/** What a firewall answers at this address. */
function loginAt(tracer: Tracing, path: string, name = ''): Found | undefined {
  for (const { said } of firewallsOf(tracer)) {
    // Only a missing entry or `false` turns it off; an entry without a value, `logout: ~`, still
    // counts, as it does for the logins below.
    if (said.logout !== undefined && said.logout !== false) {
      const { path: place = usualPaths.logout, ...rest } = recordOf(said.logout)
      if (leadsTo(place, path, name)) return { method: 'GET', answer: (reading) => replyTo(reading, rest) }
    }
    for (const [kind, login] of Object.entries(logins)) {
      const own = said[kind]
      if (own === undefined || own === false) continue
      const { check_path: place = usualPaths[kind as keyof typeof usualPaths], ...rest } = recordOf(own)
      if (leadsTo(place, path, name))
        return { method: 'POST', answer: (reading) => login(reading, rest, said) }
    }
  }
  // Comes after the loop, so that a login in the settings of any firewall wins over code of the
  // program.
  return loginOfProgram(tracer, path, name)
}

const isLoginPath = /\/(?:log|sign)[-_]?in\/?$/i
/** `$request->getPathInfo() === '/enter'`: it says itself where it is meant. */
const saysWhere = /getPathInfo|getRequestUri|['"]_route['"]/

/** A class of the program's own takes a password: its code names the route, or it stands before one that is a login. */
function loginOfProgram(tracer: Tracing, path: string, name: string): Found | undefined {
  for (const { authenticators, isAt } of firewallsOf(tracer))
    for (const one of authenticators) {
      const type = typeNamed(tracer, one)
      const source = type ? askingCode(tracer, type) : ''
      const isNamed = name !== '' && new RegExp(`['"]${name}['"]`).test(source)
      const isMeant = /password/i.test(source) && !saysWhere.test(source) && isLoginPath.test(path)
      // A route named in the code is enough. Otherwise the code must handle a password without
      // saying where, the path must look like a login, and the firewall must surely cover it: an
      // undecided `isAt` doesn't count.
      if (!type || (!isNamed && !(isMeant && isAt(path) === true))) continue
      const reads = methodNamed(tracer, type, 'authenticate') ?? methodNamed(tracer, type, 'getCredentials')
      if (!reads) continue
      return {
        method: 'POST',
        answer(reading) {
          const { contract } = reading
          tracer.call(reads, [outside('symfony.Request')], type.module)
          // Runs after the call above, as that is what reads the request. Fields found in the body
          // become required, except a "remember me", and those of which nothing is told are taken
          // as texts.
          for (const [name, field] of contract.body.members) {
            if (!/remember/i.test(name)) field.required = true
            if (field.isUntold) field.schema = texts
          }
          const after = methodNamed(tracer, type, 'onAuthenticationSuccess')
          const given = after ? tracer.call(after, [outside('symfony.Request')], type.module) : unknown
          // Where the success method is absent or its result can't be known, the reply falls back
          // to the redirect, as `replyTo` gets no success handler.
          if (!isKnown(given)) return replyTo(reading, {})
          answerReturned(reading, given, new Marks(tracer, type.module, type.code), [])
          return 'answers'
        },
      }
    }
  return undefined
}

/** The method of a login or a logout, where its route names none. */
export const methodOfLogin = (tracer: Tracing, path: string, name?: string): string | undefined =>
  loginAt(tracer, path, name)?.method

/** Notes what a firewall does with the request before it gets to its controller. */
export function noteLogin(reading: Reading, name: string | undefined): Answer | undefined {
  const { contract, tracer, path } = reading
  const found = loginAt(tracer, path, name)
  // A GET request to the address of a login usually shows its form, so the controller keeps it. A
  // logout isn't bound to its method here and is answered for any.
  if (!found || (found.method === 'POST' && contract.method !== 'POST')) return undefined
  contract.guards.push({ does: 'answers' })
  return found.answer(reading)
}
