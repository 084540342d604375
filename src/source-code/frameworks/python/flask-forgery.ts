import type { FunctionCode } from '../../code'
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
/** `csrf.exempt(hooks)`, `@csrf.exempt` */
const exempt = once((): Set<FunctionCode | Router> => new Set())

const spare: Native = ({ args: [said], tracer }) => {
  const one = oneOf(said)
  const router = routerIn(one)
  if (router) exempt(tracer).add(router)
  else if (one.is === 'function') exempt(tracer).add(shownBy(one).code)
  return said
}

export const protectsForms = (tracer: Tracing): boolean => isProtected.in(tracer) === true

export const forgeryCalls: Record<string, Native> = {
  ...each(protectors.join(' '), (({ tracer }) => {
    isProtected.set(tracer, true)
    return outside(path)
  }) as Native),
  ...methodsOf([path], { exempt: spare }),
}

/** Forms may send it as a field; the header does for all. */
export function noteForgery({ contract, tracer, guards }: Reading, router: Router, handler: Value): void {
  if (!protectsForms(tracer) || /^(?:GET|HEAD|OPTIONS)$/.test(contract.method)) return
  const code = handler.is === 'function' ? shownBy(handler).code : undefined
  if (exempt(tracer).has(router) || (code && exempt(tracer).has(code))) return
  // `Api(app, decorators=[csrf.exempt])`
  const isExempt = (one: Value): boolean =>
    one.is === 'outside' && (one.path === `${path}.exempt` || isExempt(oneOf(one.data as Value | undefined)))
  if (guards.some(isExempt)) return
  if (code?.marks.some(({ name }) => /csrf\w*\.exempt$/i.test(name))) return
  const token = contract.header.get('X-CSRFToken')
  token.schema = texts
  token.required = true
}
