import type { Mark } from '../../code'
import type { Guard, SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  itemsOf,
  type Located,
  type Module,
  oneOf,
  outside,
  plainTextOf,
  type Value,
} from '../../program/values'
import { plain, type Thing, unknown } from '../../sign-in/anonymous/things'
import { showAddress } from '../addresses-seen'
import { sourceOf } from '../handler-code'
import { methodNamed } from '../marks'
import type { Reading } from '../routes'
import { guardOf } from './anonymous/guards'
import { type Fact, viewWith } from './anonymous/requests'
import { classNamed } from './django-authentication'
import { marksAbove, type View } from './django-classes'
import { isSwitchedOff, settingNamed } from './django-settings'
import { ofVisitor } from './foreign-decorators'
import { foreignMiddleware } from './middleware'
import { showName } from './route-names'

// `MIDDLEWARE` stands before all views: what it does with anonymous requests counts more than what a view says.

/** What answers a request. */
export interface Answering {
  /** Where its code stands. */
  module: Module
  marks: readonly Mark[]
  view?: View | undefined
  /** Views of the REST framework are spared by the middleware that comes with Django. */
  isRest: boolean
}

const demandsUser = /LoginRequired\w*Middleware/
/** While a program is worked on, nearly everybody is turned away: that says nothing of who may call it. */
const closesForWork = /Maintenance(?:Mode)?\w*$/

/** Some settings name middleware of that kind. */
const mayBeClosed = once(({ program }: Tracing): boolean => {
  const paths = program.paths.filter((path) => /(?:^|\/)settings\b[\w./-]*\.py$/.test(path))
  return paths.some((path) => /^[^#\n]*LoginRequired\w*Middleware/m.test(program.excerpt(path, 1, 10_000)))
})

/** What stands before all views does with an anonymous request for this one. */
export function beforeView(reading: Reading, answering: Answering): 'passes' | 'unknown' | { by?: SignIn } {
  const { tracer, contract, path } = reading
  const { module } = answering
  const signOf = signsOf(reading, answering)
  // `if settings.has_metrics: MIDDLEWARE = ['metrics.Before', *MIDDLEWARE]`
  const [listed = []] = allOf(settingNamed(tracer, 'MIDDLEWARE'))
    .map((one) => itemsOf(one))
    .toSorted((one, other) => other.length - one.length)
  showAddress(reading, path)
  showName(contract, reading.route)
  const guards = listed.flatMap((value): Guard[] => {
    const one = oneOf(classNamed(tracer, value, module))
    const name = plainTextOf(one) ?? ''
    if (isSwitchedOff(tracer, plainTextOf(value) ?? name)) return []
    if (name === 'django.contrib.auth.middleware.LoginRequiredMiddleware') {
      const isSpared = answering.isRest || isFalse(signOf('login_required'))
      return [isSpared ? { does: 'passes' } : { does: 'asks', by: ofVisitor }]
    }
    if (demandsUser.test(name)) return [{ does: 'unknown' }]
    if (closesForWork.test(plainTextOf(value) ?? name)) return []
    if (name) return [foreignMiddleware(name)]
    return methodsOf(tracer, one, module).map((method) => {
      const [, view] = method.code.parameters
      const isTold = method.code.name === 'process_view' && view
      const facts = new Map<string, Fact>(isTold ? [[view.name, viewWith(signOf)]] : [])
      return guardOf(tracer, method, facts)
    })
  })
  contract.seen = undefined
  const asking = guards.find(({ does }) => does === 'asks')
  // What it looks at may be no credential that is known.
  if (asking?.by) return asking.by === ofVisitor ? {} : { by: asking.by }
  const isListed = listed.some((one) => demandsUser.test(plainTextOf(one) ?? ''))
  const isOpen = guards.every(({ does }) => does === 'passes') && (isListed || !mayBeClosed(tracer))
  return isOpen ? 'passes' : 'unknown'
}

/** What middleware does before a view: a class has methods for that, a function gives back one. */
function methodsOf(tracer: Tracing, one: Value, module: Module): Located<'function'>[] {
  if (one.is === 'type') {
    const all = ['process_request', 'process_view', '__call__'].map((name) => methodNamed(tracer, one, name))
    return all.flatMap((method) => method ?? [])
  }
  const made = one.is === 'function' ? oneOf(tracer.call(one, [outside('get_response')], module)) : one
  return made.is === 'function' ? [made] : []
}

const isFalse = (one: Thing): boolean => one.is === 'plain' && one.value === false

/** What decorators write on a view, by its name: `def open_to_all(view): view.is_open = True; return view`. */
function signsOf(
  { tracer, route: { module: home, line } }: Reading,
  { module, marks, view }: Answering,
): (name: string) => Thing {
  const first = view && methodNamed(tracer, view, 'dispatch')
  const above = [...marks, ...(view ? marksAbove(tracer, view) : []), ...(first?.code.marks ?? [])]
  // `@method_decorator(open_to_all, name='dispatch')`
  const named = above.flatMap(({ name, args }) => [
    name,
    ...args.flatMap(({ value }) => (value.is === 'name' ? [value.name] : [])),
  ])
  // `path('prices', open_to_all(views.prices))`
  const around = [...tracer.program.excerpt(home.path, line, line).matchAll(/([\w.]+)\(/g)]
  const decorators = [
    ...named.map((name) => decoratorAt(tracer, name, module)),
    ...around.map(([, name]) => decoratorAt(tracer, name!, home)),
  ]
  return (name) => {
    if (/^(?:view_class|cls)$/.test(name)) return view ? { is: 'started', value: view } : plain(undefined)
    if (name.startsWith('__')) return unknown
    for (const one of decorators) {
      if (one.is !== 'function') {
        const isOpened = one.is === 'outside' && one.path.endsWith('.login_not_required')
        if (isOpened && name === 'login_required') return plain(false)
        continue
      }
      const written = new RegExp(`(?:\\.${name}\\s*=\\s*|\\bsetattr\\(\\w+,\\s*['"]${name}['"],\\s*)(\\w+)`)
      const [, value] = written.exec(sourceOf(tracer, one)) ?? []
      if (value) return /^(?:True|False)$/.test(value) ? plain(value === 'True') : unknown
    }
    return plain(undefined)
  }
}

function decoratorAt(tracer: Tracing, name: string, module: Module): Value {
  const [first = '', ...rest] = name.split('.')
  const start = tracer.names.find(module, first, 'value')
  return oneOf(start && rest.reduce((of, part) => tracer.member(of, part, module), start))
}
