import type { Expression, FunctionCode, Statement } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Located, oneOf, plainTextOf, typedIn, type Value } from '../../program/values'
import { isForOthers, isHarmless } from '../../sign-in/names'
import { statusOf, statusOfError } from '../status'
import { addClues, type Clues, newClues, noteRead } from './clues'
import { type Fact, type Given, handedTo, isTelling, nameOf } from './given'
import {
  aborts,
  endsAll,
  isLog,
  isPanic,
  keeps,
  saysNothing,
  speaksOfRefusal,
  withoutBlank,
  wordsOf,
} from './lines'
import {
  isOfAddress,
  isOfRequest,
  isOfUser,
  isPlain,
  isWhole,
  isWriter,
  nameIn,
  type Place,
  placeIn,
  placeOf,
  textIn,
} from './request-names'
import { isError, isOfOthers, leadsToSignIn, saysWhy, showsWho } from './words'

// Handlers of Go mostly ask by themselves who sends a request, and leave early: `if WhoAmI(c) == 0 { return … }`. They
// are followed here with an anonymous request, which has no header, cookie or session that would show who sends it.

interface Result {
  facts: Fact[]
  /** Whatever way is taken, it ends with an error. */
  fails: boolean
  /** Some way may, and the error may be about who sends the request. */
  mayFail?: boolean
  /** It ends with an error that is about something else. */
  isOfOthers?: boolean
  /** Some way refuses the request for who sends it. */
  refuses?: boolean
  /** Some way ends without an answer of its own: code that was passed the request may have refused it. */
  isSilent?: boolean
  /** Whatever way is taken, it panics. */
  panics?: boolean
  /** Calls the next handler; `mostly`: unless it fails for a reason other than credentials. */
  passes?: 'surely' | 'mostly'
  /** It may call the next handler, depending on values that were loaded for the request. */
  mayPass?: boolean
}

interface Walk {
  tracer: Tracing
  clues: Clues
  /** How many functions are around this one. */
  depth: number
  /** Lines so far. */
  lines: number
  /** Blocks around the current line that may not run. */
  doubts: number
  isSilent?: boolean
  /** A function that was called has panicked: whatever follows isn't reached. */
  hasPanicked?: boolean
  passes?: Result['passes']
  mayPass?: boolean
  /** Of these, the ones that depend on values loaded for the request: `if perm.Pull { c.Next() }`. */
  doubtsOfRequest: number
  /** Blocks around the current line that treat an anonymous request as a guest's. */
  guests: number
}

type Facts = Map<string, Fact>

/** Types that stand for the next handler of a middleware. */
const handlerAfter = /^(?:http|echo)\.Handler(?:Func)?$/

/** `r`, `c.Request` */
const isRequest = /"(?:r|req|request)"\}$/i

const reads = /^(?:Get\w*|MustGet|Header|Locals|Value|Peek)$/

const readsAddress = /^(?:Query\w*|FormValue|PostFormValue)$/

/** These return an empty value for an empty one. */
const keepsNothing =
  /^(?:\[:\]|string|u?int\d*|len|Trim\w*|To(?:Lower|Upper)|Split\w*|Fields|HasPrefix|Contains|Replace\w*)$/

/** Packages of Go itself, and those that read requests and write answers. */
const requiresNone =
  /^(?:http|httputil|json|xml|io|ioutil|fmt|log|slog|context|strings|strconv|time|errors|bytes|url|template|sql|render|chi|gin|echo|fiber|mux|websocket)\./

const needsSomething = /^(?:Atoi|(?:Parse|Decode|Verify|Validate|Unmarshal)\w*)$/

/** Functions of packages that check credentials; the one in brackets reads what earlier middleware has found. */
const looksWho = /^(?:request\.ParseFromRequest|(jwtauth\.FromContext)|jwtauth\.VerifyRequest)$/

/** `jwt.ParseRequest(r)` also checks the token. */
const isNoGuard = (name: string) => isHarmless(name) && !/parse|read/i.test(name)

export const isRefusal = (status: string | undefined) => /^40[13]$/.test(status ?? '')

/** What becomes of an anonymous request in a function. */
export interface Outcome extends Clues, Pick<Result, 'fails' | 'mayFail' | 'refuses' | 'passes' | 'mayPass'> {
  /** Code that we can't read may have refused it. */
  isHidden: boolean
}

export function anonymousIn(tracer: Tracing, code: Located<'function'>): Outcome {
  const walk = newWalk(tracer)
  const { facts: _, isSilent, ...result } = aside(tracer, () => followed(walk, code, []))
  const { clues } = walk
  const isHidden = Boolean(clues.speaksOfRefusal || (clues.isShown && isSilent))
  return { ...clues, ...result, isHidden }
}

const newWalk = (tracer: Tracing): Walk => ({
  tracer,
  clues: newClues(),
  depth: 0,
  lines: 0,
  doubts: 0,
  doubtsOfRequest: 0,
  guests: 0,
})

const within = ({ tracer, depth, lines }: Walk): Walk => ({ ...newWalk(tracer), depth: depth + 1, lines })

const answerSteps = 5000

/** Keeps what is read here out of the description of the request. */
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
function resultOf(walk: Walk, code: Located<'function'>, given: readonly Given[]): Result {
  const all = results(walk.tracer)
  const own = all.get(code.code) ?? new Map<string, Known>()
  all.set(code.code, own)
  // A closure may capture other values each time, so its result isn't kept.
  const isShared = code.scope === code.scope.module.scope
  const handed = given.map(({ fact, value }) => `${fact} ${nameOf(walk.tracer, value)}`)
  const key = [walk.tracer.contract.method, nameOf(walk.tracer, code.self), ...handed].join()
  let known = isShared ? own.get(key) : undefined
  if (!known) {
    own.set(key, { result: { facts: [], fails: false }, clues: newClues() })
    const inner = within(walk)
    known = { result: followed(inner, code, given), clues: inner.clues }
    walk.lines = inner.lines
    if (known.clues.isOfAddress) own.delete(key)
    else own.set(key, known)
  }
  addClues(walk.clues, known.clues)
  walk.hasPanicked ||= known.result.panics === true
  return known.result
}

/** The result of a function literal, which sees the variables around it. */
function resultHere(walk: Walk, code: FunctionCode, place: Place, facts: Facts): Result {
  const inner = within(walk)
  const result = followed(inner, { is: 'function', code, scope: place.scope }, [], { place, facts })
  walk.lines = inner.lines
  addClues(walk.clues, inner.clues)
  return result
}

/** The key of the response among the facts. */
const answered = '!'

/** @param around the surroundings of a function literal that is called at once */
function followed(
  walk: Walk,
  code: Located<'function'>,
  given: readonly Given[],
  around?: { place: Place; facts: Facts },
): Result {
  const { tracer } = walk
  const { parameters, body } = code.code
  const values = given.map(({ value }) => value)
  const place = placeIn(tracer, code, values, around?.place)
  const facts: Facts = new Map(around?.facts).set(answered, 'empty')
  for (const [index, { name }] of parameters.entries()) facts.set(name, given[index]?.fact)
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
    mayFail: ends.some((one) => one.fails && !one.isOfOthers) || facts.get(answered) !== 'empty',
    refuses: ends.some((one) => one.refuses) || facts.get(answered) === 'refusal',
    isSilent: walk.isSilent || ends.some((one) => one.isSilent === true),
    panics: ends.every((one) => one.panics === true),
    ...(walk.passes && { passes: walk.passes }),
    ...(walk.mayPass && { mayPass: walk.mayPass }),
  }
}

/** Handlers of Gin form a chain: the next one runs unless one aborts. */
const handsOnInSilence = ({ depth }: Walk, { code }: Place) =>
  depth === 0 && JSON.stringify(code.code.parameters).includes('"gin.Context"')

function notePassed(walk: Walk, ends: readonly Result[], facts: Facts): void {
  // The sign-in is known to be missing by then: `if err != nil && !isOptional { … }`
  if ([...facts.values()].includes('refusal')) walk.mayPass = true
  if (walk.guests > 0) walk.clues.takesGuests = walk.mayPass = true
  if (walk.doubts > 0 && walk.doubts === walk.doubtsOfRequest) walk.mayPass = true
  if (walk.doubts === 0 && !ends.some((end) => end.refuses || end.isSilent))
    walk.passes ??= ends.length === 0 ? 'surely' : 'mostly'
}

/** `m.check(w, r, next)`: if that calls the next handler, so does its caller. */
function passWith(walk: Walk, { passes, mayPass }: Result, ends: readonly Result[]): void {
  if (mayPass) walk.mayPass = true
  if (passes && walk.doubts === 0 && !ends.some((end) => end.refuses || end.isSilent))
    walk.passes ??= ends.length === 0 ? passes : 'mostly'
}

function agreed(facts: readonly Fact[]): Fact {
  const [first] = facts
  if (facts.every((one) => one === first)) return first
  return facts.every((one) => one === 'there' || one === 'refusal') ? 'there' : undefined
}

/** `c.AbortWithStatusJSON(status, why)`: an unknown status is taken for 401. */
const isTold = ({ tracer }: Walk, { scope }: Place, one: Expression): boolean => {
  const status = aborts(one) && /^AbortWith/.test(nameIn(one.to)) ? one.args[0]?.value : undefined
  return status?.is === 'name' && (statusOf(tracer.evaluate(status, scope)) ?? '401') === '401'
}

/** Follows statements until all ways have ended; answers whether they have. */
function follow(walk: Walk, place: Place, body: readonly Statement[], facts: Facts, ends: Result[]): boolean {
  let last: Fact
  let said = ''
  for (const line of body) {
    const one = withoutBlank(line)
    if (++walk.lines > mostLines) {
      ends.push({ facts: [], fails: false })
      return true
    }
    if (one.is === 'do' && isLog(one.value)) {
      if (!endsAll(one.value)) continue
      ends.push({ facts: [], fails: true, isOfOthers: true })
      return true
    }
    if (speaksOfRefusal(one)) walk.clues.speaksOfRefusal = true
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
        if (one.value && index === 0 && isOfAddress(one.value, place)) {
          place.addresses.add(name)
          place.scope.names.set(name, walk.tracer.evaluate(one.value, place.scope))
        }
        const made =
          index === 0 && one.value?.is === 'call' ? interfaceMade(walk, place, one.value) : undefined
        if (made) place.scope.names.set(name, made)
        // `finders := []struct{ name string; find Finder }{{"header", ofHeader}, {"cookie", ofCookie}}`
        const all = one.value?.is === 'list' ? oneOf(walk.tracer.evaluate(one.value, place.scope)) : undefined
        if (all && holdsTelling(all)) place.scope.names.set(name, all)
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
      // `agent.Check(w, r, func() { … })` may send the response itself.
      const found = one.value.is === 'call' ? calledBy(walk, place, one.value, facts, ends) : undefined
      const words = wordsOf(one)
      walk.hasPanicked ||= isPanic.test(words)
      if (found?.isSilent && walk.clues.isShown) walk.isSilent = true
      if (found?.fails || saysWhy.test(words) || leadsToSignIn.test(words) || isTold(walk, place, one.value))
        facts.set(answered, 'refusal')
      else if (aborts(one.value) && facts.get(answered) === 'empty') facts.set(answered, undefined)
      else if (found?.mayFail ?? (isOfRequest(one.value, place) && showsWho.test(words) && !keeps(one.value)))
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
      const fails = isFailure || isError(words)
      ends.push({
        facts: own,
        fails,
        refuses,
        isSilent,
        ...(fails && isOfOthers(words) && { isOfOthers: true }),
      })
      return true
    } else if (one.is === 'ways') {
      if (choose(walk, place, one.ways, facts, ends)) return true
    } else if (one.is === 'each' && knownIn(walk, place, one.over)) {
      // `for _, find := range finders { user = find(r); … }`
      for (const item of knownIn(walk, place, one.over) ?? []) {
        if (typeof one.to === 'string') place.scope.names.set(one.to, item)
        if (follow(walk, place, one.body, facts, ends)) return true
      }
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

/** `services := ServicesOf(c)`: what that can do is known by its type. */
function interfaceMade({ tracer }: Walk, { scope }: Place, { to }: Call): Value | undefined {
  const maker = isPlain(to) ? oneOf(tracer.evaluate(to, scope)) : undefined
  if (maker?.is !== 'function' || !maker.code.returns) return undefined
  const typed = typedIn(maker.scope, maker.code.returns)
  const meaning = tracer.meanings.of(typed)
  return meaning.is === 'defined' && meaning.code.sort === 'interface' ? tracer.instance(typed) : undefined
}

/** The functions or texts of a list that holds nothing else. */
function knownIn({ tracer }: Walk, { scope }: Place, over: Expression): Value[] | undefined {
  const one = isPlain(over) ? oneOf(tracer.evaluate(over, scope)) : undefined
  if (one?.is !== 'list') return undefined
  // `spared: []string{}`, to which nothing was added
  return holdsTelling(one) || one.items.length === 0 ? one.items : undefined
}

/** Functions and texts, or structs of such. */
const holdsTelling = (value: Value): boolean =>
  isTelling(value) ||
  (value.is === 'list' &&
    value.items.length > 0 &&
    value.items.every(
      (item) => item.is === 'object' && item.members.size > 0 && [...item.members.values()].every(isTelling),
    ))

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
    const { reads, asking } = walk.clues
    const before = { reads: [...reads], asking: new Set(asking) }
    const holds = when ? isTrue(walk, place, when, facts) : true
    // `if r.Header.Get("X-Key") != "" { return notAllowed() }`: a header that only leads to a refusal is no credential.
    const isLook = when?.is === 'same' && when.right.is === 'text' && when.right.value === ''
    if (holds === false && isLook && body.every((one) => /^(?:do|return)$/.test(withoutBlank(one).is)))
      Object.assign(walk.clues, before)
    if (holds === false) continue
    const inner = new Map(facts)
    isOpen ||= !holds
    const isOfThis = holds === undefined && when !== undefined && isFoundForRequest(when, place, facts)
    if (isOpen) walk.doubts++
    if (isOfThis) walk.doubtsOfRequest++
    // `if token == "" { user = guest; … }`
    const isGuest = holds === true && when !== undefined && /guest|anonymous/i.test(JSON.stringify(body))
    if (isGuest) walk.guests++
    const isEnd = follow(walk, place, body, inner, ends)
    if (isGuest) walk.guests--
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

/** After a block that may not run, a variable that it changes is unknown. */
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
  const isMeant = holdsHere(walk, place, test)
  if (isMeant !== undefined) return isMeant
  if (test.is === 'same') {
    // `if r.Method == "OPTIONS"` answers browsers that ask first.
    if (asksMethod.test(JSON.stringify(test))) return walk.tracer.holds(test, place.scope)
    const [one, other] = [test.left, test.right].map((side) => factsOf(walk, place, side, facts)[0])
    if ([one, other].includes('vain') && [one, other].includes('empty')) return !test.not
    // Two values that are set may still differ.
    if (!one || !other || one === 'vain' || other === 'vain' || (one !== 'empty' && other !== 'empty'))
      return undefined
    return (one === other) !== Boolean(test.not)
  }
  if (test.is === 'choice') return undefined
  const [fact] = factsOf(walk, place, test, facts)
  if (fact === 'vain') return undefined
  if (fact) return fact !== 'empty'
  // `if router.RequireAuth`: an unknown setting of such a name is taken to be on.
  const name = nameIn(test)
  return asksIfSet.test(name) ? true : asksUnlessSet.test(name) ? false : undefined
}

const asksMethod = /"name":"Method"/

/** Whether a test of the address holds for the one that is asked for: `strings.HasPrefix(r.URL.Path, "/public")`. */
function holdsHere({ tracer, clues }: Walk, place: Place, test: Expression): boolean | undefined {
  if (!isOfAddress(test, place)) return undefined
  clues.isOfAddress = true
  return tracer.holds(test, place.scope)
}

const asksIfSet = /^(?:is)?_?(?:(?:require|enable|use)[sd]?_?auth\w*|auth\w*_?(?:required|enabled))$/i

const asksUnlessSet = /^(?:is)?_?(?:(?:no|skip|disable)d?_?auth\w*|auth\w*_?disabled)$/i

function factsOf(walk: Walk, place: Place, one: Expression, facts: Facts, ends?: readonly Result[]): Fact[] {
  const { tracer } = walk
  switch (one.is) {
    case 'constant':
    case 'text':
      return [isRefusal(String(one.value)) ? 'refusal' : one.value ? 'there' : 'empty']
    case 'name':
      return [facts.has(one.name) ? facts.get(one.name) : known(tracer, one, place)]
    case 'typed':
      return factsOf(walk, place, one.of, facts)
    case 'member':
      // `ctx.User`, which middleware fills for those who have signed in
      if (one.of.is === 'name' && place.contexts.has(one.of.name) && isOfUser.test(one.name)) {
        walk.clues.asking.add(place.code)
        walk.clues.heedsEarlier = true
        return ['empty']
      }
      return [factsOf(walk, place, one.of, facts)[0] === 'empty' ? 'empty' : known(tracer, one, place)]
    case 'item': {
      const asked = isOfAddress(one, place) ? tracer.evaluate(one.at, place.scope) : undefined
      const table = asked && oneOf(tracer.evaluate(one.of, place.scope))
      // `if _, isPublic := publicPaths[r.URL.Path]; isPublic`
      if (table?.is === 'object' && table.members.size > 0) {
        walk.clues.isOfAddress = true
        const fact = table.members.has(plainTextOf(asked) ?? '') ? 'there' : 'empty'
        return [fact, fact]
      }
      // `session.Values["user"]`, `strings.Split(header, " ")[1]`
      if (isOfRequest(one.of, place) && asksWho(walk, place, one.at)) {
        const key = one.of.is === 'member' && one.of.name === 'Header' && textIn(walk.tracer, place, one.at)
        if (key) noteRead(walk.clues, 'header', key)
        return ['empty', 'empty']
      }
      return [factsOf(walk, place, one.of, facts)[0] === 'empty' ? 'empty' : undefined]
    }
    case 'call': {
      const holds = holdsHere(walk, place, one)
      if (holds !== undefined) return [holds ? 'there' : 'empty']
      return calledBy(walk, place, one, facts, ends)?.facts ?? []
    }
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

const ofMakers = /^(?:dev|debug|mock|fake)(?=[A-Z_])/i

/** What is known of a setting or an error that the program defines. */
function known(tracer: Tracing, one: Expression, { scope }: Place): Fact {
  if (!isPlain(one)) return undefined
  const name = nameIn(one)
  // Settings for development are taken to be off.
  if (ofMakers.test(name)) return 'empty'
  const value = tracer.evaluate(one, scope)
  if (value.is === 'constant' && typeof value.value === 'boolean') return value.value ? 'there' : 'empty'
  if (isRefusal(statusOf(value))) return 'refusal'
  if (plainTextOf(value)) return 'there'
  if (!/^err|err(?:or)?$/i.test(name)) return undefined
  return /^40[13]$/.test(statusOfError(value) ?? '') || saysWhy.test(name) ? 'refusal' : 'there'
}

/** Whether the key of a lookup names a user or a credential. */
function asksWho(walk: Walk, place: Place, name: Expression | undefined): boolean {
  if (!name) return false
  const said = textIn(walk.tracer, place, name)
  const words = `${said ?? ''} ${name.is === 'text' ? '' : JSON.stringify(name)}`
  const isWho = showsWho.test(words) && !isForOthers.test(words)
  if (isWho) walk.clues.asking.add(place.code)
  return isWho
}

/** `func NotSignedIn() *Error` */
function givesError({ returns }: FunctionCode): boolean {
  const type = returns?.is === 'nullable' ? returns.of : returns
  return type?.is === 'named' && /error$/i.test(type.name)
}

const found = (...facts: Fact[]): Result => ({ facts, fails: false })

type Call = Extract<Expression, { is: 'call' }>

function calledBy(
  walk: Walk,
  place: Place,
  one: Call,
  facts: Facts,
  /** The outcomes before this call, if it is a statement of its own. */
  ends?: readonly Result[],
): Result | undefined {
  const { to } = one
  const args = one.args.map(({ value }) => value)
  const name = nameIn(to)
  const given = args.map((arg) => {
    if (arg.is !== 'function') return factsOf(walk, place, arg, facts)[0]
    resultHere(walk, arg.code, place, facts)
    return 'there'
  })
  // `decoder.Decode(&login, r.PostForm)` fills it.
  for (const arg of args) if (arg.is === 'name' && arg.isLent) facts.set(arg.name, undefined)
  // `h.fail(w, r, func() error { … }())`
  const isHanded = args.some((arg) => arg.is === 'name' && place.handed.has(arg.name))
  if (ends && given.includes('refusal') && isHanded) facts.set(answered, 'refusal')
  const inside = to.is === 'function' ? to.code : to.is === 'name' ? place.functions.get(to.name) : undefined
  if (inside && walk.depth < deepest) return resultHere(walk, inside, place, facts)
  // `next.ServeHTTP(w, r)` calls the function `next`, and `signedIn(list)(w, r)` what was made of `list`.
  const called = name === 'ServeHTTP' && to.is === 'member' ? to.of : to
  const isMade = called.is === 'call' && args.some((arg) => isWhole(arg, place))
  // `services.Tokens().Verify(r)`
  const isOfMade =
    called.is === 'member' && called.of.is === 'call' && called.of.args.length === 0 && isPlain(called.of.to)
  const owner =
    isPlain(called) || isMade || isOfMade ? oneOf(walk.tracer.evaluate(called, place.scope)) : undefined
  // Of a value whose type serves requests, that method is meant.
  const isServing = called !== to && /^(?:object|instance)$/.test(owner?.is ?? '')
  const value = isServing ? oneOf(walk.tracer.evaluate(to, place.scope)) : owner
  if (value?.is === 'function') {
    const isAbout =
      ends !== undefined || given.includes('empty') || args.some((arg) => isOfRequest(arg, place))
    // `apperror.New(NotSignedIn, 401, "…")` is a refusal by its arguments.
    if (givesError(value.code) && makesError.test(name) && saysWhy.test(JSON.stringify(one)))
      return found('refusal')
    if ((isAbout || givesError(value.code)) && walk.depth < deepest) {
      const result = resultOf(walk, value, handedTo(walk.tracer, place.scope, value.code, args, given))
      if (ends) passWith(walk, result, ends)
      return result
    }
  } else {
    // An unknown function is the next handler; one of the program, followed above, may still refuse the request.
    const isNext =
      (name === 'ServeHTTP' && isPlain(called)) ||
      /^next$/i.test(name) ||
      (value?.is === 'outside' && handlerAfter.test(value.path))
    if (isNext && ends && facts.get(answered) === 'empty') notePassed(walk, ends, facts)
  }
  if (to.is === 'member' && isOfRequest(to.of, place)) {
    const asked = askedOf(walk, place, to, args, given, facts)
    if (asked) return asked
  }
  const callee = value?.is === 'outside' ? value.path : name
  const made = madeOf(one, name, given) ?? askedOfPackage(walk, place, callee, one)
  if (made) return made
  if (value?.is === 'function' || requiresNone.test(callee) || isNoGuard(callee)) return undefined
  if (args.some((arg) => isWhole(arg, place))) {
    walk.clues.isShown = true
    // `if sso.Allows(w, r) { … }`, `sso.Check(w, r, func() { … })`: it may have sent the refusal itself.
    const mayAnswer = ends
      ? args.some(({ is }) => is === 'function')
      : args.some((arg) => arg.is === 'name' && isWriter(arg, place))
    walk.isSilent ||= mayAnswer
  }
  const isOfNothing = args.some(
    (arg, index) => given[index] === 'empty' && !/^(?:text|constant)$/.test(arg.is),
  )
  return isOfNothing ? found('vain') : undefined
}

/** `r.Header.Get("Authorization")`, `c.Cookie("session")`, `c.MustGet("user")`: an anonymous request has none of them. */
function askedOf(
  walk: Walk,
  place: Place,
  { of, name }: Extract<Expression, { is: 'member' }>,
  args: readonly Expression[],
  given: readonly Fact[],
  facts: Facts,
): Result | undefined {
  const { clues, tracer } = walk
  const key = textIn(tracer, place, args[0])
  const from = placeOf(name, of, place)
  // A header that only a setting names is missing, too.
  if (name === 'Get' && !key && from === 'header') return found('empty')
  if (/^Cookies?$/.test(name) && !isForOthers.test(JSON.stringify(args))) {
    if (key) noteRead(clues, 'cookie', key)
    clues.asking.add(place.code)
    return found('empty', 'there')
  }
  // Gin collects errors, which middleware turns into a response.
  if (name === 'Error' && given.includes('refusal')) facts.set(answered, 'refusal')
  if (name === 'BasicAuth') {
    clues.asking.add(place.code)
    return found('empty', 'empty', 'empty')
  }
  if (/^(?:Value|Locals|MustGet)$/.test(name)) clues.heedsEarlier = true
  if (reads.test(name) && asksWho(walk, place, args[0])) {
    if (!from) clues.heedsEarlier = true
    else if (key) noteRead(clues, from, key)
    // `MustGet` panics if the key is missing.
    if (name === 'MustGet') facts.set(answered, 'refusal')
    return found('empty', 'empty')
  }
  // A token in an address alone may be one for something else.
  if (!readsAddress.test(name) || !showsWho.test(JSON.stringify(args[0] ?? ''))) return undefined
  if (key) noteRead(clues, 'query', key)
  return found('empty')
}

const makesError = /^(?:New\w*|\w*Error)$/

/** What well-known functions return for an empty value, and errors by their text. */
function madeOf(one: Call, name: string, [first, ...others]: readonly Fact[]): Result | undefined {
  // `defer func() { if failure := recover(); failure != nil { … } }()`
  if (name === 'recover') return found('empty')
  if (first === 'empty' && name === 'Cut') return found('empty', 'empty', 'empty')
  if (first === 'empty' && keepsNothing.test(name)) return found('empty')
  if ([first, ...others].includes('empty') && needsSomething.test(name)) return found('empty', 'there')
  const said = makesError.test(name) || name === 'Errorf' ? JSON.stringify(one) : ''
  return said && isError(said) ? found(saysWhy.test(said) ? 'refusal' : 'there') : undefined
}

/** Packages that look who sends a request. */
function askedOfPackage(walk: Walk, place: Place, callee: string, { to, args }: Call): Result | undefined {
  const { clues, tracer } = walk
  // `store.Get(r, "visitor")`
  const [from, named] = args.map(({ value }) => value)
  if (
    nameIn(to) === 'Get' &&
    named &&
    args.length === 2 &&
    isPlain(from!) &&
    isRequest.test(JSON.stringify(from))
  ) {
    const kept = isPlain(named) || named.is === 'text' ? tracer.evaluate(named, place.scope) : undefined
    const cookie = allOf(kept).map(plainTextOf).find(Boolean)
    if (cookie) clues.cookie ??= cookie
  }
  // `request.HeaderExtractor{"X-Auth"}.ExtractToken(r)`
  if (to.is === 'member' && to.name === 'ExtractToken' && to.of.is === 'object') {
    for (const { value } of to.of.entries) if (value.is === 'text') noteRead(clues, 'header', value.value)
    return found('empty', 'there')
  }
  const asks = looksWho.exec(callee)
  if (!asks) return undefined
  clues.asking.add(place.code)
  if (asks[1]) clues.heedsEarlier = true
  // Its `Verifier` has looked for a token there.
  if (asks[1]) noteRead(clues, 'header', 'Authorization')
  if (asks[1]) noteRead(clues, 'cookie', 'jwt')
  // `request.ParseFromRequest(r, extractor{}, key)`: a type of the program finds the token.
  for (const { value } of args) {
    if (value.is !== 'object' || !value.type || walk.depth >= deepest) continue
    const finder: Value = { is: 'instance', typed: typedIn(place.scope, value.type) }
    const find = tracer.member(finder, 'ExtractToken', place.scope.module)
    if (find.is === 'function') resultOf(walk, find, [{ fact: 'there' }])
  }
  return found('empty', 'there', 'there')
}
