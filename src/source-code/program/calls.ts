import type { FunctionCode } from '../code'
import type { LanguageId } from '../languages/languages'
import { BaseCalls } from './base-calls'
import { boundBy } from './bound-types'
import { Construction } from './construction'
import type { Following, Frame } from './following'
import { resultOf } from './function-result'
import { Habitual } from './habitual'
import { IdleFunctions } from './idle'
import { hasOwnNames, type Members } from './members'
import type { Call, Native } from './natives'
import { overloadFor } from './overloads'
import { PassedArguments } from './passed-arguments'
import { Results } from './results'
import { lastOf, leaveOpen, UnknownCalls } from './unknown-calls'
import { isVague, saysOneOf } from './vague'
import {
  eitherOf,
  type Located,
  list,
  type Module,
  membersOf,
  type Outside,
  plainTextOf,
  Scope,
  sizeOf,
  unknown,
  type Value,
} from './values'

/** The method that runs when an object is called like a function. */
export const callable: Partial<Record<LanguageId, string>> = { php: '__invoke', python: '__call__' }

const deepest = 30
/** Folders nested deeper than this are not followed. */
const deepestFolder = 10
/** Functions called deeper than this say little of who may send the request. */
const near = 5
/** From this many steps on, the result of a call is reused, even if it is an object that may still change. */
const costly = 300
/** Steps of all calls of a function together, after which one more says nothing new of the program. */
const mostOfOne = 20_000

interface Running {
  code: FunctionCode
  /** A function within another one is a new one each time, with a scope of its own. */
  scope: Scope
  /** The first function among its arguments. */
  handed: FunctionCode | undefined
}

interface Called {
  /** Its names, with those of its decorators. */
  names: readonly string[]
  module: Module
}

/** Follows calls: into the functions and types of the project, and to what is known of packages. */
export class Calls {
  readonly #running: Running[] = []
  /** How many calls were not followed to their end: their callers may return more another time. */
  #ended = 0
  /** How many of the running calls were given a folder. */
  #walks = 0
  readonly followed = new Set<FunctionCode>()
  /** Functions that were followed to their end. `#left` has those that were not, while the program starts. */
  readonly whole = new Set<FunctionCode>()
  readonly #left = new Map<FunctionCode, Module>()
  readonly #results: Results
  /** Results for requests without a sign-in, kept apart: for these, more tests can be decided. */
  readonly #anonymousResults: Results
  readonly #habitual = new Habitual()
  readonly #idle = new IdleFunctions()
  readonly #unknown: UnknownCalls
  readonly #bases: BaseCalls
  readonly #construction: Construction
  readonly #passed: PassedArguments
  readonly #spent = new WeakMap<FunctionCode, number>()
  /** The functions that each function calls. */
  readonly #inner = new WeakMap<FunctionCode, Map<FunctionCode, Called>>()

  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly natives: ReadonlyMap<string, Native>,
  ) {
    // While a program starts, no two instances count as the same: each may get routes of its own.
    const isPlain = (one: Located<'instance'>) =>
      one.typed.module.language === 'java' && !tracer.isStarting && !members.isChanged(one)
    this.#results = new Results(isPlain)
    this.#anonymousResults = new Results(isPlain)
    this.#unknown = new UnknownCalls(tracer, members, natives, this)
    this.#bases = new BaseCalls(tracer, members, this)
    this.#construction = new Construction(tracer, members, this, this.#bases)
    this.#passed = new PassedArguments(tracer, this.#construction)
  }

  /** The function that we are in. */
  get running(): FunctionCode | undefined {
    return this.#running.at(-1)?.code
  }

  /** Functions of the program that were never followed to their end, for want of steps. */
  get left(): readonly (readonly [FunctionCode, Module])[] {
    return [...this.#left].filter(([code]) => !this.whole.has(code))
  }

  #cut({ code, scope }: Located<'function'>, isLost = false): void {
    if (!this.tracer.isStarting) this.tracer.contract.isUnfinished = true
    // The handler, or a function that it calls directly, may do more than was followed. In Java, a service mostly stands
    // between it and `Object ok(Object data)`, which makes the answer.
    const isNear = this.#running.length < (isLost && scope.module.language === 'java' ? 3 : 2)
    if (!this.tracer.isStarting && isNear) this.tracer.contract.isCut = true
    if (this.tracer.isStarting) this.#left.set(code, scope.module)
  }

  invoke(to: Value, call: Call): Value {
    if (!this.tracer.goesOn()) return unknown
    switch (to.is) {
      case 'either':
        return eitherOf(to.of.map((one) => this.invoke(one, call)))
      case 'function':
        return this.#unknown.promised(to, call) ?? this.follow(to, call)
      case 'type':
        return this.#construction.construct(to, call)
      case 'instance':
      case 'object': {
        if (to.is === 'instance' && to.variant) return this.#holding(to, call)
        const own = callable[call.module.language]
        const method = own ? this.members.types.own(to, own, call.module) : undefined
        return method?.is === 'function' ? this.follow(method, call) : this.#unknown.call(undefined, call)
      }
      case 'outside': {
        const above = to.path.startsWith('super') && this.#bases.above(to, call)
        if (above) return above
        // `cars.findById(id)`, where `cars` is a `JpaRepository<Car, Long>`
        const types = call.types.length > 0 ? call.types : (to.types ?? [])
        const own = { ...call, types, self: to.self ?? call.self, data: to.data }
        // `token?.startsWith('Bearer ')`, where there is none
        if (own.self?.is === 'input' && own.self.input.isAbsent) return own.self
        const method = own.self ? `any.${lastOf(to.path)}` : ''
        // `$post->response()` has nothing to do with the function `response()`.
        const isMethod = to.self && !to.path.includes('.') && !hasOwnNames(call.module)
        const [first, second] = isMethod ? [method, to.path] : [to.path, method]
        // `new \Acme\App()` is the same as `new App()` in files that import it.
        const short = to.path.startsWith('\\') && to.path.slice(to.path.lastIndexOf('\\') + 1)
        // `hash(request.body.password)` says that this is a text.
        if (this.#isOfAnswer(call)) this.native('package.called', { ...call, data: to.path })
        // `Route::macro('crud', …)`, `express.response.ok = …`: a program may add methods to packages.
        const added = this.tracer.added.get(to.path)
        const found =
          this.native(first, own) ??
          (added ? undefined : this.native(second, own)) ??
          (short ? this.native(short, own) : undefined)
        if (found) return found
        const isOnIt = added?.is === 'function' && added.code.hasThis && to.self
        if (isOnIt) return this.invoke({ ...added, self: to.self! }, call)
        if (added) return this.invoke(added, { ...call, self: undefined })
        const taught = to.self?.is === 'outside' ? this.#taught(to, to.self, call) : undefined
        if (taught) return taught
        // `teller.tell(error)`, where that is `error -> …`; what is handed another function is something to come.
        const isLambda = to.self?.is === 'function' && call.module.language === 'java'
        if (isLambda && !ofAnyFunction.test(to.path) && !call.args.some(({ is }) => is === 'function'))
          return this.invoke(to.self!, call)
        const inherited = this.#bases.inherited(to, own)
        if (inherited) return inherited
        return this.#unknown.call(to, call)
      }
      default:
        return this.#unknown.call(undefined, call)
    }
  }

  /** `AppError::Internal(text)` is that choice with something in it. */
  #holding(choice: Located<'instance'>, { args }: Call): Value {
    const meaning = this.tracer.meanings.of(choice.typed)
    const fields = meaning.is === 'defined' ? meaning.code.fields : []
    const type = fields.find(({ name }) => name === choice.variant)?.type
    const [first, another] = args
    if (meaning.is !== 'defined' || !type || !first) return choice
    return { ...choice, held: this.tracer.typed(another ? list(args) : first, { ...meaning, type }) }
  }

  #isOfAnswer({ module, args }: Call): boolean {
    const { contract } = this.tracer
    return (
      module.language === 'javascript' && args.length > 0 && contract.isAnswering && !contract.isAnonymous
    )
  }

  /** A method that the program adds to a package's type; if it returns that type, it returns the same object. */
  #taught({ path }: Outside, self: Outside, call: Call): Value | undefined {
    const method = this.tracer.names.methods.taught(call.module, lastOf(self.path), lastOf(path))
    if (!method) return undefined
    const made = this.invoke(method, { ...call, self })
    return made.is === 'outside' && made.path === self.path && !made.data ? self : made
  }

  /** How many calls have answered so far. */
  #answers = 0

  #plain: ReadonlyMap<string, Native> | undefined

  /** Methods of PHP are the same in upper and lower case: `$request->getcontent()`. */
  #inAnyCase(path: string): Native | undefined {
    const plain = (one: string) => one.replace(/\.\w+$/, (name) => name.toLowerCase())
    this.#plain ??= new Map(
      [...this.natives].flatMap(([name, native]) =>
        /^(?!any\.).*\.[a-z]\w*[A-Z]\w*$/.test(name) ? [[plain(name), native] as const] : [],
      ),
    )
    return this.#plain.get(plain(path))
  }

  native(path: string, call: Call): Value | undefined {
    const native =
      this.natives.get(path) ?? (call.module.language === 'php' ? this.#inAnyCase(path) : undefined)
    if (!native) return undefined
    const { contract } = this.tracer
    const { replies, status } = contract
    const [before, answers] = [replies.length, this.#answers]
    const value = native(call) ?? unknown
    // `next.ServeHTTP(w, r)`: what is called within may answer in a branch.
    const isAnswer = (replies.length > before || contract.status !== status) && answers === this.#answers
    if (!isAnswer) return value
    this.#answers++
    if (this.tracer.isCertain) contract.isAnswered = true
    return value
  }

  follow(named: Located<'function'>, call: Call): Value {
    if (!hasOwnNames(named.scope.module)) return this.#followOne(named, call)
    const to = overloadFor(this.tracer, named, call.args)
    const value = this.#followOne(to, call)
    return to.isGuess && !this.tracer.isStarting ? unknown : value
  }

  #followOne(to: Located<'function'>, call: Call): Value {
    // `snakeCased(order)`: what some functions do to any object is known as a whole.
    const isWriting = this.#isOfAnswer(call) || this.tracer.contract.isWriting
    const made = isWriting ? this.natives.get('program.called')?.({ ...call, data: to }) : undefined
    if (made) return made
    const beside = to.scope.module.language === 'csharp' ? this.#bases.beside(to, call) : undefined
    if (beside) return beside
    this.#tellCalled(to)
    // Two objects of one type may differ in a member that adds routes.
    const isWorn = (this.#spent.get(to.code) ?? 0) > mostOfOne
    const isSame = to.self?.is !== 'object' || (isWorn && ![...to.self.members.values()].some(isPart))
    const isWalk = this.#isWalk(call)
    const isIdle = this.tracer.isStarting && isSame && !isWalk
    const result = this.#resultsFor(to).find(to, call)
    const known = result?.value ?? (isIdle ? this.#idle.find(to.code, call) : undefined)
    if (known && !call.args.some(isPart)) {
      if (result) this.tracer.thrown.push(...result.thrown)
      this.#tellInner(to.code, this.#running.length + 1)
      return known
    }
    const isHabitual = isWorn && !this.tracer.isStarting && to.scope.module.language === 'java'
    const habit = isHabitual ? this.#habitual.find(to, call) : undefined
    if (habit) {
      this.tracer.thrown.push(...habit.thrown.values())
      this.#tellInner(to.code, this.#running.length + 1)
      return habit.value
    }
    const note = isHabitual ? this.#habitual.watch(to, call) : undefined
    const { steps, touches, parts, contract, thrown, isStarting } = this.tracer
    const atHand = isStarting ? [to.self, ...call.args] : []
    const held = heldIn(atHand)
    const [replies, errors, readers] = [contract.replies.length, thrown.length, contract.handedTo.size]
    const { timesAsked } = contract
    const ended = this.#ended
    // A function within another one has at hand whatever that has, and is often all that is left to do.
    const isInner = to.scope !== to.scope.module.scope
    const part = isInner ? 0.8 : call.args.some(isHanded) ? 0.5 : 0.25
    const follow = () => this.#runThrough(to, call, isWalk)
    // A walk through folders is there for what it finds: it is not cut short.
    const value = isWalk || this.#walks > 0 ? follow() : this.tracer.aside(to.scope.module, part, follow)
    // In Java, most methods may throw: that is kept with what they come to, if they were followed to their end.
    // In Go, `response.New(w)` gives less where the steps had run out.
    const { language } = to.scope.module
    const isWhole = ended === this.#ended
    const isKept = language === 'java' ? isWhole : errors === thrown.length && (isWhole || language !== 'go')
    const isQuiet =
      touches === this.tracer.touches &&
      replies === contract.replies.length &&
      timesAsked === contract.timesAsked &&
      readers === contract.handedTo.size &&
      thrown === this.tracer.thrown
    note?.(value, thrown.slice(errors), isQuiet)
    const isPure = isKept && isQuiet
    const isWorthIt = this.tracer.steps - steps > costly || !/^(?:object|list|either)$/.test(value.is)
    if (isPure && isWorthIt && !this.tracer.isSpent)
      this.#resultsFor(to).note(to, call, value, thrown.slice(errors))
    if (parts === this.tracer.parts) {
      const taken = this.tracer.steps - steps
      const spent = (this.#spent.get(to.code) ?? 0) + taken
      this.#spent.set(to.code, spent)
      const isBusy = taken > costly || spent > mostOfOne
      if (isBusy && held === heldIn(atHand)) this.#idle.note(to.code, call, value)
    }
    return value
  }

  /** Notes the names of the functions that are called on the way to an answer. */
  #tellCalled(to: Located<'function'>): void {
    const names = [`${ownerOf(to)}.${to.name ?? to.code.name}`]
    for (const { name } of to.code.marks) names.push(`@${name}`)
    const called: Called = { names, module: to.scope.module }
    if (this.#running.length < near) this.#note(to.code, called)
    const { running } = this
    if (!running) return
    const inner = this.#inner.get(running)
    if (inner) inner.set(to.code, called)
    else this.#inner.set(running, new Map([[to.code, called]]))
  }

  #note(code: FunctionCode, { names, module }: Called): void {
    const { contract } = this.tracer
    for (const name of names) contract.called.add(name)
    contract.helpers.set(code, module)
  }

  /** Also notes the functions that a call leads to where its result is reused. */
  #tellInner(code: FunctionCode, depth: number, seen = new Set([code])): void {
    if (depth >= near) return
    for (const [inner, called] of this.#inner.get(code) ?? []) {
      if (seen.has(inner)) continue
      this.#note(inner, called)
      this.#tellInner(inner, depth + 1, seen.add(inner))
    }
  }

  #runThrough(to: Located<'function'>, call: Call, isWalk: boolean): Value {
    const { code } = to
    const bound = boundBy(this.tracer, to, call)
    // `keep<T>(key: string, find: () => Promise<T>): Promise<T>`: what it does says what that is here.
    const unbound = (code.types ?? []).filter((name) => !bound?.has(name))
    const isOpen = code.returns !== undefined && saysOneOf(code.returns, unbound)
    const typed = code.returns && !isOpen ? { type: code.returns, module: to.scope.module, bound } : undefined
    const says = typed !== undefined && !isVague(typed.type)
    // `r.Route("/users", func(r *router) { r.Route("/{id}", …) })` goes as deep as that is written.
    const handed = call.args.find((one) => one.is === 'function')?.code
    const times = this.#running.filter(
      (one) => one.code === code && one.scope === to.scope && one.handed === handed,
    ).length
    if (
      times > Math.min(1 + this.#walks + Number(isWalk), deepestFolder) ||
      this.#running.length > deepest ||
      this.tracer.isSpent
    ) {
      this.#ended++
      if (this.tracer.isSpent) this.#cut(to, !says)
      if (to.scope.module.language === 'java') for (const one of call.args) leaveOpen(one)
      return says ? this.tracer.instance(typed) : unknown
    }
    const self = to.self ?? (code.receiver ? call.self : undefined)
    const scope = new Scope(to.scope.module, to.scope, self, bound)
    if (code.receiver?.name && self) scope.names.set(code.receiver.name, self)
    this.#passed.bind(to, call, scope, unbound)
    const frame: Frame = { returned: [], given: [], fields: new Map() }
    this.followed.add(code)
    const { contract } = this.tracer
    const { length: replies } = contract.replies
    this.#running.push({ code, scope: to.scope, handed })
    if (isWalk) this.#walks++
    let isOver = false
    try {
      isOver = this.tracer.enter(code.body, scope, frame)
    } finally {
      this.#running.pop()
      if (isWalk) this.#walks--
    }
    if (this.tracer.isSpent) {
      this.#ended++
      this.#cut(to, !says)
      // What comes after an early end was not seen: `if (date === '') return null`
      const isNull = (one: Value) => one.is === 'constant' && one.value === null
      if (!typed && frame.returned.every(isNull)) return unknown
    } else this.whole.add(code)
    const answered = contract.replies.length - replies
    return resultOf(this.tracer, to, { returned: frame.returned, isOver, typed, bound, answered }, (given) =>
      this.#construction.asReturned(given, code, to.scope.module),
    )
  }

  /** In Python, what the program registers at its start is the same for all requests. */
  #resultsFor({ scope }: Located<'function'>): Results {
    const isApart = this.tracer.contract.isAnonymous && scope.module.language !== 'python'
    return isApart ? this.#anonymousResults : this.#results
  }

  /** A function that walks through folders comes to an end, and finds other files in each. */
  #isWalk({ args }: Call): boolean {
    const isFolder = (value: Value) => {
      const one = value.is === 'object' ? undefined : plainTextOf(value)
      return one?.[0] === '/' && /^.\w/.test(one) && this.tracer.program.isFolder(one.replace(/^\/|\/$/g, ''))
    }
    return args.some((one) => {
      if (isFolder(one)) return true
      for (const member of membersOf(one).values()) if (isFolder(member)) return true
      return false
    })
  }
}

/** What interfaces with one method have beside that, and all objects. */
const ofAnyFunction = /\.(?:andThen|compose|negate|and|or|equals|hashCode|getClass|toString)$/

/** It may be given something to do with the framework. */
const isPart = (value: Value) =>
  value.is === 'function' || (value.is === 'outside' && value.data !== undefined)

/** `AuthCheck.default` says more than `default`. */
function ownerOf({ self }: Located<'function'>): string {
  if (self?.is === 'type') return self.code.name
  const typed = self?.is === 'instance' ? self.typed : self?.is === 'object' ? self.type : undefined
  return typed?.type.is === 'named' ? typed.type.name : ''
}

/** The size of these values: `addTo(target, endpoints)` returns nothing, but its argument has grown. */
function heldIn(values: readonly (Value | undefined)[]): number {
  let size = 0
  for (const value of values) {
    size += sizeOf(value)
    if (value?.is === 'object') for (const member of value.members.values()) size += sizeOf(member)
  }
  return size
}

/** The request, the response or a function: calls that are given one of these are followed for longer. */
const isHanded = (value: Value) =>
  value.is === 'function' || (value.is === 'outside' && !value.path.endsWith('()'))
