import { behindPartial } from '../../libraries/python'
import { Contract, formType, isMethod } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import {
  allOf,
  instanceOf,
  isTrue,
  itemsOf,
  type Located,
  type Module,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  sure,
  unknown,
  type Value,
} from '../../program/values'
import { demandsUser } from '../../sign-in/names'
import { followedApart } from '../followed-apart'
import { sourceOf } from '../handler-code'
import { allMethods, methodNamed, methodOf } from '../marks'
import type { Reading, Router } from '../routes'
import { failsAt } from './arguments'
import { followView, readAction, readOwn } from './django-actions'
import { attribute, basesOf, foreignBases, typeOf } from './django-classes'
import { noteForgery } from './django-forgery'
import {
  admitted,
  answering,
  answerPage,
  isAccount,
  type Known,
  methodsOfForeign,
  showAs,
} from './django-packages'
import { readPage } from './django-page-views'
import { noteParsers } from './django-parsers'
import { actionMethods, pageMethods, ready, usual, verbs } from './django-ready'
import { renderAnswers } from './django-renderers'
import { admit, askBehind, asksOnPage, isOfFramework, readPermissions } from './django-sign-in'
import { answerToken, handsOutTokens } from './django-tokens'
import { responseIn } from './responses'

// The routes of one view, and those of a set of them.

/** `@only('POST')`, where a decorator of the program's own asks for the method. */
function looksAtMethod(tracer: Tracing, name: string, module: Module): boolean {
  const own = oneOf(tracer.names.find(module, name, 'value'))
  if (own.is !== 'function') return false
  return /\brequest\.method\b/.test(sourceOf(tracer, own))
}

/** `require_POST(view)` */
function methodAskedBy(name: string): string | undefined {
  const only = /(?:^|\.)require_(GET|POST|safe)$/.exec(name)?.[1]
  return only === 'safe' ? 'GET' : only
}

/** `@api_view(['GET'])`, `@require_POST`, `@require_http_methods(['GET', 'PUT'])`; others take all. */
function methodsOfFunction(tracer: Tracing, { code, scope }: Located<'function'>): string[] {
  for (const { name, args } of code.marks) {
    const only = methodAskedBy(name)
    if (only) return [only]
    const isOfFramework = /(?:^|\.)(?:api_view|require_http_methods)$/.test(name)
    if (!isOfFramework && !looksAtMethod(tracer, name, scope.module)) continue
    const said = args.map(({ value }) => tracer.evaluate(value, scope.module.scope))
    const methods = said.flatMap((one) => (one.is === 'list' ? one.items : [one])).map(plainTextOf)
    const known = methods.flatMap((one) => (one && isMethod(one) ? one.toUpperCase() : []))
    if (isOfFramework) return known.length > 0 ? known : ['GET']
    if (known.length > 0 && known.length === methods.length) return known
  }
  return ['*']
}

/** The actions of a set of views by their methods: `UserViewSet.as_view({'get': 'list'})`. */
export const chosen = 'django.chosen'
/** `UserView.as_view(http_method_names=['get'])` answers only these. */
export const narrowed = 'django.narrowed'

interface Opened {
  view: Value
  around: string[]
  actions?: Value | undefined
  /** Those that it answers, where `as_view` says so. */
  methods?: Value | undefined
}

/** `login_required(UserView.as_view())`: the view, and the names of what was put around it. */
function opened(given: Value): Opened {
  if (given.is === 'function' && given.within)
    return { view: given, around: given.within.replaceAll('()', '').split(' ') }
  const inner =
    given.is === 'outside' ? given.args?.find(({ is }) => /^(?:type|function|outside)$/.test(is)) : undefined
  if (!inner || given.is !== 'outside') return { view: given, around: [] }
  const { view, around, actions, methods } = opened(inner)
  if (given.path === chosen) return { view, around, actions: given.data as Value, methods }
  if (given.path === narrowed) return { view, around, actions, methods: given.data as Value }
  return { view, around: [given.path.replaceAll('()', ''), ...around], actions, methods }
}

/** A function that says whose place it takes, `@wraps(view)`, says no more of a class than that does itself. */
function inPlaceOf(tracer: Tracing, given: Value): Value {
  const mark =
    given.is === 'function' ? given.code.marks.find(({ name }) => /(?:^|\.)wraps$/.test(name)) : undefined
  const [first] = mark?.args ?? []
  if (!first || given.is !== 'function') return given
  const inner = oneOf(tracer.evaluate(first.value, given.scope))
  return opened(inner).view.is === 'type' ? inner : given
}

/** `path('news', NewsFeed())`: an object answers as one of its methods does; so does a function that has got a part of what it takes. */
function calledIn(tracer: Tracing, given: Value): Value {
  const value = behindPartial(given)
  const type = value.is === 'object' || value.is === 'instance' ? typeOf(tracer, value) : unknown
  if (type.is !== 'type') return value
  const own = methodNamed(tracer, type, '__call__')
  const feed = foreignBases(tracer, type).find((name) => name.endsWith('.Feed'))
  return own ? { ...own, self: value } : feed ? outside(feed) : value
}

/** `def dispatch(…): return (Large if self.is_large else Small).as_view()(request)`: another view answers for this one. */
function handedOnBy(tracer: Tracing, view: Located<'type'>): Located<'type'> | undefined {
  const dispatch = view.code.methods.find(({ name }) => name === 'dispatch')
  const method = dispatch && methodOf(dispatch, view.code, view.module)
  if (!method || !/\.as_view\(/.test(sourceOf(tracer, method))) return undefined
  const value = tracer.call(method, [], view.module)
  const type = typeOf(tracer, oneOf(value))
  return type.is === 'type' ? type : undefined
}

/** `def dispatch(self, request): if request.method not in ['GET', 'PATCH']: return JsonResponse({}, status=403)` */
function isTurnedAway({ tracer, contract }: Reading, view: Located<'type'>): boolean {
  const own = methodNamed(tracer, view, 'dispatch')
  if (!own || !/\.method\b/.test(sourceOf(tracer, own))) return false
  const asked = Object.assign(new Contract(contract.method), { isAnswering: true })
  let given: Value = unknown
  followedApart(tracer, asked, 2000, () => {
    given = tracer.call({ ...own, self: instanceOf(view) }, [outside('django.Request')], view.module)
  })
  return allOf(given).every((one) => /^4/.test(responseIn(one)?.status ?? ''))
}

/** `RedirectView.as_view(url='/new/', permanent=True)` */
const isForever = (view: Value) => (view.is === 'outside' ? view.args?.[0] : undefined)

/** What a view does itself: to change a part of something, the framework calls the method that changes all of it. */
export const answererOf = (tracer: Tracing, view: Located<'type'>, action: string) =>
  methodNamed(tracer, view, action) ??
  (action === 'partial_update' ? methodNamed(tracer, view, 'update') : undefined)

/** A view at its address. */
interface Placed {
  tracer: Tracing
  /** The decorators around it. */
  around: readonly string[]
  /** The methods of HTTP that it answers with methods of its own. */
  own: Set<string>
  add(method: string, handler: Value, follow: (reading: Reading) => void): void
}

export function addView(
  tracer: Tracing,
  router: Router,
  path: string,
  given: Value,
  line: number,
  module: Module,
  asked?: string,
  /** The view is handed more than what its address brings. */
  hasMore = false,
): void {
  const { view: said, around, actions, methods } = opened(inPlaceOf(tracer, given))
  const only = asked ?? around.map(methodAskedBy).find(Boolean)
  const view = calledIn(tracer, said)
  const place: Placed = {
    tracer,
    around,
    own: new Set(),
    add(method, handler, follow) {
      if (!isAllowed(tracer, view, method, methods)) return
      const read = (reading: Reading) => readAround(reading, view, around, module, follow)
      router.add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
    },
  }
  if (view.is === 'function')
    for (const method of only ? [only] : methodsOfFunction(tracer, view))
      place.add(method, view, (reading) => {
        readPermissions(reading, view.code, undefined)
        followView(reading)
        askBehind(reading, view)
      })
  if (view.is === 'outside') addForeign(place, view, only)
  if (view.is !== 'type') return
  if (actions) {
    addActions(place, view, actions)
    return
  }
  addOwnMethods(place, view, hasMore)
  const other = place.own.size === 0 ? handedOnBy(tracer, view) : undefined
  if (other && other.code !== view.code) {
    addView(tracer, router, path, other, line, module, asked)
    return
  }
  addUsual(place, view)
  addInherited(place, view)
}

/** Follows a view, and notes what its decorators, its form and its settings say beside it. */
function readAround(
  reading: Reading,
  view: Value,
  around: readonly string[],
  module: Module,
  follow: (reading: Reading) => void,
): void {
  const { tracer, contract, route } = reading
  if (view.is === 'type' && isTurnedAway(reading, view)) {
    contract.alwaysFails = true
    return
  }
  // Without a converter, it is a text.
  for (const [, name] of route.path.matchAll(/<(?:str:)?(\w+)>/g)) contract.path.get(name!)
  const asksThere = around.some((name) => asksOnPage.test(name))
  if (!asksThere && around.some((name) => demandsUser.test(name))) contract.gaps.add('auth-unknown')
  follow(reading)
  // A form never comes with a GET; a helper that looks into one serves other methods, too.
  if (route.method === 'GET') contract.bodyTypes.delete(formType)
  if (asksThere) admit(reading, 'session')
  const type = view.is === 'type' ? view : undefined
  const isRest = isOfFramework(tracer, view.is === 'function' ? view.code : undefined, type)
  const isPage = view.is === 'outside' && view.path === answering && (view.data as Known).isPage
  if (!isRest && (view.is !== 'outside' || isAccount(view.path) || isPage)) noteForgery(reading, view, around)
  noteParsers(reading, view, module)
  renderAnswers(reading, view, module)
}

/** Pages that the framework shows by itself: `ListView`, `TemplateView.as_view(template_name='about.html')`. */
function addPages(place: Placed, view: Value, name: string): void {
  for (const method of usual(pageMethods, name) ?? [])
    if (!place.own.has(method))
      place.add(method, view, (reading) => readUsualPage(reading, place, view, name, method))
}

function readUsualPage(
  reading: Reading,
  { tracer, around }: Placed,
  view: Value,
  name: string,
  method: string,
): void {
  const { contract } = reading
  const type = view.is === 'type' ? view : undefined
  readPermissions(reading, undefined, type)
  // Views of Django itself ask nobody to sign in, unless a decorator around them or a class above does.
  const isPlain = view.is === 'outside' ? /^django\./.test(view.path) : type && isOfDjango(tracer, type)
  const isAsked = around.length > 0 || contract.security.size > 0 || contract.gaps.has('auth-unknown')
  if (isPlain && !isAsked) {
    contract.isFollowed = true
    admit(reading, 'public')
  }
  if (name.endsWith('RedirectView')) {
    const forever = type ? attribute(tracer, type, 'permanent') : isForever(view)
    contract.reply({ status: isTrue(forever) ? '301' : '302' })
    return
  }
  if (type) readPage(reading, type, name)
  contract.reply({ schema: { type: 'string' }, mediaType: 'text/html' })
  if (method !== 'POST') return
  // A form that is right leads to another page, unless the view says what it does then.
  const own = type && methodNamed(tracer, type, 'form_valid')
  const answers = own
    ? allOf(tracer.call(own, [outside('django.form')], own.scope.module)).map(responseIn)
    : []
  for (const one of answers) if (one) contract.reply(one)
  if (answers.length > 0 && !answers.includes(undefined)) return
  // To delete something, nothing has to be right.
  if (name.endsWith('DeleteView')) contract.replies.length = 0
  contract.reply({ status: '302' })
}

/** A view of a package. */
function addForeign(place: Placed, view: Outside, only: string | undefined): void {
  const name = view.path.split('.').at(-1)!
  if (handsOutTokens(name)) {
    place.add('POST', view, (reading) => answerToken(reading, name))
    return
  }
  if (view.path === answering) {
    const known = view.data as Known
    place.add(known.method, view, (reading) => {
      admit(reading, known.who)
      answerPage(reading, known)
    })
    return
  }
  if (usual(pageMethods, view.path)) {
    addPages(place, view, view.path)
    return
  }
  if (view.data !== undefined) return
  for (const method of only ? [only] : methodsOfForeign(view.path))
    place.add(method, view, (reading) => {
      admit(reading, admitted(view.path))
      showAs(reading, view.path)
    })
}

/** `OrderViewSet.as_view({'get': 'list', 'post': 'create'})` */
function addActions({ tracer, add }: Placed, view: Located<'type'>, actions: Value): void {
  for (const [method, action] of membersOf(actions)) {
    const name = plainTextOf(action) ?? ''
    const own = methodNamed(tracer, view, name)
    const read = (reading: Reading) =>
      own && !Object.hasOwn(actionMethods, name)
        ? readOwn(reading, view, own)
        : readAction(reading, view, name, own)
    add(method.toUpperCase(), own ?? view, read)
  }
}

/** `def get(self, request)` */
function addOwnMethods({ tracer, own, add }: Placed, view: Located<'type'>, hasMore: boolean): void {
  for (const name of verbs) {
    const method = methodNamed(tracer, view, name)
    if (!method) continue
    own.add(name.toUpperCase())
    const isPlain = !hasMore && !methodNamed(tracer, view, 'dispatch')
    add(name.toUpperCase(), method, (reading) => {
      if (isPlain && failsAt(reading, method, 1)) reading.contract.alwaysFails = true
      else readOwn(reading, view, method)
    })
  }
}

/** What the frameworks' own classes answer: `ListCreateAPIView`, `FormView`. */
function addUsual(place: Placed, view: Located<'type'>): void {
  for (const base of basesOf(place.tracer, view)) {
    for (const [method, action] of usual(ready, base) ?? []) {
      if (place.own.has(method)) continue
      // `def list(self, request)` of the view's own answers for it.
      const answering = answererOf(place.tracer, view, action)
      place.add(method, answering ?? view, (reading) => readAction(reading, view, action, answering))
    }
    addPages(place, view, base)
  }
}

/** What a class changes of a view of a package says what that does: it shows a page, or a form. */
function methodsShown(tracer: Tracing, view: Located<'type'>): string[] {
  const has = (name: RegExp) => allMethods(tracer, view).some((one) => name.test(one.code.name))
  if (has(/^(?:get_form\w*|form_(?:in)?valid)$/)) return ['GET', 'POST']
  return has(/^get_context_data$/) ? ['GET'] : []
}

/** `class Login(TokenObtainPairView)` only changes how a view of a package answers. */
function addInherited({ tracer, own, add }: Placed, view: Located<'type'>): void {
  const shown = methodsShown(tracer, view)
  for (const base of foreignBases(tracer, view)) {
    const token = base.split('.').at(-1)!
    if (handsOutTokens(token)) {
      if (own.size === 0) add('POST', view, (reading) => answerToken(reading, token, view))
      continue
    }
    const methods = isWhole(base) ? [...new Set([...methodsOfForeign(base), ...shown])] : []
    // Beside methods of its own, only what surely answers several has others left.
    if (own.size > 0 && methods.length < 2 && shown.length === 0) continue
    for (const method of methods.filter((one) => !own.has(one)))
      add(method, view, (reading) => {
        const isPlain = isAccount(base) && !changesForm(tracer, view)
        if (isPlain) showAs(reading, base)
        // What is changed may ask for more.
        admit(reading, isPlain || admitted(base) === 'session' ? admitted(base) : undefined)
      })
  }
}

/** Whether a page of accounts may take, or ask for, something else than the one that it builds on. */
const changesForm = (tracer: Tracing, view: Located<'type'>): boolean =>
  allMethods(tracer, view).some(({ code }) => !/^get_(?:context_data|\w*_url)$/.test(code.name)) ||
  ['form_class', 'authentication_form'].some((name) => attribute(tracer, view, name) !== undefined)

/** Whether all that a view builds on outside of the program is Django's own. */
const isOfDjango = (tracer: Tracing, view: Located<'type'>): boolean =>
  foreignBases(tracer, view).every((name) => name.startsWith('django.views.'))

/** Whether a view of a package answers by itself; others only say how the methods of a class are called. */
const isWhole = (name: string) =>
  /\w\w(?<!API)View$|SpectacularAPIView$/.test(name) && !usual(ready, name) && !usual(pageMethods, name)

/** `@action(detail=True)`, whatever this file calls it. */
export function addsAction(tracer: Tracing, name: string, module: Module): boolean {
  const meant = tracer.names.find(module, name, 'value')
  return /(?:^|\.)(?:action|(?:detail|list)_route)$/.test(meant?.is === 'outside' ? meant.path : name)
}

export function mappingOf(tracer: Tracing, { code, scope }: Located<'function'>): Value | undefined {
  const mark = code.marks.find(({ name }) => addsAction(tracer, name, scope.module))
  if (!mark) return undefined
  const said = mark.args.find(({ name }) => name === 'methods')?.value
  const methods = itemsOf(said && tracer.evaluate(said, scope)).flatMap((one) => plainTextOf(one) ?? [])
  return object((methods.length > 0 ? methods : ['get']).map((one) => [one.toLowerCase(), sure(code.name)]))
}

/** `http_method_names = ['get', 'head']` refuses all others. */
export function isAllowed(tracer: Tracing, view: Value, method: string, asked?: Value): boolean {
  const said = view.is === 'type' ? itemsOf(asked ?? attribute(tracer, view, 'http_method_names')) : []
  const names = said.flatMap((one) => plainTextOf(one) ?? [])
  return method === '*' || names.length === 0 || names.includes(method.toLowerCase())
}
