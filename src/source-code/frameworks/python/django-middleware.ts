import type { Mark } from '../../code'
import type { Tracing } from '../../program/natives'
import { Noted, once } from '../../program/once'
import { itemsOf, type Located, type Module, oneOf, unknown, type Value } from '../../program/values'
import { showAddress } from '../addresses-seen'
import type { Reading, Route } from '../routes'
import { guardOf } from './anonymous'
import { classNamed, wordsAside } from './django-authentication'
import { attribute, marksAbove, methodNamed, type View } from './django-classes'
import { settingNamed } from './django-settings'

// `MIDDLEWARE` stands before all views: what it does with anonymous requests counts more than what a view says.

/** `MIDDLEWARE = ['….LoginRequiredMiddleware']` */
export const isClosed = once(({ program }: Tracing): boolean => {
  const paths = program.paths.filter((path) => /(?:^|\/)settings\b[\w./-]*\.py$/.test(path))
  const closes = paths.some((path) =>
    /^[^#\n]*LoginRequired\w*Middleware/m.test(program.excerpt(path, 1, 10_000)),
  )
  return closes
})

/** Those of the program's own, each a class or a function. */
const ownMiddleware = (tracer: Tracing, module: Module): Value[] =>
  itemsOf(settingNamed(tracer, 'MIDDLEWARE')).map((value) => oneOf(classNamed(tracer, value, module)))

const asksFirstKnown = new Noted<{ middleware: Middleware | undefined }>()

/** Whether what a program puts before all of its views may refuse an anonymous request for this address. */
export function mayCloseAll(reading: Reading, module: Module): boolean {
  const { tracer, contract, path } = reading
  if (asksFirst(tracer, module) !== undefined) return true
  showAddress(reading, path)
  const may = ownMiddleware(tracer, module).some((one) =>
    methodsOf(tracer, one, module).some((method) => guardOf(tracer, method).does !== 'passes'),
  )
  contract.seen = undefined
  return may
}

/** What middleware does before a view: a class has methods for that, a function gives back one. */
function methodsOf(tracer: Tracing, one: Value, module: Module): Located<'function'>[] {
  if (one.is === 'type') {
    const all = ['process_request', 'process_view', '__call__'].map((name) => methodNamed(tracer, one, name))
    return all.flatMap((method) => method ?? [])
  }
  const made = one.is === 'function' ? oneOf(tracer.call(one, [unknown], module)) : unknown
  return made.is === 'function' ? [made] : []
}

/** Middleware that refuses anonymous requests, except for views that are marked as open. */
interface Middleware {
  /** The file that it stands in. */
  source: string
  /** What it may look for in a view: `getattr(view, 'is_open', False)`. */
  signs: readonly string[]
}

/** Whether middleware keeps anonymous requests from this view. */
export function isBehindMiddleware(
  tracer: Tracing,
  { module: home, line }: Route,
  name: string,
  marks: readonly Mark[],
  module: Module,
  view: View | undefined,
): boolean {
  const middleware = asksFirst(tracer, module)
  if (!middleware || new RegExp(`\\b${name}\\b`).test(middleware.source)) return false
  const above = [...marks, ...(view ? marksAbove(tracer, view) : [])]
  // `path('prices', open_to_all(views.prices))`
  const around = Array.from(
    tracer.program.excerpt(home.path, line, line).matchAll(/([\w.]+)\(/g),
    ([, one]) => one!,
  )
  return !(
    above.some((mark) => maySpare(tracer, mark.name, module)) ||
    around.some((one) => maySpare(tracer, one, home)) ||
    (view && middleware.signs.some((sign) => attribute(tracer, view, sign)))
  )
}

/** `def open_to_all(view): view.is_open = True; return view` */
function maySpare(tracer: Tracing, name: string, module: Module): boolean {
  const [first = '', ...rest] = name.split('.')
  const start = tracer.names.find(module, first, 'value')
  const one = oneOf(start && rest.reduce((of, part) => tracer.member(of, part, module), start))
  if (one.is !== 'function') return /login_(?:not_required|exempt)|no_login/.test(name)
  const { path } = one.scope.module
  return /\.\w+ = |\bsetattr\(|\.(?:add|append)\(/.test(
    tracer.program.excerpt(path, one.code.line, one.code.lastLine),
  )
}

function asksFirst(tracer: Tracing, module: Module): Middleware | undefined {
  const known = asksFirstKnown.in(tracer)
  if (known) return known.middleware
  const middleware = ownMiddleware(tracer, module).flatMap((one) => {
    const method = one.is === 'type' ? methodNamed(tracer, one, 'process_view') : undefined
    return (method && middlewareIn(tracer, one as View, method)) || []
  })[0]
  asksFirstKnown.set(tracer, { middleware })
  return middleware
}

/** `if request.user.is_authenticated:`, and what asks only for the view. */
const asksForPerson = /\bis_(?:authenticated|anonymous)\b/
const testsAnonymous = /\bnot (?:\w+\.)*is_authenticated\b|\bis_anonymous\b/
const asksForView = /\bview/
/** Some requests may pass, and which can't be told. */
const asksMore = /\b(?:path\w*|\w*url\w*|method|GET|POST|META|headers|host|resolve\w*|session|\w*kwargs)\b/i
const sendsToSignIn =
  /^\s*(?:return\b.*(?:log_?in|sign_?in|forbidden|unauthori[sz]ed|\b40[13]\b)|raise\b.*(?:denied|not_?authenticated))/i

function middlewareIn(
  { program }: Tracing,
  type: View,
  { code, scope }: Located<'function'>,
): Middleware | undefined {
  const { path } = scope.module
  const source = program.excerpt(path, 1, Number.POSITIVE_INFINITY).replace(wordsAside, '')
  const lines = program
    .excerpt(path, code.line, code.lastLine)
    .replace(wordsAside, '')
    .split('\n')
    .filter((line) => /\S/.test(line))
  const at = lines.findIndex((line) => sendsToSignIn.test(line))
  // Settings may name some that are spared.
  const whole = program.excerpt(type.module.path, type.code.line, type.code.lastLine)
  if (at < 0 || /\bsettings\.(?!LOGIN_URL)/.test(whole)) return undefined
  const depth = (line: string) => line.search(/\S/)
  const before = lines.slice(0, at)
  const tests = before.filter((line) => /^\s*(?:if|elif|else|for|while|try|except|with)\b/.test(line))
  const isPlain = tests.every(
    (line) =>
      /^\s*if\b/.test(line) && (asksForPerson.test(line) || asksForView.test(line)) && !asksMore.test(line),
  )
  if (!isPlain || !tests.some((line) => asksForPerson.test(line))) return undefined
  // Middleware outside of it is asked about anonymous requests; the rest comes after it.
  const start = depth(lines.find((line) => /^\s*(?:async )?def\b/.test(line)) ?? '')
  let inner = depth(lines[at]!)
  for (const line of before.toReversed()) {
    if (depth(line) >= inner || depth(line) <= start) continue
    inner = depth(line)
    if (!testsAnonymous.test(line) && asksForPerson.test(line)) return undefined
  }
  return {
    source,
    signs: Array.from(source.matchAll(/getattr\([^,()]+, *['"](\w+)['"]/g), ([, one]) => one!),
  }
}
