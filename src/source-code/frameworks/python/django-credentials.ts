import type { FunctionCode } from '../../code'
import { type SignIn, signIns } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  instanceOf,
  itemsOf,
  list,
  type Module,
  membersOf,
  oneOf,
  outside,
  plainTextOf,
  unknown,
  type Value,
} from '../../program/values'
import { signInWithHeader } from '../../sign-in/sign-ins'
import { methodNamed } from '../marks'
import { readByClass, signInOfClass } from './django-authentication'
import { attribute, foreignBases, nameOf, typeOf, type View } from './django-classes'
import { chosenRules } from './django-permissions'
import { sessionOf, settingNamed, settingsOf } from './django-settings'

// How a request shows who sends it, for the classes of authentication of the REST framework.

const basic: SignIn = { name: 'basicAuth', scheme: signIns.basicAuth }
const bearer: SignIn = { name: 'bearerAuth', scheme: signIns.bearerAuth }
/** `Authorization: Token …` */
const tokenAfter = (word: string): SignIn =>
  word === 'Bearer'
    ? bearer
    : {
        name: 'tokenAuth',
        scheme: {
          type: 'apiKey',
          in: 'header',
          name: 'Authorization',
          description: `\`${word}\`, a blank and the token`,
        },
      }

/** Classes of packages that look for such a word, and no token that says by itself whose it is. */
const hasKeys = /^(?:rest_framework|knox|durin)\b.*TokenAuthentication$/

/** How a request shows who sends it, for a class of these: any of them is enough. */
export function signInBy(tracer: Tracing, way: Value): SignIn | undefined {
  const packaged = way.is === 'type' ? foreignBases(tracer, way) : [nameOf(way)]
  const names = [nameOf(way), ...packaged].join()
  const own = readByClass(tracer, way)
  if (own?.scheme.type === 'apiKey' && own.scheme.name !== 'Authorization') return own
  const word = wordBefore(tracer, way)
  if (word === 'Bearer') return bearer
  // `Authorization: JWT …`, or wherever a class of the program's own looks for it
  if (/JSONWebToken/.test(names)) return signInOfClass(tracer, way) ?? tokenAfter(word ?? 'JWT')
  if (/JWT|JwtAuthentication$|Bearer|OAuth2|OIDC|\.oidc\.|ResourceServer/.test(names))
    return wordOfToken(tracer, names)
  if (packaged.some((name) => hasKeys.test(name))) return tokenAfter(word ?? 'Token')
  if (/BasicAuth/.test(names)) return basic
  return /Session/.test(names) ? sessionOf(tracer) : (own ?? signInOfClass(tracer, way))
}

/** `SIMPLE_JWT = {'AUTH_HEADER_TYPES': ('JWT',), 'AUTH_HEADER_NAME': 'HTTP_X_ACCESS'}`, `JWT_AUTH = {'JWT_AUTH_HEADER_PREFIX': 'JWT'}` */
function wordOfToken(tracer: Tracing, names: string): SignIn {
  const settings = /JWT/.test(names) ? membersOf(settingNamed(tracer, 'SIMPLE_JWT')) : new Map()
  const header = plainTextOf(settings.get('AUTH_HEADER_NAME'))
  const said = /Jwt/.test(names)
    ? [membersOf(settingNamed(tracer, 'JWT_AUTH')).get('JWT_AUTH_HEADER_PREFIX')]
    : itemsOf(settings.get('AUTH_HEADER_TYPES'))
  const words = said.flatMap((one) => plainTextOf(one) ?? [])
  if (header && header !== 'HTTP_AUTHORIZATION')
    return signInWithHeader(header.replace(/^HTTP_/, '').replaceAll('_', '-'))
  return tokenAfter(words.includes('Bearer') ? 'Bearer' : (words[0] ?? 'Bearer'))
}

/** Where settings that are known don't say it, there are these two. */
export const usualWays = (tracer: Tracing): SignIn[] =>
  speaksOfNone(settingsOf(tracer)) ? [sessionOf(tracer), basic] : []

/** Settings that are all known: the framework lets everybody in where they don't say otherwise. */
export const speaksOfNone = (settings: Value | undefined): boolean => {
  const one = oneOf(settings)
  return one.is === 'object' && !one.open && !one.like
}

/** `class ApiToken(TokenAuthentication): keyword = 'Bearer'`, or the settings of `rest_framework_jwt` */
function wordBefore(tracer: Tracing, way: Value): string | undefined {
  const word =
    way.is === 'type'
      ? attribute(tracer, way, 'keyword')
      : nameOf(way).endsWith('JSONWebTokenAuthentication')
        ? membersOf(settingNamed(tracer, 'JWT_AUTH')).get('JWT_AUTH_HEADER_PREFIX')
        : undefined
  return plainTextOf(word)
}

/** The ways of signing in that a view knows: its own, or those of the settings. */
export function authenticationOf(
  tracer: Tracing,
  module: Module,
  code: FunctionCode | undefined,
  view: View | undefined,
): Value | undefined {
  const said = code?.marks
    .flatMap(({ name, args }) =>
      name === 'authentication_classes' ? args : args.filter((one) => one.name === 'authentication_classes'),
    )
    .at(0)?.value
  const chooses = view && methodNamed(tracer, view, 'get_authenticators')
  if (chooses) {
    const chosen = chosenRules(tracer, { ...chooses, self: instanceOf(view) })
    return chosen ? list(itemsOf(chosen).map((one) => typeOf(tracer, oneOf(one)))) : unknown
  }
  return said
    ? tracer.evaluate(said, module.scope)
    : ((view && (attribute(tracer, view, 'authentication_classes') ?? broughtBy(tracer, view))) ??
        membersOf(settingsOf(tracer)).get('DEFAULT_AUTHENTICATION_CLASSES'))
}

/** `class Teams(ResourceServerMixin, GenericViewSet)`: a class of a package brings its own way to sign in. */
function broughtBy(tracer: Tracing, view: View): Value | undefined {
  const brings = foreignBases(tracer, view).find((name) => name.endsWith('.ResourceServerMixin'))
  return brings ? list([outside(brings)]) : undefined
}
