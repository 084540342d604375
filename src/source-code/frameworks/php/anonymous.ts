import type { Expression, Statement, Way } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { type Located, oneOf, plainTextOf, Scope, typedIn } from '../../program/values'
import { refusal } from '../../sign-in/refusing'
import { signInBy, signInWithHeader, signInWithQuery, strongest } from '../../sign-in/sign-ins'
import { allMethods, classOf } from '../marks'

// Middleware and handlers of PHP are followed here with an anonymous request: it has no user, no session, and no header
// that would show who sends it.

/** How a request may end: at the next handler, with a refusal for who sends it, another error, or an answer. */
export type End = 'passes' | 'refuses' | 'fails' | 'answers'

interface Fact {
  /** Whether it is truthy. */
  holds?: boolean
  /** Its text. */
  said?: string
  /** A credential, or the result of a lookup with it: an anonymous request has neither. */
  isMissed?: true
  /** The next handler, which a middleware calls to hand the request on. */
  isNext?: true
  /** How the request ends if this is returned. */
  ends?: readonly End[]
}

type Facts = Map<string, Fact>

export interface Outcome {
  ends: ReadonlySet<End>
  /** What the code looks at to know who sends the request. */
  by?: SignIn
  /** What the function gives back, if that is sure. */
  holds?: boolean
  /** Code that we can't read was handed the request. */
  isShown: boolean
}

/** What depends on the framework. */
export interface Known {
  /** How users sign in to the guard of this name; without one, to the default guard. */
  signIn(tracer: Tracing, guard: string | undefined): SignIn
  /** Whether this ability may be granted to guests. */
  permitsGuests(tracer: Tracing, ability: string | undefined): boolean
  /** What a method of a package does with the request that a class of the program leaves to it: `parent::handle($request, $next)`. */
  above(tracer: Tracing, type: Located<'type'>): End[]
  /** Whether the route that is asked for has one of these names. */
  isNamed?(names: readonly string[]): boolean | undefined
}

interface Walk {
  tracer: Tracing
  known: Known
  ends: Set<End>
  by: SignIn[]
  /** The default guard from here on: `auth()->shouldUse('api')`. */
  guard?: string | undefined
  depth: number
  isMiddleware: boolean
  isShown: boolean
  /** How the current line has left the function, if it has. */
  left?: 'passed' | 'thrown' | undefined
}

const deepest = 6
const steps = 5000

/**
 * @param isMiddleware its second parameter hands the request on
 * @param said parameters of the middleware in a route: `auth.api:true`
 */
export function anonymousIn(
  tracer: Tracing,
  known: Known,
  code: Located<'function'>,
  isMiddleware: boolean,
  said: readonly string[] = [],
): Outcome {
  const walk: Walk = { tracer, known, ends: new Set(), by: [], depth: 0, isMiddleware, isShown: false }
  const more = said.map((one): Fact => ({ holds: one !== '' && one !== '0', said: one }))
  const given: Fact[] = isMiddleware ? [{}, { isNext: true }, ...more] : []
  const { contract } = tracer
  tracer.contract = contract.anonymous()
  try {
    const { holds, ends } = tracer.limited(steps, () => followed(walk, code, given))
    if (!walk.left) for (const end of ends ?? ['answers' as const]) walk.ends.add(end)
    const by = strongest(walk.by)
    return {
      ends: walk.ends,
      isShown: walk.isShown,
      ...(by && { by }),
      ...(holds !== undefined && { holds }),
    }
  } finally {
    tracer.contract = contract
  }
}

function followed(walk: Walk, code: Located<'function'>, given: readonly Fact[], around?: Facts): Fact {
  const { parameters, body } = code.code
  const scope = new Scope(code.scope.module, code.scope, code.self)
  const facts: Facts = new Map(around)
  parameters.forEach(({ name, type, value }, index) => {
    if (type) scope.names.set(name, walk.tracer.instance(typedIn(scope, type)))
    facts.set(name, given[index] ?? (value ? factOf(walk, scope, facts, value) : {}))
  })
  const returned: Fact[] = []
  walk.depth++
  const isOver = follow(walk, scope, facts, body, returned)
  walk.depth--
  // No path through the function returns.
  const isLeft = isOver && returned.length === 0
  walk.left = isLeft ? (walk.ends.has('passes') ? 'passed' : 'thrown') : undefined
  return any(isOver ? returned : [...returned, { holds: false }])
}

/** What is known if any of these may be the case. */
function any(facts: readonly Fact[]): Fact {
  const [first] = facts
  const ends = facts.flatMap((one) => one.ends ?? [])
  const holds = facts.every((one) => one.holds === first?.holds) ? first?.holds : undefined
  return { ...(holds !== undefined && { holds }), ...(ends.length > 0 && { ends }) }
}

const leave = (walk: Walk, end: End): Fact => {
  walk.ends.add(end)
  walk.left = end === 'passes' ? 'passed' : 'thrown'
  return {}
}

/** Follows statements; answers whether all ways have ended. */
function follow(
  walk: Walk,
  scope: Scope,
  facts: Facts,
  body: readonly Statement[],
  returned: Fact[],
): boolean {
  const fact = (one: Expression) => factOf(walk, scope, facts, one)
  for (const [index, one] of body.entries()) {
    const before = new Set(walk.ends)
    let isOver = false
    if (one.is === 'let' || one.is === 'set') {
      const found: Fact = one.value ? fact(one.value) : {}
      const name = one.is === 'let' ? one.to : one.to.is === 'name' ? one.to.name : undefined
      if (typeof name === 'string' && one.value) {
        facts.set(name, found)
        scope.names.set(name, walk.tracer.evaluate(one.value, scope))
      }
    } else if (one.is === 'do') fact(one.value)
    else if (one.is === 'return') {
      const found = one.value ? fact(one.value) : { holds: false }
      if (!walk.left) returned.push(found)
      isOver = true
    } else if (one.is === 'throw') leave(walk, errorOf(one))
    else if (one.is === 'ways') isOver = choose(walk, scope, facts, one.ways, returned)
    else if (one.is === 'block' || one.is === 'each') {
      const isSure = one.is === 'block' && !one.maybe
      const inner = new Map(facts)
      const ends = follow(walk, scope, inner, one.body, returned)
      isOver = isSure && ends
      keep(facts, inner, isSure)
    }
    if (!walk.left && !isOver) continue
    // `try { … } catch (…) { … }`: what comes next may catch what was thrown.
    const caught = walk.left === 'thrown' ? body.slice(index + 1).findIndex(isMaybe) : -1
    walk.left = undefined
    if (caught < 0) return true
    walk.ends = before
    const [clause, ...rest] = body.slice(index + 1 + caught)
    const inside = clause?.is === 'block' ? clause.body : []
    return follow(walk, scope, facts, [...inside, ...rest], returned)
  }
  return false
}

const isMaybe = (one: Statement): boolean => one.is === 'block' && one.maybe === true

function choose(walk: Walk, scope: Scope, facts: Facts, ways: readonly Way[], returned: Fact[]): boolean {
  let isOver = true
  for (const { when, body } of ways) {
    const holds = when ? factOf(walk, scope, facts, when).holds : true
    if (walk.left) return true
    if (holds === false) continue
    const inner = new Map(facts)
    const ends = follow(walk, scope, inner, body, returned)
    isOver &&= ends
    if (!ends) keep(facts, inner, holds === true)
    if (holds) return isOver
  }
  return false
}

/** After a block that may not run, a variable has its new or its old value. */
function keep(facts: Facts, inner: Facts, isSure: boolean): void {
  for (const [name, now] of inner) {
    const before = facts.get(name)
    if (now !== before) facts.set(name, isSure || !before ? now : any([before, now]))
  }
}

const wordsOf = (one: Statement | Expression): string => JSON.stringify(one)
/** `redirect()->guest('/')`, `redirect('/login')` */
const leadsToSignIn = /"(?:guest|[^"]*(?:log[-_]?in|sign[-_]?in)[^"]*)"/i
const endOf = (one: Statement | Expression): End =>
  refusal.test(wordsOf(one)) || leadsToSignIn.test(wordsOf(one)) ? 'refuses' : 'answers'
const errorOf = (one: Statement | Expression): End => (endOf(one) === 'refuses' ? 'refuses' : 'fails')

const not = ({ holds }: Fact): Fact => (holds === undefined ? {} : { holds: !holds })

function factOf(walk: Walk, scope: Scope, facts: Facts, one: Expression): Fact {
  const fact = (part: Expression) => factOf(walk, scope, facts, part)
  switch (one.is) {
    case 'constant':
      return { holds: Boolean(one.value) }
    case 'text':
      return { holds: Boolean(one.value), said: one.value }
    case 'name':
      return facts.get(one.name) ?? {}
    case 'typed':
      return fact(one.of)
    case 'not':
      return not(fact(one.of))
    case 'member':
    case 'item': {
      // Members of null are null.
      if (one.is === 'member' && one.of.is === 'name' && one.of.name === 'this')
        return settled(walk, scope, one)
      const own = fact(one.of)
      return own.holds === false ? own : {}
    }
    case 'same': {
      const sides = [fact(one.left), fact(one.right)]
      const [left, right] = sides.map(({ holds }) => holds)
      // `$request->header('X-Key') !== config('shop.key')`
      if (sides.some(({ isMissed }) => isMissed) && sides.some(({ holds }) => holds !== false))
        return { holds: one.not === true }
      if (left === undefined || right === undefined || (left && right)) return {}
      return { holds: (left === right) !== Boolean(one.not) }
    }
    case 'choice': {
      const { holds } = one.when ? fact(one.when) : {}
      const [first, second] = one.of
      if (holds !== undefined) return fact((holds ? first : second)!)
      if (!one.holds) return oneOfWays(walk, one.of, fact)
      const enough = one.holds === 'any'
      const found: Fact[] = []
      for (const part of enough ? one.of : one.of.toReversed()) {
        const own = fact(part)
        if (walk.left || own.holds === enough) return own
        found.push(own)
      }
      return found.every(({ holds }) => holds === !enough) ? { holds: !enough } : any(found.map(withoutTest))
    }
    case 'put': {
      const found = fact(one.value)
      if (one.to.is === 'name') facts.set(one.to.name, found)
      return found
    }
    case 'call':
      return called(walk, scope, facts, one)
    case 'function': {
      // `$basic->handle($request, fn ($request) => $next($request))`
      const source = JSON.stringify(one.code.body)
      const handsOn = [...facts].some(([name, { isNext }]) => isNext && source.includes(`"name":"${name}"`))
      return handsOn ? { isNext: true } : {}
    }
    case 'block': {
      const isOver = follow(walk, scope, facts, one.body, [])
      walk.left = isOver ? 'thrown' : undefined
      return {}
    }
    default:
      return {}
  }
}

const withoutTest = ({ ends }: Fact): Fact => ({ ...(ends && { ends }) })

/** The value of a property or a setting, as the program defines it. */
function settled({ tracer }: Walk, scope: Scope, one: Expression): Fact {
  const value = oneOf(tracer.evaluate(one, scope))
  const said = value.is === 'constant' ? value.value : plainTextOf(value)
  // A setting without a value is unknown: each installation may set it.
  return said === undefined || said === null ? {} : { holds: Boolean(said) }
}

/** Follows both operands, because the test is unknown. */
function oneOfWays(walk: Walk, parts: readonly Expression[], fact: (part: Expression) => Fact): Fact {
  const ways = parts.map((part) => {
    const found = fact(part)
    const { left } = walk
    walk.left = undefined
    return { found, left }
  })
  const back = ways.filter(({ left }) => !left)
  if (back.length === 0) walk.left = ways[0]?.left
  return any(back.map(({ found }) => found))
}

type Called = Extract<Expression, { is: 'call' }>

function called(walk: Walk, scope: Scope, facts: Facts, one: Called): Fact {
  const { to } = one
  const args = () => one.args.map(({ value }) => factOf(walk, scope, facts, value))
  if (to.is === 'name' && facts.get(to.name)?.isNext) return leave(walk, 'passes')
  const of = to.is === 'member' ? factOf(walk, scope, facts, to.of) : {}
  // `$user?->isAdmin()`, where there is no user
  if (walk.left || of.holds === false) return of
  const own = walk.depth < deepest ? functionAt(walk, scope, to) : undefined
  if (own) return followed(walk, own, args())
  const known = to.is === 'name' ? calledByName(walk, scope, one, args) : undefined
  if (known) return known
  if (to.is === 'member') {
    const asked = askedFor(walk, scope, one, args)
    if (asked) return asked
    if (of.ends) return of
    if (to.of.is === 'name' && to.of.name === 'parent') return leftToParent(walk, scope, to.name, args())
  }
  // `->then(fn ($request) => $next($request))` may be called, or not.
  for (const { value } of one.args) {
    if (value.is !== 'function') continue
    followed(walk, { is: 'function', code: value.code, scope }, [], facts)
    walk.left = undefined
  }
  walk.isShown ||= one.args.some(({ value }) => isRequest.test(JSON.stringify(value)))
  // `Device::where('key', $request->header('X-Key'))->first()`
  const isVain = one.args.some(
    ({ value }) => value.is !== 'function' && factOf(walk, scope, facts, value).isMissed,
  )
  return isVain ? { holds: false, isMissed: true } : {}
}

/** `$request`, `$request->input('pin')`, but not `$request->ip()` */
const isRequest =
  /^\{"is":"name","name":"request"\}$|"name":"request"\},"name":"(?:header|cookie|input|query|get|all|post)"/i

/** A function or a method of the program's own. */
function functionAt({ tracer }: Walk, scope: Scope, to: Expression): Located<'function'> | undefined {
  const find = () => {
    if (to.is === 'name') return tracer.names.find(scope.module, to.name.replace(/^\\/, ''), 'value')
    const owner = to.is === 'member' ? oneOf(tracer.evaluate(to.of, scope)) : undefined
    const isOwn = owner && /^(?:type|object|instance)$/.test(owner.is)
    return isOwn && to.is === 'member' ? tracer.member(owner, to.name, scope.module) : undefined
  }
  const found = oneOf(find())
  return found.is === 'function' ? found : undefined
}

type Args = () => Fact[]

/** What functions of PHP and of the framework do. */
function calledByName(walk: Walk, scope: Scope, one: Called, args: Args): Fact | undefined {
  const name = one.to.is === 'name' ? one.to.name.replace(/^\\/, '') : ''
  if (/^(?:is_null|empty|blank)$/.test(name)) return not(args()[0] ?? {})
  if (/^(?:isset|filled|boolval|optional|count|trim|strtolower)$/.test(name)) return args()[0] ?? {}
  // `$user instanceof User`, where there is none
  if (name === 'instanceof') return args()[0]?.holds === false ? { holds: false } : {}
  if (name === 'config') return settled(walk, scope, one)
  if (name === 'abort') return leave(walk, errorOf(one))
  if (/^(?:abort|throw)_(?:if|unless)$/.test(name)) {
    const [{ holds } = {}] = args()
    if (holds === undefined) walk.ends.add(errorOf(one))
    else if (holds === name.endsWith('_if')) leave(walk, errorOf(one))
    return {}
  }
  return /^(?:redirect|to_route|response|view|\w*Response)$/.test(name) ? { ends: [endOf(one)] } : undefined
}

/** `$request`, `auth()`, `Auth`, `$this->guard()` */
const knowsUser = /"name":"\w*(?:auth(?!or(?!i[sz]))|guard|request|jwt|sentinel)\w*"/i
const thisObject = JSON.stringify({ is: 'name', name: 'this' })
/** `auth('api')`, `Auth::guard('api')` */
const guardNamed = /"name":"(?:auth|guard)"\},"args":\[\{"value":\{"is":"text","value":"([^"]+)"/
const demands = /^(?:authenticate|authorize\w*|userOrFail|checkOrFail)$/
const reads = /^(?:header|hasHeader|cookie|hasCookie|query|input|get|post|has|filled|server|string)$/
const showsWho = /auth|token|key|secret|signature|user(?!_?agent)/i

/** What methods find that look for the user, or for something that shows who sends the request. */
function askedFor(walk: Walk, scope: Scope, one: Called, args: Args): Fact | undefined {
  const { tracer, known } = walk
  if (one.to.is !== 'member') return undefined
  const { name } = one.to
  const of = JSON.stringify(one.to.of)
  const isOwn = of === thisObject
  if (of.includes('"name":"Gate"') || (isOwn && /^authorize\w*$/.test(name))) {
    walk.by.push(known.signIn(tracer, undefined))
    const demanded = /^(?:authorize\w*)$/.test(name)
    const ability = one.args[0] && plainTextOf(tracer.evaluate(one.args[0].value, scope))
    if (!known.permitsGuests(tracer, ability))
      return demanded ? leave(walk, 'refuses') : { holds: /^(?:denies|none)$/.test(name) }
    if (demanded) walk.ends.add('refuses')
    return {}
  }
  // `$request->routeIs('admin.login')`, `Route::is('admin.login')`
  if (name === 'routeIs' || (name === 'is' && of.includes('"name":"Route"'))) {
    const holds = known.isNamed?.(args().flatMap(({ said }) => said ?? '*'))
    return holds === undefined ? {} : { holds }
  }
  if (/"name":"(?:redirect|response)"/i.test(of) || /^redirect/.test(name)) return { ends: [endOf(one)] }
  if (!knowsUser.test(of) && !(isOwn && name === 'user')) return undefined
  // `Auth::onceBasic() ?: $next($request)`: what it gives is the refusal.
  if (/^(?:onceBasic|basic)$/.test(name)) {
    walk.by.push(signInBy('basicAuth'))
    return { holds: true, ends: ['refuses'] }
  }
  if (/^(?:bearerToken|parseToken)$/.test(name)) walk.by.push(signInBy('bearerAuth'))
  const isFound = /^(?:user|check|id|hasUser|getUser|viaRemember|bearerToken|token)$/.test(name)
  if (name === 'shouldUse') walk.guard = args()[0]?.said
  const isGuest = name === 'guest' && one.args.length === 0
  if (isFound || isGuest || demands.test(name)) {
    const said = guardNamed.exec(of)?.[1] ?? (name === 'user' ? args()[0]?.said : undefined) ?? walk.guard
    walk.by.push(known.signIn(tracer, said))
    return demands.test(name) ? leave(walk, 'refuses') : { holds: isGuest }
  }
  // Input of a handler is no credential: `$request->input('token')`
  const isHeader = /header|cookie/i.test(name) || /"name":"(?:headers|cookies)"/.test(of)
  const read = reads.test(name) && (isHeader || walk.isMiddleware) ? args()[0]?.said : undefined
  if (!read || !showsWho.test(read) || /[cx]srf/i.test(read)) return undefined
  walk.by.push(isHeader ? inHeader(read) : signInWithQuery(read))
  return { holds: false, isMissed: true }
}

const inHeader = (name: string): SignIn =>
  /^authorization$/i.test(name) ? signInBy('bearerAuth') : signInWithHeader(name)

/** `parent::handle($request, $next)` */
function leftToParent(walk: Walk, scope: Scope, name: string, args: Fact[]): Fact {
  const type = classOf(walk.tracer, scope.object)
  if (!type) return {}
  const above = { ...type, code: { ...type.code, methods: [] } }
  const next = allMethods(walk.tracer, above).find(({ code }) => code.name === name)
  if (next) return followed(walk, next, args)
  if (!args.some(({ isNext }) => isNext)) return {}
  const ends = walk.known.above(walk.tracer, type)
  if (!ends.includes('passes')) walk.by.push(walk.known.signIn(walk.tracer, undefined))
  return { ends }
}
