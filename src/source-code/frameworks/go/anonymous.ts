import type { Expression, FunctionCode, Statement } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Located, oneOf, plainTextOf, Scope, typedIn } from '../../program/values'
import { isHarmless } from '../../sign-in/names'
import { statusOfError } from '../status'
import { isError, isForOthers, leadsToSignIn, saysWhy, showsWho, speaksOfRefusal } from './words'

// Handlers of Go mostly ask by themselves who sends a request, and leave early: `if WhoAmI(c) == 0 { return … }`. They
// are followed here with an anonymous request, which has no header, cookie or session that would show who sends it.

/**
 * What a value is then: nothing, something, or an error that refuses the request. What a function that we can't read
 * makes of nothing is `vain`: compared with nothing it is that, and otherwise may be anything.
 */
type Fact = 'empty' | 'there' | 'refusal' | 'vain' | undefined

interface Result {
  facts: Fact[]
  /** Whatever way is taken, it ends with an error. */
  fails: boolean
  /** Some way may. */
  mayFail?: boolean
  /** Some way refuses the request for who sends it. */
  refuses?: boolean
  /** Some way ends without an answer of its own: whoever else was handed the request may have refused it. */
  isSilent?: boolean
  /** Whatever way is taken, it panics. */
  panics?: boolean
}

/** Where a request would show who sends it. */
export interface Read {
  place: 'header' | 'cookie' | 'query'
  name: string
}

/** What a function, and all that it calls, has to do with who sends a request. */
export interface Clues {
  /** The functions that look for something that shows it. */
  asking: Set<Located<'function'>>
  /** The cookie that leads to the session of a visitor. */
  cookie?: string
  /** What they look for first. */
  read?: Read
  /** Code that we can't read was handed the whole request. */
  isShown?: boolean
  speaksOfRefusal?: boolean
}

interface Walk {
  tracer: Tracing
  clues: Clues
  /** How many functions are around this one. */
  depth: number
  /** Lines so far. */
  lines: number
  /** Ways around us that may not be taken. */
  doubts: number
  isSilent?: boolean
  /** A function that was called has panicked: whatever follows isn't reached. */
  hasPanicked?: boolean
  /** Hands the request on to the next handler, unless something else than its sender keeps it. */
  passes?: 'surely' | 'mostly'
  /** Of the doubts, those about what was found for this request: `if perm.Pull { c.Next() }`. */
  doubtsOfRequest: number
  /** It may hand it on, for what was found for it. */
  mayPass?: boolean
}

/** The code that is being followed. */
interface Place {
  code: Located<'function'>
  scope: Scope
  /** Names that hold the request, or something of it. */
  requests: Set<string>
  /** Those that hold all of it. */
  wholes: Set<string>
  /** Names of what it was handed to read a request and to answer it. */
  handed: Set<string>
  /** Functions that got a name there. */
  functions: Map<string, FunctionCode>
}

type Facts = Map<string, Fact>

const ofRequest = /^(?:fiber|gin|echo|iris|huma|context)\.(?:Ctx|Context)$|^http\.Request$/
/** `r`, `c.Request` */
const isRequest = /"(?:r|req|request)"\}$/i
const reads = /^(?:Get\w*|MustGet|Header|Locals|Value)$/
const readsAddress = /^(?:Query\w*|FormValue|PostFormValue)$/
/** What these make of nothing is nothing. */
const keepsNothing =
  /^(?:\[:\]|string|u?int\d*|len|Trim\w*|To(?:Lower|Upper)|Split\w*|Fields|HasPrefix|Contains|Replace\w*)$/
/** Packages of Go itself, and those that read requests and write answers. */
const requiresNone =
  /^(?:http|httputil|json|xml|io|ioutil|fmt|log|slog|context|strings|strconv|time|errors|bytes|url|template|sql|render|chi|gin|echo|fiber|mux|websocket)\./
const needsSomething = /^(?:Atoi|(?:Parse|Decode|Verify|Validate|Unmarshal)\w*)$/

/** What becomes of an anonymous request in a function. */
export interface Outcome
  extends Clues,
    Pick<Result, 'fails' | 'mayFail' | 'refuses'>,
    Pick<Walk, 'passes' | 'mayPass'> {
  /** Code that we can't read may have refused it. */
  isHidden: boolean
}

export function anonymousIn(tracer: Tracing, code: Located<'function'>): Outcome {
  const walk = newWalk(tracer)
  const { facts: _, isSilent, ...result } = aside(tracer, () => followed(walk, code, []))
  const { clues, passes, mayPass } = walk
  const isHidden = Boolean(clues.speaksOfRefusal || (clues.isShown && isSilent))
  return { ...clues, ...result, isHidden, ...(passes && { passes }), ...(mayPass && { mayPass }) }
}

const newWalk = (tracer: Tracing): Walk => ({
  tracer,
  clues: { asking: new Set() },
  depth: 0,
  lines: 0,
  doubts: 0,
  doubtsOfRequest: 0,
})
const within = ({ tracer, depth, lines }: Walk): Walk => ({ ...newWalk(tracer), depth: depth + 1, lines })
const answerSteps = 5000

/** What is looked at on the way says nothing of the request that is being described. */
function aside<Result>(tracer: Tracing, find: () => Result): Result {
  const { contract } = tracer
  tracer.contract = contract.anonymous()
  try {
    return tracer.limited(answerSteps, find)
  } finally {
    tracer.contract = contract
  }
}
const mostLines = 5000
const deepest = 6

interface Known {
  result: Result
  clues: Clues
}

const results = once((): Map<FunctionCode, Map<string, Known>> => new Map())

/** One function mostly reads the user for all handlers, so its verdict is kept. */
function resultOf(walk: Walk, code: Located<'function'>, given: readonly Fact[]): Result {
  const all = results(walk.tracer)
  const own = all.get(code.code) ?? new Map<string, Known>()
  all.set(code.code, own)
  // Functions of one piece of code may have other things at hand.
  const isShared = code.scope === code.scope.module.scope
  const key = given.join()
  let known = isShared ? own.get(key) : undefined
  if (!known) {
    own.set(key, { result: { facts: [], fails: false }, clues: { asking: new Set() } })
    const inner = within(walk)
    known = { result: followed(inner, code, given), clues: inner.clues }
    walk.lines = inner.lines
    own.set(key, known)
  }
  addClues(walk.clues, known.clues)
  walk.hasPanicked ||= known.result.panics === true
  return known.result
}

/** What a function finds holds for whoever calls it; what was found first counts. */
function addClues(clues: Clues, { asking, ...others }: Clues): void {
  for (const one of asking) clues.asking.add(one)
  Object.assign(clues, { ...others, ...clues })
}

/** What a function without a name gives back where it stands. */
function resultHere(walk: Walk, code: FunctionCode, place: Place, facts: Facts): Result {
  const inner = within(walk)
  const result = followed(inner, { is: 'function', code, scope: place.scope }, [], { place, facts })
  walk.lines = inner.lines
  addClues(walk.clues, inner.clues)
  return result
}

/** Stands for the answer to the request. */
const answered = '!'

/** @param around where a function without a name stands that is called right there */
function followed(
  walk: Walk,
  code: Located<'function'>,
  given: readonly Fact[],
  around?: { place: Place; facts: Facts },
): Result {
  const { tracer } = walk
  const scope = new Scope(code.scope.module, code.scope, code.self)
  const { receiver, parameters, body } = code.code
  if (receiver?.name && code.self) scope.names.set(receiver.name, code.self)
  const place: Place = {
    code,
    scope,
    requests: new Set(around?.place.requests),
    wholes: new Set(around?.place.wholes),
    handed: new Set(around?.place.handed),
    functions: new Map(around?.place.functions),
  }
  const facts: Facts = new Map(around?.facts).set(answered, 'empty')
  parameters.forEach(({ name, type }, index) => {
    const own = type?.is === 'nullable' ? type.of : type
    if (own?.is === 'named' && ofRequest.test(own.name)) {
      place.requests.add(name)
      place.wholes.add(name)
    }
    if (own?.is === 'named' && (ofRequest.test(own.name) || own.name === 'http.ResponseWriter'))
      place.handed.add(name)
    if (type) scope.names.set(name, tracer.instance(typedIn(scope, type)))
    facts.set(name, given[index])
  })
  if (speaksOfRefusal(tracer, code)) walk.clues.speaksOfRefusal = true
  const ends: Result[] = []
  const isOver = follow(walk, place, body, facts, ends)
  if (!isOver) {
    if (handsOnInSilence(walk, place) && facts.get(answered) === 'empty') notePassed(walk, ends, facts)
    ends.push({ facts: [], fails: facts.get(answered) === 'refusal' })
  }
  const most = Math.max(...ends.map((one) => one.facts.length))
  return {
    facts: Array.from({ length: most }, (_, index) => agreed(ends.map((one) => one.facts[index]))),
    fails: ends.every((one) => one.fails),
    mayFail: ends.some((one) => one.fails) || facts.get(answered) !== 'empty',
    refuses: ends.some((one) => one.refuses) || facts.get(answered) === 'refusal',
    isSilent: walk.isSilent || ends.some((one) => one.isSilent === true),
    panics: ends.every((one) => one.panics === true),
  }
}

/** Handlers of Gin form a chain: the next one runs unless one aborts. */
const handsOnInSilence = ({ depth }: Walk, { code }: Place) =>
  depth === 0 && JSON.stringify(code.code.parameters).includes('"gin.Context"')

function notePassed(walk: Walk, ends: readonly Result[], facts: Facts): void {
  // The sign-in is known to be missing by then: `if err != nil && !isOptional { … }`
  if ([...facts.values()].includes('refusal')) walk.mayPass = true
  if (walk.doubts > 0 && walk.doubts === walk.doubtsOfRequest) walk.mayPass = true
  if (walk.doubts === 0 && !ends.some((end) => end.refuses || end.isSilent))
    walk.passes ??= ends.length === 0 ? 'surely' : 'mostly'
}

function agreed(facts: readonly Fact[]): Fact {
  const [first] = facts
  if (facts.every((one) => one === first)) return first
  return facts.every((one) => one === 'there' || one === 'refusal') ? 'there' : undefined
}

/** `c.AbortWithStatusJSON(status, why)`: whoever was asked says what is wrong. */
const isTold = (one: Expression): boolean => aborts(one) && one.args[0]?.value.is === 'name'

const aborts = (one: Expression): one is Extract<Expression, { is: 'call' }> =>
  one.is === 'call' && one.to.is === 'member' && one.to.name.startsWith('Abort')

/** Follows statements until all ways have ended; answers whether they have. */
function follow(walk: Walk, place: Place, body: readonly Statement[], facts: Facts, ends: Result[]): boolean {
  let last: Fact
  let said = ''
  for (const one of body) {
    if (++walk.lines > mostLines) {
      ends.push({ facts: [], fails: false })
      return true
    }
    if (one.is === 'let') {
      const found = one.value ? factsOf(walk, place, one.value, facts, ends) : ['empty' as const]
      const isRequest = one.value !== undefined && isOfRequest(one.value, place)
      // `user, ok := c.Locals("user").(User)`: whether there is one.
      const isWhether = one.value?.is === 'other' && one.value.parts.length === 0
      const names = typeof one.to === 'string' ? [one.to] : 'items' in one.to ? one.to.items : []
      names.forEach((name, index) => {
        if (typeof name !== 'string') return
        facts.set(name, isWhether ? last : found[index])
        if (isRequest) place.requests.add(name)
        if (one.value?.is === 'function') place.functions.set(name, one.value.code)
        if (one.value && isWhole(one.value, place)) place.wholes.add(name)
      })
      last = found[0]
    } else if (one.is === 'set') {
      const found = factsOf(walk, place, one.value, facts, ends)
      const isRequest = isOfRequest(one.value, place)
      const names = one.to.is === 'list' ? one.to.items : [one.to]
      names.forEach((name, index) => {
        if (name.is !== 'name') return
        facts.set(name.name, found[index])
        if (isRequest) place.requests.add(name.name)
      })
    } else if (one.is === 'do') {
      // `agent.Check(w, r, func() { … })` may answer in our place.
      const found = one.value.is === 'call' ? calledBy(walk, place, one.value, facts, ends) : undefined
      const words = wordsOf(one)
      walk.hasPanicked ||= isPanic.test(words)
      if (found?.isSilent && walk.clues.isShown) walk.isSilent = true
      if (found?.fails || saysWhy.test(words) || leadsToSignIn.test(words) || isTold(one.value))
        facts.set(answered, 'refusal')
      else if (aborts(one.value) && facts.get(answered) === 'empty') facts.set(answered, undefined)
      else if (found?.mayFail ?? (isOfRequest(one.value, place) && showsWho.test(words)))
        facts.set(answered, undefined)
      said += words
    } else if (one.is === 'return') {
      const values = one.value?.is === 'list' ? one.value.items : one.value ? [one.value] : []
      const found = values.length === 1 ? factsOf(walk, place, values[0]!, facts, ends) : []
      const own = values.length === 1 ? found : values.map((value) => factsOf(walk, place, value, facts)[0])
      const isFailure = [...own, facts.get(answered)].includes('refusal') || own.at(-1) === 'there'
      const words = said + wordsOf(one.value ?? '')
      const refuses = [...own, facts.get(answered)].includes('refusal') || saysWhy.test(words)
      const isSilent = saysNothing(body, one, place)
      if (isSilent && facts.get(answered) === 'empty' && handsOnInSilence(walk, place))
        notePassed(walk, ends, facts)
      ends.push({ facts: own, fails: isFailure || isError(words), refuses, isSilent })
      return true
    } else if (one.is === 'ways') {
      if (choose(walk, place, one.ways, facts, ends)) return true
    } else if (one.is === 'block' || one.is === 'each') {
      const inner = new Map(facts)
      const isSure = one.is === 'block' && !one.maybe
      if (!isSure) walk.doubts++
      const isOver = follow(walk, place, one.body, inner, ends)
      if (!isSure) walk.doubts--
      if (isSure && isOver) return true
      keep(facts, inner, isSure)
    }
    if (walk.hasPanicked) {
      walk.hasPanicked = false
      ends.push({ facts: [], fails: true, panics: true, refuses: walk.clues.asking.size > 0 })
      return true
    }
  }
  return false
}

const isPanic = /^\{"is":"do","value":\{"is":"call","to":\{"is":"name","name":"panic"/

/** What code says, but for functions that stand in it. */
const wordsOf = (one: Statement | Expression | ''): string =>
  JSON.stringify(one, (_, part) => (part?.is === 'function' ? undefined : part))

/** `if !sso.Check(w, r) { return }` */
function saysNothing(body: readonly Statement[], last: Statement, { handed }: Place): boolean {
  if (last.is !== 'return' || (last.value && last.value.is !== 'constant')) return false
  const said = JSON.stringify(body)
  return ![...handed].some((name) => said.includes(`"name":"${name}"`))
}

function choose(
  walk: Walk,
  place: Place,
  ways: Extract<Statement, { is: 'ways' }>['ways'],
  facts: Facts,
  ends: Result[],
): boolean {
  let isOver = true
  let isOpen = false
  for (const { when, body } of ways) {
    const holds = when ? isTrue(walk, place, when, facts) : true
    if (holds === false) continue
    const inner = new Map(facts)
    isOpen ||= !holds
    const isOfThis = holds === undefined && when !== undefined && isFoundForRequest(when, place, facts)
    if (isOpen) walk.doubts++
    if (isOfThis) walk.doubtsOfRequest++
    const isEnd = follow(walk, place, body, inner, ends)
    if (isOpen) walk.doubts--
    if (isOfThis) walk.doubtsOfRequest--
    isOver &&= isEnd
    if (!isEnd) keep(facts, inner, !isOpen)
    if (holds) return isOver
  }
  return false
}

/** `perm.Pull`, after `perm := PermOf(c)`, or `repo != nil` */
function isFoundForRequest(test: Expression, place: Place, facts: Facts): boolean {
  if (test.is === 'choice') return test.of.some((one) => isFoundForRequest(one, place, facts))
  if (test.is === 'same') return isFoundForRequest(test.left, place, facts)
  const name = test.is === 'member' ? test.of : test
  if (name.is !== 'name' || !place.requests.has(name.name) || place.handed.has(name.name)) return false
  return facts.get(name.name) === undefined && !showsWho.test(name.name) && !/^(?:err|ok)/.test(name.name)
}

/** What a way has changed may be so afterwards, or as it was. */
function keep(facts: Facts, inner: Facts, isSure: boolean): void {
  for (const [name, before] of facts) {
    const now = inner.get(name)
    if (now !== before) facts.set(name, isSure ? now : undefined)
  }
}

function isTrue(walk: Walk, place: Place, test: Expression, facts: Facts): boolean | undefined {
  if (test.is === 'not') {
    const holds = isTrue(walk, place, test.of, facts)
    return holds === undefined ? undefined : !holds
  }
  if (test.is === 'choice' && test.holds) {
    const parts = test.of.map((one) => isTrue(walk, place, one, facts))
    const enough = test.holds === 'any'
    return parts.includes(enough) ? enough : parts.includes(undefined) ? undefined : !enough
  }
  if (test.is === 'same') {
    // `if r.Method == "OPTIONS"` answers browsers that ask first.
    if (asksMethod.test(JSON.stringify(test))) return walk.tracer.holds(test, place.scope)
    const [one, other] = [test.left, test.right].map((side) => factsOf(walk, place, side, facts)[0])
    if ([one, other].includes('vain') && [one, other].includes('empty')) return !test.not
    // That two things are there does not say that they are the same.
    if (!one || !other || one === 'vain' || other === 'vain' || (one !== 'empty' && other !== 'empty'))
      return undefined
    return (one === other) !== Boolean(test.not)
  }
  if (test.is === 'choice') return undefined
  const [fact] = factsOf(walk, place, test, facts)
  if (fact === 'vain') return undefined
  if (fact) return fact !== 'empty'
  // `if router.RequireAuth`: who installs a program for others leaves that on.
  const name = test.is === 'member' || test.is === 'name' ? test.name : ''
  return asksIfSet.test(name) ? true : asksUnlessSet.test(name) ? false : undefined
}
const asksMethod = /"name":"Method"/
const asksIfSet = /^(?:is)?_?(?:(?:require|enable|use)[sd]?_?auth\w*|auth\w*_?(?:required|enabled))$/i
const asksUnlessSet = /^(?:is)?_?(?:(?:no|skip|disable)d?_?auth\w*|auth\w*_?disabled)$/i

function factsOf(walk: Walk, place: Place, one: Expression, facts: Facts, ends?: readonly Result[]): Fact[] {
  const { tracer } = walk
  switch (one.is) {
    case 'constant':
    case 'text':
      return [one.value ? 'there' : 'empty']
    case 'name':
      return [facts.has(one.name) ? facts.get(one.name) : known(tracer, one, place)]
    case 'typed':
      return factsOf(walk, place, one.of, facts)
    case 'member':
      return [factsOf(walk, place, one.of, facts)[0] === 'empty' ? 'empty' : known(tracer, one, place)]
    case 'item': {
      // `session.Values["user"]`, `strings.Split(header, " ")[1]`
      if (isOfRequest(one.of, place) && asksWho(walk, place, one.at)) return ['empty']
      return [factsOf(walk, place, one.of, facts)[0] === 'empty' ? 'empty' : undefined]
    }
    case 'call':
      return calledBy(walk, place, one, facts, ends)?.facts ?? []
    case 'not':
    case 'same':
    case 'choice': {
      const holds = isTrue(walk, place, one, facts)
      return [holds === undefined ? undefined : holds ? 'there' : 'empty']
    }
    default:
      return []
  }
}

/** A setting that the program makes itself, or an error that it keeps for this. */
function known(tracer: Tracing, one: Expression, { scope }: Place): Fact {
  if (!isPlain(one)) return undefined
  const value = tracer.evaluate(one, scope)
  if (value.is === 'constant' && typeof value.value === 'boolean') return value.value ? 'there' : 'empty'
  if (plainTextOf(value)) return 'there'
  const name = one.is === 'member' ? one.name : one.is === 'name' ? one.name : ''
  if (!/^err|err(?:or)?$/i.test(name)) return undefined
  return /^40[13]$/.test(statusOfError(value) ?? '') || saysWhy.test(name) ? 'refusal' : 'there'
}

/** Reading it has no effect. */
const isPlain = (one: Expression): boolean => one.is === 'name' || (one.is === 'member' && isPlain(one.of))

/** `c`, `r.Header`, `sessions.Default(c)` */
function isOfRequest(one: Expression, place: Place): boolean {
  if (one.is === 'name') return place.requests.has(one.name)
  if (one.is === 'member' || one.is === 'typed' || one.is === 'item') return isOfRequest(one.of, place)
  if (one.is !== 'call') return false
  return isOfRequest(one.to, place) || one.args.some(({ value }) => isOfRequest(value, place))
}

/** `r`, `c.Request`, `r.Context()` */
function isWhole(one: Expression, place: Place): boolean {
  if (one.is === 'name') return place.wholes.has(one.name)
  if (one.is === 'member') return one.name === 'Request' && isWhole(one.of, place)
  if (one.is !== 'call' || one.to.is !== 'member') return false
  return /^(?:Request|(?:User|With)?Context)$/.test(one.to.name) && isWhole(one.to.of, place)
}

const isWriter = ({ name }: { name: string }, { handed, wholes }: Place) =>
  handed.has(name) && !wholes.has(name)

/** Whether something is looked up by a name that speaks of people. */
function asksWho(walk: Walk, { code, scope }: Place, name: Expression | undefined): boolean {
  if (!name) return false
  const said =
    isPlain(name) || name.is === 'text' ? plainTextOf(walk.tracer.evaluate(name, scope)) : undefined
  const words = `${said ?? ''} ${name.is === 'text' ? '' : JSON.stringify(name)}`
  const isWho = showsWho.test(words) && !isForOthers.test(words)
  if (isWho) walk.clues.asking.add(code)
  return isWho
}

/** `func NotSignedIn() *Error` */
function givesError({ returns }: FunctionCode): boolean {
  const type = returns?.is === 'nullable' ? returns.of : returns
  return type?.is === 'named' && /error$/i.test(type.name)
}

function calledBy(
  walk: Walk,
  place: Place,
  one: Extract<Expression, { is: 'call' }>,
  facts: Facts,
  /** Of those before it, where it stands alone. */
  ends?: readonly Result[],
): Result | undefined {
  const { to } = one
  const args = one.args.map(({ value }) => value)
  const name = to.is === 'member' ? to.name : to.is === 'name' ? to.name : ''
  // `signedIn(next).ServeHTTP(w, r)` puts middleware before it.
  const isNext = (name === 'ServeHTTP' && to.is === 'member' && isPlain(to.of)) || /^next$/i.test(name)
  if (isNext && ends && facts.get(answered) === 'empty') notePassed(walk, ends, facts)
  const given = args.map((arg) => {
    if (arg.is !== 'function') return factsOf(walk, place, arg, facts)[0]
    resultHere(walk, arg.code, place, facts)
    return 'there'
  })
  // `h.fail(w, r, func() error { … }())`
  if (
    ends &&
    given.includes('refusal') &&
    args.some((arg) => arg.is === 'name' && place.handed.has(arg.name))
  )
    facts.set(answered, 'refusal')
  const inside = to.is === 'function' ? to.code : to.is === 'name' ? place.functions.get(to.name) : undefined
  if (inside && walk.depth < deepest) return resultHere(walk, inside, place, facts)
  const result = (...found: Fact[]): Result => ({ facts: found, fails: false })
  // `next.ServeHTTP(w, r)` calls the function `next`, and `signedIn(list)(w, r)` what was made of `list`.
  const called = name === 'ServeHTTP' && to.is === 'member' ? to.of : to
  const isMade = called.is === 'call' && args.some((arg) => isWhole(arg, place))
  const value = isPlain(called) || isMade ? oneOf(walk.tracer.evaluate(called, place.scope)) : undefined
  const isAbout =
    ends !== undefined ||
    given.includes('empty') ||
    args.some((arg) => isOfRequest(arg, place)) ||
    (value?.is === 'function' && givesError(value.code))
  // `apperror.New(NotSignedIn, 401, "…")` says what it makes, whoever has written it.
  const isRefusal = /^(?:New\w*|\w*Error)$/.test(name) && saysWhy.test(JSON.stringify(one))
  if (value?.is === 'function' && givesError(value.code) && isRefusal) return result('refusal')
  if (value?.is === 'function' && isAbout && walk.depth < deepest) return resultOf(walk, value, given)
  if (to.is === 'member' && isOfRequest(to.of, place)) {
    const said = args[0] && (isPlain(args[0]) || args[0].is === 'text')
    const key = said ? plainTextOf(walk.tracer.evaluate(args[0]!, place.scope)) : undefined
    if (/^Cookies?$/.test(name) && !isForOthers.test(JSON.stringify(args))) {
      if (key) walk.clues.read ??= { place: 'cookie', name: key }
      walk.clues.asking.add(place.code)
      return result('empty', 'there')
    }
    // What Gin keeps there is answered by whoever stands around all handlers.
    if (name === 'Error' && given.includes('refusal')) facts.set(answered, 'refusal')
    if (name === 'BasicAuth') {
      walk.clues.asking.add(place.code)
      return result('empty', 'empty', 'empty')
    }
    if (reads.test(name) && asksWho(walk, place, args[0])) {
      const isHeader =
        name === 'GetHeader' ||
        /Header/.test(JSON.stringify(to.of)) ||
        place.code.code.parameters.some(({ type }) => /fiber/.test(JSON.stringify(type ?? '')))
      if (key && isHeader && name !== 'Locals') walk.clues.read ??= { place: 'header', name: key }
      // That one ends all where there is none.
      if (name === 'MustGet') facts.set(answered, 'refusal')
      return result('empty', 'empty')
    }
    // A token in an address alone may be one for something else.
    if (readsAddress.test(name) && showsWho.test(JSON.stringify(args[0] ?? ''))) return result('empty')
  }
  // `store.Get(r, "visitor")`
  if (name === 'Get' && args.length === 2 && isPlain(args[0]!) && isRequest.test(JSON.stringify(args[0]))) {
    const isNamed = isPlain(args[1]!) || args[1]!.is === 'text'
    const kept = isNamed ? walk.tracer.evaluate(args[1]!, place.scope) : undefined
    const cookie = allOf(kept).map(plainTextOf).find(Boolean)
    if (cookie) walk.clues.cookie ??= cookie
  }
  if (given[0] === 'empty' && name === 'Cut') return result('empty', 'empty', 'empty')
  if (given[0] === 'empty' && keepsNothing.test(name)) return result('empty')
  if (given.includes('empty') && needsSomething.test(name)) return result('empty', 'there')
  if (/^(?:New\w*|Errorf|\w*Error)$/.test(name)) {
    const said = JSON.stringify(one)
    if (isError(said)) return result(saysWhy.test(said) ? 'refusal' : 'there')
  }
  const callee = value?.is === 'outside' ? value.path : name
  if (value?.is === 'function' || requiresNone.test(callee) || isHarmless(callee)) return undefined
  if (args.some((arg) => isWhole(arg, place))) {
    walk.clues.isShown = true
    // `if sso.Allows(w, r) { … }`, `sso.Check(w, r, func() { … })`: it may have answered the others itself.
    const mayAnswer = ends
      ? args.some(({ is }) => is === 'function')
      : args.some((arg) => arg.is === 'name' && isWriter(arg, place))
    walk.isSilent ||= mayAnswer
  }
  const isOfNothing = args.some(
    (arg, index) => given[index] === 'empty' && !/^(?:text|constant)$/.test(arg.is),
  )
  return isOfNothing ? result('vain') : undefined
}
