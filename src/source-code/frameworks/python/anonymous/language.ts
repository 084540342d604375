import type { Expression } from '../../../code'
import type { SignIn } from '../../../program/contract'
import type { Tracing } from '../../../program/natives'
import { hasHole, type Located, membersOf, oneOf, plainTextOf, type Value } from '../../../program/values'
import { missing, type Names, native, plain, type Thing, unknown } from '../../../sign-in/anonymous/things'
import type { Language, Way } from '../../../sign-in/anonymous/way'
import { signInIn } from '../../../sign-in/sign-ins'
import { sourceOf } from '../../handler-code'
import { schemeOf } from '../fastapi-schemes'
import { foreignDecorator, ofVisitor } from '../foreign-decorators'
import { isSetting, isSwitchedOn, secrets } from '../words'
import { call, handsOn, passOn, readBy } from './calls'
import { isVisitor, visitorOf } from './requests'

/** `settings.get('REQUIRE_LOGIN')` */
const isRead = /^(?:get\w*|pop)$/

const ofPackage =
  /^(?:flask|quart|flask_login|flask_security|flask_jwt_extended)\.(request|current_user|session|g)$/

function keptAs(way: Way, name: string): Thing | undefined {
  if (name === 'request') return way.request
  if (name === 'current_user') return visitorOf(way)
  return /^(?:session|g)$/.test(name) && way.request ? way.member(way.request, name) : undefined
}

export const python: Language = {
  above: 'super',
  hasBlocks: false,
  isEmptyFalse: true,
  kept(way, path) {
    // `return self.get_response(request) if self.get_response else None`
    if (path === 'get_response') return native(() => passOn(way))
    // What a column holds may be nothing.
    if (path === 'field') return unknown
    const [, name] = /^flask\._(?:request|app)_ctx_stack\.top$/.test(path)
      ? ['', 'g']
      : (ofPackage.exec(path) ?? [])
    return name || /(?:^|\.)request$/.test(path) ? keptAs(way, name ?? 'request') : undefined
  },
  named: (way, name) => (/^(?:request|current_user)$/.test(name) ? keptAs(way, name) : undefined),
  call,
  around: foreignDecorator,
  secrets,
  setting(way, one, names) {
    if (!isSetting(one)) return undefined
    const value = oneOf(way.tracer.limited(200, () => way.tracer.evaluate(one, names.scope)))
    // `settings.is_allowed(method)` is more than a switch.
    const isOn =
      one.is === 'call' && one.to.is === 'member' && one.args.length > 0 && !isRead.test(one.to.name)
        ? undefined
        : isSwitchedOn(one)
    const said = plainTextOf(value)
    if (isUnset(value) && secrets.test(nameOf(one))) return unknown
    // `os.getenv('DEBUG', 'FALSE').upper()`
    if (said) return plain(said)
    if (value.is !== 'constant') return isOn === undefined ? undefined : plain(isOn)
    // `class Settings(BaseSettings): multiuser: bool = False`: that is only what an installation begins with.
    if (isOn === undefined && isOfThing(way, one, names)) return unknown
    // A default that opens what its name would close says little of an installation.
    return isOn === undefined || Boolean(value.value) === isOn ? plain(value.value) : unknown
  },
  inherited: (way, _, name, __, self) => {
    const scheme = self?.is === 'started' ? schemeOf(membersOf(self.value).get('super')) : undefined
    if (scheme && name === '__call__') return readBy(way, scheme)
    // `super().authenticate(request)` finds nobody.
    if (name === 'authenticate') return missing
    return handsOn.test(name) ? passOn(way) : undefined
  },
  session: () => ofVisitor,
  differ: (one, other) =>
    isVisitor(one) !== isVisitor(other) &&
    [one, other].every((thing) => isVisitor(thing) || thing === unknown),
  user: (tracer, lookers) => lookers.flatMap((one) => byOfFile(tracer, one) ?? []).slice(0, 1),
}

/** Whether a member belongs to something that the program has made, and not to a class or a file. */
const isOfThing = (way: Way, one: Expression, names: Names): boolean =>
  one.is === 'member' && /^(?:instance|object)$/.test(settled(way, one.of, names).is)

const settled = (way: Way, one: Expression, names: Names): Value => {
  const own = way.evaluate(one, names)
  return own.is === 'started' ? own.value : oneOf(way.tracer.evaluate(one, names.scope))
}

/** What a setting is called: `config['API_KEY']` */
const nameOf = (one: Expression): string => {
  if (one.is === 'item') return one.at.is === 'text' ? one.at.value : ''
  if (one.is === 'call') return one.args[0]?.value.is === 'text' ? one.args[0].value.value : ''
  return one.is === 'name' || one.is === 'member' ? one.name : ''
}

/** Empty, or only known where the program runs. */
const isUnset = (value: Value): boolean =>
  (value.is === 'constant' && !value.value) ||
  (value.is === 'text' && (value.text === '' || hasHole(value.text))) ||
  (value.is === 'list' && value.items.length === 0)

/** Where it is a package that reads a token, the file around it speaks of one, or those beside it that it uses. */
function byOfFile(tracer: Tracing, one: Located<'function'>): SignIn | undefined {
  const own = sourceOf(tracer, one)
  const { module } = one.scope
  const beside = module.code.imports.flatMap(({ from }) =>
    /^\.\w/.test(from) ? (tracer.names.moduleAt(from, module)?.path ?? []) : [],
  )
  const [file = '', ...others] = [module.path, ...new Set(beside)].map((path) =>
    tracer.program.excerpt(path, 1, Number.POSITIVE_INFINITY),
  )
  const isOfSession = /\bsession(?:\[|\.get\()|\blogin_required\b/.test(file)
  const ofFile = isOfSession ? undefined : (signInIn(file) ?? signInIn(others.join('\n')))
  const found = signInIn(own) ?? (/\bsession\b|\bg\.user\b/.test(own) ? ofVisitor : ofFile)
  return found === ofVisitor || found?.scheme.type === 'http' ? found : undefined
}
