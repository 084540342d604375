import { templateNames } from '../../../openapi/path-template'
import { behindPartial } from '../../libraries/python'
import { forgetBytes } from '../../libraries/python-bodies'
import { Noted } from '../../program/once'
import { isKnown, itemsOf, type Located, oneOf, shownBy, unknown, type Value } from '../../program/values'
import { foreignGuard } from '../../sign-in/foreign-guards'
import { buildsOnStrict } from '../../sign-in/refusing'
import { showAddress } from '../addresses-seen'
import { followHandlers } from '../follow-handlers'
import { allMethods } from '../marks'
import { replyToErrors } from '../replies'
import type { Reading } from '../routes'
import { answererOf, guardOf, noteAround } from './anonymous/guards'
import { foreignBases } from './django-classes'
import { answer, nameUsual } from './flask-answers'
import { fillDocumented, readDeclared } from './flask-declared'
import { addedAround, session, sessionsOf } from './flask-sessions'
import { ofVisitor } from './foreign-decorators'
import { aroundAll, decoratorsOf, nameSession } from './guards'
import { showName } from './route-names'
import { answeredAround, hollow, withDecorators } from './wrapped-handlers'

// How a view of Flask is followed, with what stands before it.

/** What these give back is written as JSON, a text as well. */
const resources = /^flask_rest(?:ful|x|plus)\b.*\.Resource$/

export const around = 'flask.around'

/**
 * @param owner the class that the handler is a method of
 * @param inputOf what a parameter of the handler brings, if not a part of the path
 */
export const read = (reading: Reading, owner?: Value, inputOf?: (name: string) => Value | undefined) => {
  const { contract, route, tracer } = reading
  noteGuards(reading, owner)
  const variables = [...route.path.matchAll(/<(?:(?:[\w()=", ]+|\w+\((?:"[^"]*"|'[^']*')\)):)?(\w+)>/g)].map(
    ([, name]) => name!,
  )
  const said = oneOf(route.handlers.at(-1))
  const handler = said.is === 'function' && owner?.is === 'type' ? methodOf(reading, owner, said) : said
  const names =
    handler.is === 'function' ? shownBy(handler).code.parameters.map(({ name }) => name) : variables
  // Without a converter, it is a text, also in the prefix of a blueprint.
  for (const name of templateNames(reading.path)) contract.path.get(name)
  const { given, written: declared, documented } = readDeclared(reading, handler)
  const isJson = owner?.is === 'type' && foreignBases(tracer, owner).some((name) => resources.test(name))
  const written = isJson ? { ...declared, isJson } : declared
  // What else it takes, a decorator puts there.
  const inPath = (name: string): Value =>
    contract.path.members.has(name) ? { is: 'input', input: contract.path.get(name) } : unknown
  const handed = new Map(
    names.map((name): [string, Value] => [name, given.get(name) ?? inputOf?.(name) ?? inPath(name)]),
  )
  const shown = handler.is === 'function' ? followAround(reading, handler, handed) : handler
  forgetBytes(contract)
  const before = [...contract.bodyTypes]
  contract.bodyTypes.clear()
  const answering = { ...reading, guards: [], route: { ...route, handlers: [shown] } }
  // A function that gives nothing back has refused the request by then.
  const endsInError = (value: Value) =>
    !owner && !written && value.is === 'constant' && value.value === null && tracer.thrown.length > 0
  followHandlers(
    answering,
    () => [...handed.values()],
    (value) => endsInError(value) || answer(reading, value, written),
  )
  nameUsual(contract)
  if (contract.hasMerged)
    for (const name of templateNames(reading.path))
      for (const { members } of [contract.query, contract.body]) members.delete(name)
  fillDocumented(reading, documented)
  const parts = [...contract.body.members]
  // What stands around many handlers may look into a body, which this one has no use for.
  const isHandedOn = names.some((name) => !variables.includes(name))
  const isAside =
    contract.body.schema === undefined &&
    // What was read there may be what the handler is given: then the address has a place for it, too.
    (!isHandedOn || parts.every(([name]) => contract.query.members.has(name))) &&
    !parts.some(([, { required }]) => required) &&
    (contract.method === 'GET' || (contract.bodyTypes.size === 0 && !contract.isBodyElsewhere))
  if (isAside) contract.bodyTypes.clear()
  else for (const type of before) contract.bodyTypes.add(type)
  // `request.args.get('case', type=int)`, or the same of the body
  for (const [name, part] of parts) part.schema ??= contract.query.members.get(name)?.schema
}

/** The method of an object that was made as its class makes it. */
function methodOf({ tracer }: Reading, owner: Located<'type'>, method: Located<'function'>) {
  const isMade = allMethods(tracer, owner).some(({ code }) => code.name === '__init__')
  const self = isMade ? oneOf(tracer.call(owner, [], owner.module)) : undefined
  return self?.is === 'object' ? { ...method, self } : method
}

/**
 * Follows the program's own decorators for what they read and refuse. Gives the handler, or all of it with them, where
 * they write its answer anew.
 */
function followAround(
  reading: Reading,
  handler: Located<'function'>,
  named: ReadonlyMap<string, Value>,
): Located<'function'> {
  const { tracer, route } = reading
  const around = withDecorators(tracer, hollow(handler))
  if (!around) return handler
  noteAround(tracer, around)
  tracer.thrown = []
  const { module, line } = route
  const value = tracer.invoke(around, { tracer, module, line, self: undefined, args: [], named, types: [] })
  replyToErrors(reading)
  const refusals = answeredAround(value)
  if (!refusals) return withDecorators(tracer, handler) ?? handler
  for (const one of refusals) if (isKnown(one)) answer(reading, one)
  return handler
}

/** What stands before a handler, around it, and what it does itself with an anonymous request. */
function noteGuards(reading: Reading, owner?: Value): void {
  const { tracer, contract, route } = reading
  const handler = oneOf(route.handlers.at(-1))
  showAddress(reading, reading.path)
  showName(contract, route)
  for (const guard of reading.guards) {
    const one = behindPartial(oneOf(guard))
    if (one.is === 'function') {
      contract.guards.push(...decoratorsOf(tracer, one), guardOf(tracer, one))
    } else if (one.is === 'outside' && one.path !== around) contract.guards.push(foreignGuard(one))
  }
  noteOwnGuards(reading, handler, owner)
  contract.seen = undefined
}

function noteOwnGuards(reading: Reading, handler: Value, owner: Value | undefined): void {
  const { tracer, contract, route } = reading
  if (handler.is !== 'function') {
    contract.guards.push({ does: handler.is === 'outside' ? 'answers' : 'unknown' })
    return
  }
  // `decorators = [login_required]` in a class, `login_required(view)`
  const ofAll = reading.guards.flatMap((one) =>
    one.is === 'outside' && one.path === around ? [one.data as Value] : [],
  )
  const all = [
    ...ofAll,
    ...(owner ? [...addedAround(tracer), ...aboveAll(reading, owner)] : []),
    ...route.handlers.slice(0, -1),
  ]
  for (const one of all) contract.guards.push(aroundAll(tracer, one, handler))
  contract.guards.push(...decoratorsOf(tracer, handler))
  const first =
    owner?.is === 'type' ? allMethods(tracer, owner).filter(({ code }) => before.test(code.name)) : []
  for (const one of first) contract.guards.push(guardOf(tracer, one))
  if (owner?.is === 'type' && buildsOnStrict(tracer, owner)) contract.guards.push({ does: 'unknown' })
  contract.guards.push(answererOf(tracer, handler))
  // Whoever showed a key before that is the user, too.
  for (const guard of contract.guards) guard.heedsEarlier ||= guard.by === ofVisitor
  nameSession(contract, ...sessionsOf(tracer))
  // A guard of a package may not say how users sign in.
  const isUntold = hasLogin.in(tracer) && contract.guards.every(({ by }) => !by)
  for (const guard of contract.guards) if (isUntold && guard.does === 'asks') guard.by = session
}

/** The program lets `flask_login` keep its users signed in. */
export const hasLogin = new Noted<true>()

/** What a view does with a request before it reaches its method. */
const before = /^(?:dispatch_request|prepare|before_request)$/

/** `decorators = [login_required]` in a class, or in one above it, stands above all of its handlers. */
export const aboveAll = ({ tracer, route }: Reading, owner: Value): Value[] =>
  ['decorators', 'method_decorators'].flatMap((name) => {
    const said = oneOf(tracer.member(owner, name, route.module))
    // `method_decorators = {'post': [login_required]}`
    const own = said.is === 'object' ? said.members.get(route.method.toLowerCase()) : said
    return itemsOf(own).map(oneOf)
  })
