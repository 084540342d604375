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
import type { Reading, Route, Router } from '../routes'
import { failsAt } from './arguments'
import { followView, noteKeys, readAction, readOwn } from './django-actions'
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
import { actionMethods, actionsOf, bulkMethods, pageMethods, ready, usual, verbs } from './django-ready'
import { renderAnswers } from './django-renderers'
import { admit, askBehind, asksOnPage, isOfFramework, readPermissions } from './django-sign-in'
import { answerToken, handsOutTokens } from './django-tokens'
import { after, lookupOf, lostViewSets, type ViewSets } from './django-urls'
import { responseIn } from './responses'
import { nameRoute } from './route-names'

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
const answererOf = (tracer: Tracing, view: Located<'type'>, action: string) =>
  methodNamed(tracer, view, action) ??
  (action === 'partial_update' ? methodNamed(tracer, view, 'update') : undefined)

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
  const add = (method: string, handler: Value, follow: (reading: Reading) => void) => {
    if (!isAllowed(tracer, view, method, methods)) return
    const read = (reading: Reading) => {
      if (view.is === 'type' && isTurnedAway(reading, view)) {
        reading.contract.alwaysFails = true
        return
      }
      // Without a converter, it is a text.
      for (const [, name] of reading.route.path.matchAll(/<(?:str:)?(\w+)>/g))
        reading.contract.path.get(name!)
      const asksThere = around.some((name) => asksOnPage.test(name))
      if (!asksThere && around.some((name) => demandsUser.test(name)))
        reading.contract.gaps.add('auth-unknown')
      follow(reading)
      // A form never comes with a GET; a helper that looks into one serves other methods, too.
      if (method === 'GET') reading.contract.bodyTypes.delete(formType)
      if (asksThere) admit(reading, 'session')
      const type = view.is === 'type' ? view : undefined
      const isRest = isOfFramework(tracer, view.is === 'function' ? view.code : undefined, type)
      const isPage = view.is === 'outside' && view.path === answering && (view.data as Known).isPage
      if (view.is !== 'outside' || isAccount(view.path) || isPage)
        if (!isRest) noteForgery(reading, view, around)
      noteParsers(reading, view, module)
      renderAnswers(reading, view, module)
    }
    router.add({ is: 'route', route: { method, path, module, line, handlers: [handler], read } })
  }
  const addPages = (name: string) => {
    for (const method of usual(pageMethods, name) ?? []) {
      if (own.has(method)) continue
      add(method, view, (reading) => {
        readPermissions(reading, undefined, view.is === 'type' ? view : undefined)
        // Views of Django itself ask nobody to sign in, unless a decorator around them or a class above does.
        const isPlain =
          view.is === 'outside' ? /^django\./.test(view.path) : view.is === 'type' && isOfDjango(tracer, view)
        const { contract } = reading
        if (
          isPlain &&
          around.length === 0 &&
          contract.security.size === 0 &&
          !contract.gaps.has('auth-unknown')
        ) {
          contract.isFollowed = true
          admit(reading, 'public')
        }
        if (name.endsWith('RedirectView')) {
          const forever = view.is === 'type' ? attribute(tracer, view, 'permanent') : isForever(view)
          reading.contract.reply({ status: isTrue(forever) ? '301' : '302' })
          return
        }
        if (view.is === 'type') readPage(reading, view, name)
        reading.contract.reply({ schema: { type: 'string' }, mediaType: 'text/html' })
        // A form that is right leads to another page, unless the view says what it does then.
        const own =
          view.is === 'type' && method === 'POST' ? methodNamed(tracer, view, 'form_valid') : undefined
        const answers = own
          ? allOf(tracer.call(own, [outside('django.form')], own.scope.module)).map(responseIn)
          : []
        for (const one of answers) if (one) reading.contract.reply(one)
        if (method === 'POST' && (answers.length === 0 || answers.includes(undefined))) {
          // To delete something, nothing has to be right.
          if (name.endsWith('DeleteView')) reading.contract.replies.length = 0
          reading.contract.reply({ status: '302' })
        }
      })
    }
  }
  const own = new Set<string>()
  if (view.is === 'function') {
    for (const method of only ? [only] : methodsOfFunction(tracer, view)) {
      add(method, view, (reading) => {
        readPermissions(reading, view.code, undefined)
        followView(reading)
        askBehind(reading, view)
      })
    }
  }
  const foreign = view.is === 'outside' ? view.path.split('.').at(-1)! : ''
  if (handsOutTokens(foreign)) add('POST', view, (reading) => answerToken(reading, foreign))
  else if (view.is === 'outside') {
    const known = view.path === answering ? (view.data as Known) : undefined
    const who = known ? known.who : admitted(view.path)
    // `TemplateView.as_view(template_name='about.html')`
    if (!known && usual(pageMethods, view.path)) addPages(view.path)
    else
      for (const method of known
        ? [known.method]
        : view.data === undefined
          ? only
            ? [only]
            : methodsOfForeign(view.path)
          : [])
        add(method, view, (reading) => {
          admit(reading, who)
          if (known) answerPage(reading, known)
          else showAs(reading, view.path)
        })
  }
  if (view.is !== 'type') return
  if (actions) {
    for (const [method, action] of membersOf(actions)) {
      const name = plainTextOf(action) ?? ''
      const own = methodNamed(tracer, view, name)
      const read = (reading: Reading) =>
        own && !Object.hasOwn(actionMethods, name)
          ? readOwn(reading, view, own)
          : readAction(reading, view, name, own)
      add(method.toUpperCase(), own ?? view, read)
    }
    return
  }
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
  const other = own.size === 0 ? handedOnBy(tracer, view) : undefined
  if (other && other.code !== view.code) {
    addView(tracer, router, path, other, line, module, asked)
    return
  }
  for (const base of basesOf(tracer, view)) {
    for (const [method, action] of usual(ready, base) ?? []) {
      if (own.has(method)) continue
      // `def list(self, request)` of the view's own answers for it.
      const answering = answererOf(tracer, view, action)
      add(method, answering ?? view, (reading) => readAction(reading, view, action, answering))
    }
    addPages(base)
  }
  addInherited()

  /** What a class changes of a view of a package says what that does: it shows a page, or a form. */
  function methodsShown(): string[] {
    const has = (name: RegExp) =>
      allMethods(tracer, view as Located<'type'>).some((one) => name.test(one.code.name))
    if (has(/^(?:get_form\w*|form_(?:in)?valid)$/)) return ['GET', 'POST']
    return has(/^get_context_data$/) ? ['GET'] : []
  }

  /** `class Login(TokenObtainPairView)` only changes how a view of a package answers. */
  function addInherited(): void {
    for (const base of foreignBases(tracer, view as Located<'type'>)) {
      const token = base.split('.').at(-1)!
      const letIn = handsOutTokens(token)
      const methods = isWhole(base) ? [...new Set([...methodsOfForeign(base), ...methodsShown()])] : []
      if (letIn && own.size === 0)
        add('POST', view, (reading) => answerToken(reading, token, view as Located<'type'>))
      // Beside methods of its own, only what surely answers several has others left.
      else if (!letIn && (own.size === 0 || methods.length > 1 || methodsShown().length > 0))
        for (const method of methods)
          if (!own.has(method))
            add(method, view, (reading) => {
              const isPlain = isAccount(base) && !changesForm(tracer, view as Located<'type'>)
              if (isPlain) showAs(reading, base)
              // What is changed may ask for more.
              admit(reading, isPlain || admitted(base) === 'session' ? admitted(base) : undefined)
            })
    }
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
function addsAction(tracer: Tracing, name: string, module: Module): boolean {
  const meant = tracer.names.find(module, name, 'value')
  return /(?:^|\.)(?:action|(?:detail|list)_route)$/.test(meant?.is === 'outside' ? meant.path : name)
}

export function addViewSets(
  tracer: Tracing,
  router: Router,
  before: string,
  { entries, end, routes, isBulk, above }: ViewSets,
  spaces: readonly string[] = [],
): void {
  for (const { prefix, views, line, module, name: called, above: outer } of entries) {
    const view = oneOf(views)
    const foreign = view.is === 'outside' ? actionsOf(view.path.split('.').at(-1)!) : []
    if (foreign.length > 0) {
      const read = ({ contract }: Reading) => contract.gaps.add('auth-unknown')
      for (const [method, isDetail] of foreign.flatMap((name) => [actionMethods[name]!])) {
        const path = `${after(before, prefix)}${isDetail ? '/<id>' : ''}${end}`
        router.add({ is: 'route', route: { method, path, module, line, handlers: [view], read } })
      }
      continue
    }
    if (view.is !== 'type') {
      lostViewSets(tracer).set(module.path, line)
      continue
    }
    const lookup = lookupOf(tracer, view)
    const own = lookup === 'pk' ? 'id' : lookup
    const start = after(before, prefix)
    const detail = `${start}/<${own}>`
    const add = (
      method: string,
      path: string,
      handler: Value,
      follow: (reading: Reading) => void,
      action?: string,
    ) => {
      if (!isAllowed(tracer, view, method)) return
      const route: Route = {
        ...{ method, path: `${path}${end}`, module, line, handlers: [handler] },
        read: (reading) => {
          for (const [, name] of path.matchAll(/<(\w+)>/g)) reading.contract.path.get(name!)
          follow(reading)
          noteParsers(reading, view, module)
          renderAnswers(reading, view, module)
          noteKeys(reading, new Map([...(above ?? []), ...(outer ?? []), [own, view]]))
        },
      }
      if (called !== undefined && action) nameRoute(route, { name: `${called}-${action}`, spaces })
      router.add({ is: 'route', route })
    }
    const inherited = new Set(basesOf(tracer, view).flatMap(actionsOf))
    const placeOf = (url: string, name = '') =>
      after(
        before,
        url
          .replace('{prefix}', prefix)
          .replace('{lookup}', detail.slice(start.length + 1))
          .replace('{url_path}', name),
      )
    for (const { url, actions } of routes ?? []) {
      for (const [method, said] of actions ?? []) {
        const name = plainTextOf(said) ?? ''
        const own = inherited.has(name) ? answererOf(tracer, view, name) : methodNamed(tracer, view, name)
        if (own || inherited.has(name))
          add(method.toUpperCase(), placeOf(url), own ?? view, (reading) =>
            readAction(reading, view, name, own),
          )
      }
    }
    const usualPlaces = routes ? {} : { ...actionMethods, ...(isBulk && bulkMethods) }
    for (const [name, [method, isDetail]] of Object.entries(usualPlaces)) {
      const own = inherited.has(name) ? answererOf(tracer, view, name) : methodNamed(tracer, view, name)
      if (!own && !inherited.has(name)) continue
      add(
        method,
        isDetail ? detail : start,
        own ?? view,
        (reading) => readAction(reading, view, name, own),
        isDetail ? 'detail' : 'list',
      )
    }
    for (const method of allMethods(tracer, view)) {
      const { code } = method
      const mark = code.marks.find(({ name }) => addsAction(tracer, name, method.scope.module))
      if (!mark) continue
      const said = new Map(mark.args.map((one) => [one.name, tracer.evaluate(one.value, view.module.scope)]))
      const methods = itemsOf(said.get('methods')).flatMap((one) => plainTextOf(one) ?? [])
      const name = plainTextOf(said.get('url_path')) ?? code.name
      const action = plainTextOf(said.get('url_name')) ?? code.name.replaceAll('_', '-')
      const isDetail = isTrue(said.get('detail')) || mark.name.endsWith('detail_route')
      const place = routes?.find((one) => !one.actions && one.isDetail === isDetail)
      if (routes && !place) continue
      const path = place ? placeOf(place.url, name) : `${isDetail ? detail : start}/${name}`
      for (const one of methods.length > 0 ? methods : ['get']) {
        add(one.toUpperCase(), path, method, (reading) => readOwn(reading, view, method), action)
      }
      // `@password.mapping.delete` adds a method to the action of that name.
      for (const other of allMethods(tracer, view)) {
        for (const { name: said } of other.code.marks) {
          const [owner, , verb] = said.split('.')
          if (owner !== code.name || !said.startsWith(`${owner}.mapping.`) || !verb) continue
          add(verb.toUpperCase(), path, other, (reading) => readOwn(reading, view, other), action)
        }
      }
    }
  }
}

export function mappingOf(tracer: Tracing, { code, scope }: Located<'function'>): Value | undefined {
  const mark = code.marks.find(({ name }) => addsAction(tracer, name, scope.module))
  if (!mark) return undefined
  const said = mark.args.find(({ name }) => name === 'methods')?.value
  const methods = itemsOf(said && tracer.evaluate(said, scope)).flatMap((one) => plainTextOf(one) ?? [])
  return object((methods.length > 0 ? methods : ['get']).map((one) => [one.toLowerCase(), sure(code.name)]))
}

/** `http_method_names = ['get', 'head']` refuses all others. */
function isAllowed(tracer: Tracing, view: Value, method: string, asked?: Value): boolean {
  const said = view.is === 'type' ? itemsOf(asked ?? attribute(tracer, view, 'http_method_names')) : []
  const names = said.flatMap((one) => plainTextOf(one) ?? [])
  return method === '*' || names.length === 0 || names.includes(method.toLowerCase())
}
