import type { Statement } from '../../code'
import { contains } from '../../program/builtins'
import type { Native, Tracing } from '../../program/natives'
import {
  decided,
  instanceOf,
  type Located,
  list,
  membersOf,
  object,
  oneOf,
  Scope,
  sure,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { started } from '../../sign-in/anonymous/things'
import { allMethods, methodNamed } from '../marks'
import { ruleOf } from './anonymous/guards'
import type { Fact } from './anonymous/requests'
import { foreignBases, nameOf, typeOf } from './django-classes'

// Programs have rules of their own for who may ask: `class ReadForAll(BasePermission)`. They are asked about an anonymous request.

/** An anonymous user has no key. */
export const noKey: Value = { is: 'constant', value: null, isSure: true }

export const anonymousUser = object([
  ['id', noKey],
  ['pk', noKey],
  ['is_authenticated', decided(false)],
  ['is_anonymous', decided(true)],
  ['is_staff', decided(false)],
  ['is_superuser', decided(false)],
])

/** Methods that only look at things. */
export const safeMethods = list(['GET', 'HEAD', 'OPTIONS'].map(sure))

/** What views of the framework and its packages have under names like these can't be told. */
const ofFramework =
  /^(?:get|perform|check|filter|search|order|pagina|lookup|permission|authentication|throttle|parser|renderer|serializer|action|model|object|form|template)|^(?:request|args|kwargs|detail|basename|name|description|suffix|queryset|schema|settings|headers|swagger_fake_view)$/

/** `hasattr(view, 'is_private')`: whether a view of the program says that of itself. */
export const hasAttribute: Native = ({ args: [view = unknown, said], tracer, module }) => {
  const name = textOf(said)
  if (view.is !== 'object' || !name) return undefined
  // A function that became a view says nothing of itself.
  const found = view.type && tracer.member(view, name, module)
  if (found && (found.is !== 'outside' || !found.self)) return decided(true)
  return ofFramework.test(name) ? undefined : decided(false)
}

/** Whom the framework's own rules let in of those that haven't signed in, by the method that they ask with. */
const ofAnonymous: Record<string, (method: Value | undefined) => Value | undefined> = {
  BasePermission: () => decided(true),
  AllowAny: () => decided(true),
  IsAuthenticated: () => decided(false),
  IsAdminUser: () => decided(false),
  IsAuthenticatedOrReadOnly: (method) => contains(safeMethods, method),
}

/** `super().has_permission(request, view)`, in a rule that builds on one of those */
export const ruleAbove: Native = ({ self, args: [request], tracer }) => {
  const rule = self?.is === 'outside' && self.self ? typeOf(tracer, self.self) : undefined
  if (rule?.is !== 'type') return undefined
  const [base = '', another] = foreignBases(tracer, rule)
  const [, name = ''] = /^rest_framework\.permissions\.(\w+)$/.exec(base) ?? []
  const isOfProgram = rule.code.bases.some((type) => {
    const above = tracer.meanings.of({ type, module: rule.module })
    return above.is === 'defined' && methodNamed(tracer, above, 'has_permission')
  })
  if (another || isOfProgram || !Object.hasOwn(ofAnonymous, name)) return undefined
  return ofAnonymous[name]!(membersOf(request).get('method'))
}

/** Rules of the framework that ask the same of each single thing as of all. */
const sameForAll = /\.(?:BasePermission|IsAuthenticated\w*|IsAdminUser|AllowAny|DjangoModelPermissions\w*)$/

/** Whom of those that haven't signed in a rule lets in; `to some`: what they ask for decides, such as a public order. */
export type Letting = 'all' | 'to some' | 'perhaps' | undefined

/** Of rules that all have to hold, the strictest counts. */
export const strictest = (all: readonly Letting[]): Letting =>
  all.includes(undefined)
    ? undefined
    : ((['perhaps', 'to some'] as const).find((one) => all.includes(one)) ?? 'all')

/** Of rules of which one is enough, the mildest does. */
export const mildest = (all: readonly Letting[]): Letting =>
  (['all', 'perhaps', 'to some'] as const).find((one) => all.includes(one))

/**
 * Whether a rule surely lets anonymous requests pass: to the whole view, or perhaps not to every object.
 * @param view the one that it is asked about
 * @param thing what that finds, if it finds one
 */
export function letsAnonymousIn(
  tracer: Tracing,
  rule: Value,
  method: string,
  view: Value = unknown,
  thing?: Value,
): Letting {
  if (rule.is !== 'type') return undefined
  const request = object([
    ['method', sure(method)],
    ['user', anonymousUser],
  ])
  const methods = allMethods(tracer, rule)
  const named = (name: string) => methods.find(({ code }) => code.name === name)
  const asked = (own: Located<'function'> | undefined): Letting => {
    if (!own) return undefined
    const { value, names } = surely(tracer, { ...own, self: instanceOf(rule) }, [request, view])
    const isSure = value?.is === 'constant' && value.isSure === true
    // A rule that doesn't look at the request treats anonymous ones like all others.
    if (!isSure) return looksAtRequest(tracer, own) ? undefined : 'perhaps'
    if (value.value !== true) return undefined
    // A permission that looks something up may not hold for all requests.
    return names.size > own.code.parameters.length ? 'perhaps' : 'all'
  }
  const first = asked(named('has_permission'))
  const then = thing && named('has_object_permission')
  if (first === 'all' && then) return saysOfThing(tracer, { ...then, self: instanceOf(rule) }, view, thing)
  const isMore = thing && foreignBases(tracer, rule).some((name) => !sameForAll.test(name))
  return first && isMore ? 'perhaps' : first
}

/** `order.is_public or order.owner == request.user` */
function saysOfThing(tracer: Tracing, rule: Located<'function'>, view: Value, thing: Value): Letting {
  const given = ['request' as const, started(view, true), started(thing, true)]
  const facts = rule.code.parameters.flatMap(({ name }, at): [string, Fact][] =>
    given[at] ? [[name, given[at]]] : [],
  )
  const about =
    view.is === 'object' ? `${nameOf(typeOf(tracer, view))} ${textOf(view.members.get('action'))}` : ''
  const { does } = ruleOf(tracer, rule, new Map(facts), about)
  // `order.may_be_seen_by(request.user)`, where nothing is known of the order
  const isUntold = thing === unknown && (does === 'asks some' || asksThing(tracer, rule))
  if (does === 'unknown' || isUntold) return 'perhaps'
  return does === 'passes' ? 'all' : does === 'asks' ? undefined : 'to some'
}

function asksThing({ program }: Tracing, { code, scope }: Located<'function'>): boolean {
  const name = code.parameters[2]?.name ?? 'obj'
  const source = program.excerpt(scope.module.path, code.line, code.lastLine)
  return new RegExp(`\\b${name}(?:\\.\\w+)+\\([^)]*\\buser\\b`).test(source)
}

function looksAtRequest({ program }: Tracing, { code, scope }: Located<'function'>): boolean {
  const name = code.parameters[0]?.name ?? 'request'
  const source = program.excerpt(scope.module.path, code.line, code.lastLine)
  return (source.match(new RegExp(`\\b(?:${name}|super|request|user)\\b`, 'g'))?.length ?? 0) > 1
}

/** Whether a function that is asked about a request says yes to everybody. */
export function letsAllIn(tracer: Tracing, asked: Located<'function'>): boolean {
  const { value } = surely(tracer, asked, [])
  return value?.is === 'constant' && value.value === true && value.isSure === true
}

/** What `get_permissions` gives, or puts into the place of the others; nothing where only the running program knows. */
export function chosenRules(tracer: Tracing, method: Located<'function'>): Value | undefined {
  const { value, names } = surely(tracer, method, [])
  const given = value && oneOf(value).is === 'list' ? value : names.get('permission_classes')
  return value && given
}

/**
 * What a function gives back, where each test on the way is decided: what it does on other ways doesn't count, and what
 * we don't follow leaves it open.
 */
function surely(
  tracer: Tracing,
  { code, scope: home, self }: Located<'function'>,
  args: readonly Value[],
): { value?: Value | undefined; names: ReadonlyMap<string, Value> } {
  const scope = new Scope(home.module, home, self)
  for (const [at, { name }] of code.parameters.entries()) scope.names.set(name, args[at] ?? unknown)
  const follow = (body: readonly Statement[]): Value | 'goes on' | undefined => {
    for (const one of body) {
      if (one.is === 'return') {
        const holds = one.value && tracer.holds(one.value, scope)
        return holds === undefined ? one.value && tracer.evaluate(one.value, scope) : decided(holds)
      }
      if (one.is === 'ways') {
        const tests = one.ways.map(({ when }) => (when ? tracer.holds(when, scope) : true))
        const at = tests.findIndex((holds) => holds !== false)
        if (tests[at] === undefined && at >= 0) return undefined
        const found = follow(one.ways[at]?.body ?? [])
        if (found !== 'goes on') return found
      } else if ((one.is === 'set' && 'name' in one.to) || (one.is === 'let' && typeof one.to === 'string')) {
        const name = typeof one.to === 'string' ? one.to : (one.to as { name: string }).name
        scope.names.set(name, one.value ? tracer.evaluate(one.value, scope) : unknown)
      } else if (one.is !== 'do' || one.value.is !== 'text') return undefined
    }
    return 'goes on'
  }
  const value = follow(code.body)
  return { value: value === 'goes on' ? undefined : value, names: scope.names }
}
