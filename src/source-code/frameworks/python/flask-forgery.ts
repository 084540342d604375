/*
 * Makes the token header a required input of requests that change something, once the program has
 * made one of the known protectors. Making it sets a mark for the tracer and gives a value whose
 * `exempt` collects routers, functions and classes. `noteForgery` reads both, so these calls have
 * to be followed before the handlers are read.
 */
import type { FunctionCode, TypeCode } from '../../code'
import { methodsOf, type Native, type Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { oneOf, outside, shownBy, texts, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { type Reading, type Router, routerIn } from '../routes'

// `CSRFProtect(app)` refuses requests that change something without the token of a page.

const protectors = [
  'flask_wtf.CSRFProtect',
  'flask_wtf.CsrfProtect',
  'flask_wtf.csrf.CSRFProtect',
  'flask_wtf.csrf.CsrfProtect',
  'flask_seasurf.SeaSurf',
]
const path = 'flask.forgery'

const isProtected = new Noted<true>()
/** `csrf.exempt(hooks)`, `@csrf.exempt`, `csrf.exempt(Hooks.as_view('hooks'))` */
const exempt = once((): Set<FunctionCode | TypeCode | Router> => new Set())

const spare: Native = ({ args: [said], tracer }) => {
  const one = oneOf(said)
  const router = routerIn(one)
  if (router) exempt(tracer).add(router)
  else if (one.is === 'function') exempt(tracer).add(shownBy(one).code)
  else if (one.is === 'type') exempt(tracer).add(one.code)
  // Gives back what it got, so that it also works as a decorator.
  return said
}

/**
 * Forms ask this, too: they add a token field of their own only where it is false.
 */
export const protectsForms = (tracer: Tracing): boolean => isProtected.in(tracer) === true

export const forgeryCalls: Record<string, Native> = {
  ...each(protectors.join(' '), (({ tracer }) => {
    isProtected.set(tracer, true)
    return outside(path)
  }) as Native),
  ...methodsOf([path], { exempt: spare }),
}

/** Forms may send it as a field; the header does for all. */
export function noteForgery(
  { contract, tracer, guards }: Reading,
  router: Router,
  handler: Value,
  owner: Value | undefined,
): void {
  if (!protectsForms(tracer) || /^(?:GET|HEAD|OPTIONS)$/.test(contract.method)) return
  const code = handler.is === 'function' ? shownBy(handler).code : undefined
  // One exempt place is enough: the router, the function or the class that owns it.
  const places = [router, code, owner?.is === 'type' ? owner.code : undefined]
  if (places.some((one) => one && exempt(tracer).has(one))) return
  // `Api(app, decorators=[csrf.exempt])`
  const isExempt = (one: Value): boolean =>
    one.is === 'outside' && (one.path === `${path}.exempt` || isExempt(oneOf(one.data as Value | undefined)))
  if (guards.some(isExempt)) return
  // Goes by the written name alone, so it also finds a decorator whose value couldn't be told.
  if (code?.marks.some(({ name }) => /csrf\w*\.exempt$/i.test(name))) return
  const token = contract.header.get('X-CSRFToken')
  token.schema = texts
  token.required = true
}
