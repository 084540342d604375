import { isRecord } from '../../base/record'
import { type FunctionCode, type Parameter, returnedIn, type Type, type TypeCode } from '../code'
import type { LanguageId } from '../languages/languages'
import { boundBy } from './bound-types'
import { mayGiveNothing } from './ends-in-nothing'
import type { Following, Frame } from './following'
import { Habitual } from './habitual'
import { IdleFunctions } from './idle'
import type { Meaning } from './meanings'
import { hasOwnNames, type Members } from './members'
import type { Call, Native } from './natives'
import { overloadFor, refuses } from './overloads'
import { isPartlyKnown, partlyKnown, withUsual } from './partly-known'
import { Results } from './results'
import { asksInSql, asRows } from './rows'
import { Shape } from './shape'
import { storedIn } from './stored'
import { withTold } from './told'
import { lastOf, leaveOpen, logs, UnknownCalls } from './unknown-calls'
import {
  givesNothing,
  holdsAny,
  isVague,
  mayBeText,
  saysDict,
  saysOneOf,
  saysOnlyObject,
  saysPartly,
} from './vague'
import {
  allOf,
  constant,
  eitherOf,
  isKnown,
  type Located,
  list,
  type Module,
  membersOf,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  Scope,
  shaped,
  silence,
  sizeOf,
  type Typed,
  texts,
  typedIn,
  unknown,
  unset,
  type Value,
} from './values'

/** The method that runs when an object is called like a function. */
export const callable: Partial<Record<LanguageId, string>> = { php: '__invoke', python: '__call__' }

const deepest = 30
const deepestBase = 8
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
  /** Types whose fields are being filled. */
  readonly #filled = new Set<TypeCode>()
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
        return this.follow(to, call)
      case 'type':
        return this.#construct(to, call)
      case 'instance':
      case 'object': {
        if (to.is === 'instance' && to.variant) return this.#holding(to, call)
        const own = callable[call.module.language]
        const method = own ? this.members.own(to, own, call.module) : undefined
        return method?.is === 'function' ? this.follow(method, call) : this.#unknown.call(undefined, call)
      }
      case 'outside': {
        const above = to.path.startsWith('super') && this.#above(to, call)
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
        const inherited = this.#inherited(to, own)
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

  /** `parser.use_args(…)`, where `class Parser(FlaskParser)` takes that over from a package. */
  #inherited({ self, path }: Outside, call: Call): Value | undefined {
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    const meaning = typed?.module.language === 'python' ? this.tracer.meanings.of(typed) : undefined
    return meaning?.is === 'defined' ? this.#ofPackage(meaning, path, call) : undefined
  }

  /** A method that the program adds to a package's type; if it returns that type, it returns the same object. */
  #taught({ path }: Outside, self: Outside, call: Call): Value | undefined {
    const method = this.tracer.names.taught(call.module, lastOf(self.path), lastOf(path))
    if (!method) return undefined
    const made = this.invoke(method, { ...call, self })
    return made.is === 'outside' && made.path === self.path && !made.data ? self : made
  }

  /** `super(…)` and `super.save()`: the method of the base class, called on the same object. */
  #above({ path, self }: Outside, call: Call): Value | undefined {
    const object = self?.is === 'outside' ? self.self : self
    const name = path.split('.')[1]
    // Python asks for the class first: `super().__init__()`
    if (!name && call.module.language === 'python') return outside('super', object ? { self: object } : {})
    const typed = object?.is === 'object' ? object.type : object?.is === 'instance' ? object.typed : undefined
    const wanted = !name || /^__(?:init|construct)/.test(name) ? /^(?:constructor|__init__)$/ : name
    let meaning = typed && this.tracer.meanings.of(typed)
    const { running } = this
    if (call.module.language === 'python' && meaning && object && typeof wanted === 'string')
      return this.#nextInOrder(meaning, wanted, { ...call, self: object })
    for (let depth = 0; meaning?.is === 'defined' && depth < deepest; depth++) {
      // Frameworks may follow a copy with more marks.
      const isHere = running !== undefined && meaning.code.methods.some(({ body }) => body === running.body)
      const next: Meaning | undefined = this.tracer.meanings
        .bases(meaning)
        .map((base) => this.tracer.meanings.of(base))
        .find((base) => base.is === 'defined')
      if (isHere) {
        const method = next?.is === 'defined' ? this.members.method(next, wanted) : undefined
        if (method && object) return this.follow({ ...method, self: object }, call)
        if (typeof wanted !== 'string') return this.#builtOn(meaning, object, call)
        return object && this.#ofPackage(meaning, wanted, { ...call, self: object })
      }
      meaning = next
    }
    // `new Wrapper(request) { String getParameter(String name) { return super.getParameter(name); } }`
    return meaning?.is === 'foreign' && name
      ? this.native(`${meaning.name}.${name}`, { ...call, ...(object && { self: object }) })
      : undefined
  }

  /** `class OrderSerializer(Hiding, ModelSerializer)`: what `Hiding` calls on `super()` may be the other one's. */
  #nextInOrder(type: Meaning, name: string, call: Call & { self: Value }): Value | undefined {
    const all = this.#withBases(type)
    // What several build on comes after all of them.
    const order = all.filter((one, at) => !all.slice(at + 1).some((later) => isSameType(one, later)))
    const here = order.findIndex(
      (one) => one.is === 'defined' && one.code.methods.some(({ body }) => body === this.running?.body),
    )
    for (const one of here < 0 ? [] : order.slice(here + 1)) {
      const method = one.is === 'defined' ? this.members.method(one, name, false) : undefined
      if (method) return this.follow({ ...method, self: call.self }, call)
      const found = one.is === 'foreign' ? this.native(`${one.name}.${name}`, call) : undefined
      if (found) return found
    }
    return undefined
  }

  #withBases(type: Meaning, depth = 0): Meaning[] {
    if (type.is !== 'defined' || depth > deepestBase) return [type]
    const bases = this.tracer.meanings.bases(type).map((base) => this.tracer.meanings.of(base))
    return [type, ...bases.flatMap((base) => this.#withBases(base, depth + 1))]
  }

  /** `super().add_url_rule(rule)`, where the base class is of a package. */
  #ofPackage(meaning: Meaning & { is: 'defined' }, name: string, call: Call): Value | undefined {
    for (const typed of this.tracer.meanings.bases(meaning)) {
      const base = this.tracer.meanings.of(typed)
      const inner = base.is === 'defined' && base.code !== meaning.code
      // `class TokenGuard extends AuthGuard('jwt')`
      const maker = base.is === 'form' && base.type.is === 'of-value' ? base.type.value : undefined
      const made = maker && oneOf(this.tracer.evaluate(maker, typed.module.scope))
      const found = inner
        ? this.#ofPackage(base, name, call)
        : made?.is === 'outside'
          ? this.native(`${made.path}.${name}`, { ...call, data: made.data })
          : base.is === 'foreign' && this.native(`${base.name}.${name}`, call)
      if (found) return found
    }
    return undefined
  }

  /** The package's method of the same name, where the program's own one does not take these arguments. */
  #beside(to: Located<'function'>, call: Call): Value | undefined {
    const { self, code } = to
    const typed = self?.is === 'object' ? self.type : self?.is === 'instance' ? self.typed : undefined
    if (!self || !typed || !refuses(this.tracer, to, call.args)) return undefined
    const meaning = this.tracer.meanings.of(typed)
    return meaning.is === 'defined' ? this.#ofPackage(meaning, code.name, { ...call, self }) : undefined
  }

  /** `super({ prefix: '/users' })`, where the base class is of a package: the object is an instance of that, too. */
  #builtOn(meaning: Meaning & { is: 'defined' }, object: Value | undefined, call: Call): Value | undefined {
    for (const typed of this.tracer.meanings.bases(meaning)) {
      const base = this.tracer.meanings.of(typed)
      if (base.is === 'defined' && base.code !== meaning.code) {
        const made = this.#builtOn(base, object, call)
        if (made) return made
      }
      // In Python, `str` and `dict` may be base classes, too: they are of no package.
      const isPart = base.is === 'foreign' && (call.module.language !== 'python' || base.name.includes('.'))
      const made = isPart ? this.native(base.name, { ...call, self: undefined }) : undefined
      if (made && object?.is === 'object') object.members.set('super', made)
      if (made) return made
    }
    return undefined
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
    const beside = to.scope.module.language === 'csharp' ? this.#beside(to, call) : undefined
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
    const open = (code.types ?? []).filter((name) => !bound?.has(name))
    code.parameters.forEach((parameter, index) => {
      this.#parameter(parameter, index, call, scope, open, code.parameters)
    })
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
    // A function without a `return` returns nothing.
    const isSilent = frame.returned.length === 0 && !isOver && code.body.length > 0
    if (frame.returned.length === 0 && code.returns && givesNothing(code.returns)) return silence()
    // `for (const file of files) if (fits(file)) return read(file); return null`
    const isNever = (one: Value) => one.is === 'constant' && one.value === null
    const isMissed =
      to.scope.module.language === 'javascript' &&
      this.tracer.contract.isAnswering &&
      !this.tracer.contract.isAnonymous &&
      frame.returned.length > 0 &&
      frame.returned.every(isNever) &&
      frame.returned.length < givenBy(code).length &&
      !givenBy(code).every(isNothing)
    const given = isMissed ? unknown : isSilent && !typed ? silence() : eitherOf(frame.returned)
    // With more than one `return`, the value is not sure.
    const isOneOf = given.is === 'constant' && given.isSure && frame.returned.length > 1
    const value = isOneOf && code.returns && hasOwnNames(to.scope.module) ? constant(given.value) : given
    // `func chain(h Handler, guards ...Guard) Handler`: what comes back can do what functions of that type can.
    const converted = given.is === 'function' && this.#asReturned(given, code, to.scope.module)
    if (converted) return converted
    // A function that is returned without a name is named after the one that made it.
    if (value.is === 'function' && !value.code.name) value.name ||= to.name || code.name
    // A row of a store has the columns that were asked for, whatever type a script gives it.
    const isRow = code.returns && to.scope.module.language === 'javascript' && saysFields(oneOf(value))
    // For an anonymous request, the value that a guard returns says more than its type, a boolean.
    const isVerdict =
      this.tracer.contract.isAnonymous &&
      (/"boolean"/.test(JSON.stringify(code.returns ?? '')) ||
        (value.is === 'constant' && value.value === null))
    const isExact = value.is === 'object' && value.members.size > 0 && !value.open && !value.like
    // `-> dict` says less than anything that is known of the value.
    const isTold =
      code.returns && saysDict(code.returns) && allOf(value).some((one) => !isNothing(one) && isKnown(one))
    const isTyped =
      typed &&
      !isRow &&
      !isVerdict &&
      !isTold &&
      !saysOnlyObject(typed.type) &&
      !(isExact && saysPartly(typed.type))
    // `if not found: return None`, or a function that ends after `if found: return found`
    const isUntold =
      /^(?:python|php)$/.test(to.scope.module.language) &&
      !code.returns &&
      !this.tracer.isStarting &&
      !this.tracer.contract.isAnonymous &&
      (/^(?:shaped|object|list|text|instance)$/.test(oneOf(value).is) ||
        Shape.in(oneOf(value)) !== undefined) &&
      // `return order.name if order else None`
      (mayGiveNothing(code) || frame.returned.some((one) => one.is === 'either' && one.of.some(isNothing)))
    const mayBeNull =
      ((isTold && code.returns?.is === 'nullable') || isUntold) && !allOf(value).some(isNothing)
    const isOfRows = isTyped && asksInSql(to.scope.module, code, this.tracer.program)
    const said = isTyped
      ? (isOfRows ? asRows : (one: Value) => one)(this.tracer.typed(value, typed))
      : mayBeNull
        ? { is: 'either' as const, of: [...allOf(value), constant(null)] }
        : value
    const isWord = to.scope.module.language === 'php' && code.returns && mayBeText(code.returns)
    const result =
      code.told && this.tracer.contract.isAnswering && !this.tracer.contract.isAnonymous
        ? withTold(this.tracer, said, frame.returned, { type: code.told, module: to.scope.module, bound })
        : isWord && (!isKnown(said) || isNever(oneOf(said)) || isPartlyKnown(this.tracer, frame.returned))
          ? shaped({ type: 'string' })
          : said
    const isAnswer = this.tracer.contract.isAnswering || /^(?:constant|text|shaped)$/.test(result.is)
    // `if (!page) return status(400, 'Which page?')` has answered in another way.
    const isScript =
      to.scope.module.language === 'javascript' &&
      !contract.isAnonymous &&
      contract.replies.length === replies
    // `return transport.handle(request)` beside `return Response.json(problem)`: that package answers, too.
    const answered = contract.replies.length - replies
    const isElsewhere =
      to.scope.module.language === 'javascript' &&
      this.tracer.contract.isAnswering &&
      !contract.isAnonymous &&
      answered > 0 &&
      frame.returned.length > answered &&
      frame.returned.some(isOfPackage)
    if (isElsewhere) {
      const own = { ...result }
      partlyKnown(this.tracer).add(own)
      return own
    }
    const isPlain = (/^(?:python|php)$/.test(to.scope.module.language) || isScript) && isAnswer
    if (
      result !== said ||
      !isPlain ||
      (code.returns && !isVague(code.returns)) ||
      !isPartlyKnown(this.tracer, frame.returned)
    )
      return withUsual(this.tracer, result, frame.returned)
    const own = { ...result }
    partlyKnown(this.tracer).add(own)
    return own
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

  /**
   * @param open type parameters that the call does not set
   * @param others all that the function takes
   */
  #parameter(
    parameter: Parameter,
    index: number,
    call: Call,
    scope: Scope,
    open: readonly string[],
    others: readonly Parameter[],
  ): void {
    const { name, to = name, type, value: usual, rest } = parameter
    let value: Value | undefined =
      rest === 'named'
        ? {
            ...object([...call.named].filter(([key]) => !others.some((one) => one.name === key))),
            isWhole: true,
          }
        : rest
          ? {
              is: 'list',
              items: call.args.slice(index),
              ...(call.args.length <= index && { isNone: true as const }),
              ...(scope.module.language === 'python' && !call.hasMore && { isTuple: true as const }),
            }
          : (call.named.get(name) ?? call.args[index])
    // While a request is answered, an argument that is passed replaces the default, even if its value is unknown.
    const isHandedOver = (value !== undefined || call.hasMore) && this.tracer.contract.isAnswering
    // `respond()`, where it takes `$data = null`: what a call of PHP leaves out surely is that.
    const isDefault = value === undefined && call.scope !== undefined && scope.module.language === 'php'
    if (!isKnown(value) && usual && !isHandedOver) value = this.tracer.evaluate(usual, scope)
    if (isDefault && value?.is === 'constant' && this.tracer.contract.isAnswering)
      value = { ...value, isSure: true }
    // `parseRequest(request)`, where a schema may be handed over, too
    const isWritten = call.scope !== undefined
    const isLeftOut =
      value === undefined &&
      (parameter.optional || isWritten) &&
      !usual &&
      scope.module.language === 'javascript'
    if (isLeftOut && this.tracer.contract.isAnswering) value = unset
    if (!isKnown(value)) value = this.tracer.given(parameter.marks, scope.module, parameter.type) ?? value
    // `<T> Response answer(Optional<T> found)`, `answer(Page<?> cars)`: the argument says more than the type of the parameter.
    const isOpen =
      type &&
      isKnown(value) &&
      (holdsAny(type) || open.some((one) => JSON.stringify(type).includes(`"${one}"`)))
    // `prefix: str | None = None`: an argument that was not passed is surely None.
    const isNothing = value?.is === 'constant' && value.value === null && isText(type)
    // What documentation says of a parameter counts for what the request brings, and for what is unknown.
    const told = parameter.told && this.tracer.contract.isAnswering ? parameter.told : undefined
    const isTold = told && !isVague(told) && (!isKnown(value) || (value.is === 'input' && value.input.isPart))
    const own = type ?? (isTold ? told : undefined)
    const typed = own && !isOpen && !isNothing ? typedIn(scope, own) : undefined
    // `func serve(h handler)`, called with a function: that has the methods of `handler` now.
    if (value?.is === 'function' && type?.is === 'named' && scope.module.language === 'go') {
      const meant = this.tracer.meanings.find(scope.module, type.name)
      if (meant?.is === 'type') value = this.#converted(meant, { args: [value] }) ?? value
    }
    // `authenticate(true)` means just that for the whole of the call, and so does `answer({ isBeta: true })`.
    if (value?.is === 'object' && typeof to !== 'string')
      value = { ...value, members: new Map([...value.members].map(([key, one]) => [key, meant(one)])) }
    else if (value) value = this.#meantBy(value, scope.module)
    this.tracer.bind(
      to,
      typed && !rest ? this.tracer.typed(value, typed) : (value ?? unknown),
      scope,
      (local, found) => scope.give(local, found),
    )
    if (type?.is === 'named' && type.name === 'any' && isSurelyThere(value)) scope.keepThere(name)
  }

  /** While a Java program is put together, `addServlets(null)` means just that, too. */
  #meantBy(value: Value, { language }: Module): Value {
    const isNothing = value.is === 'constant' && value.value === null
    return isNothing && language === 'java' && this.tracer.isStarting
      ? { ...value, isSure: true }
      : meant(value)
  }

  #asReturned(given: Value, { returns }: FunctionCode, module: Module): Value | undefined {
    const type =
      module.language === 'go' && returns?.is === 'named'
        ? this.tracer.meanings.find(module, returns.name)
        : undefined
    return type?.is === 'type' ? this.#converted(type, { args: [given] }) : undefined
  }

  /** `Handler(list)` is the function `list`, which can do now what functions of that type can. */
  #converted({ code, module }: Located<'type'>, { args }: Pick<Call, 'args'>): Value | undefined {
    const [value] = args
    // `Routes(all)`, `healthz(router)`: a value of Go stays what it is.
    const isOther = module.language === 'go' && code.sort === 'alias' && value && value.is !== 'function'
    if (isOther && isKnown(value)) return value
    // `type Guard gin.HandlerFunc`: in Go, a function can only become another type of functions.
    const isOfFunctions = code.type?.is === 'function' || module.language === 'go'
    if (code.sort !== 'alias' || !isOfFunctions || value?.is !== 'function') return undefined
    const converted = { ...value }
    for (const method of this.tracer.names.methodsOf(module, code.name))
      this.members.put(converted, method.code.name, { ...method, self: value })
    return converted
  }

  /** Sets the initial values of the fields, first of inherited ones. */
  #fill(made: Located<'object'>, { code, module }: Located<'type'>, meaning: Meaning, depth = 0): void {
    const bases = meaning.is === 'defined' && depth < deepest ? this.tracer.meanings.bases(meaning) : []
    for (const base of bases) {
      const of = this.tracer.meanings.of(base)
      if (of.is !== 'defined' || of.code === code || of.code.sort !== 'class') continue
      this.#fill(made, { is: 'type', code: of.code, module: of.module, statics: new Map() }, of, depth + 1)
    }
    // `class List { items = new List<Item>() }` makes one of a package, and never itself without end.
    if (this.#filled.has(code)) return
    this.#filled.add(code)
    const scope = new Scope(module, module.scope, made)
    try {
      for (const field of code.fields) {
        if (field.value && !field.fixed)
          made.members.set(field.name, this.tracer.evaluate(field.value, scope))
      }
    } finally {
      this.#filled.delete(code)
    }
  }

  #madeAbove(code: TypeCode, module: Module, call: Call, depth = 0): Value | undefined {
    for (const type of code.bases) {
      const base = this.tracer.meanings.of({ type, module })
      const isOwn = base.is === 'defined' && base.code !== code && depth < deepest
      const made = isOwn
        ? this.#madeAbove(base.code, base.module, call, depth + 1)
        : base.is === 'foreign' && this.native(`${base.name}.new`, call)
      if (made) return made
    }
    return undefined
  }

  #construct(to: Located<'type'>, call: Call): Value {
    const converted = this.#converted(to, call)
    if (converted) return converted
    // Some packages make something of their own of the types that build on theirs.
    const special = this.#madeAbove(to.code, to.module, { ...call, self: to })
    if (special) return special
    // `new Page<Car>()`
    const held = to.module.language === 'csharp' && call.types.length === to.code.parameters.length
    const bound = new Map(held ? to.code.parameters.map((name, at) => [name, call.types[at]!]) : [])
    const typed: Typed = {
      type: this.tracer.program.selfOf(to.code),
      module: to.module,
      ...(bound.size > 0 && { bound }),
    }
    const isScript = to.module.language === 'javascript'
    const like = isScript ? [this.members.of(to, 'prototype', to.module)] : []
    const { doubts } = this.tracer
    const made: Located<'object'> = { ...object([]), type: typed, doubts, ...(isScript && { like }) }
    if (call.whole) call.whole.typed ??= typed
    const meaning = this.tracer.meanings.of(typed)
    this.#fill(made, to, meaning)
    // `cls.path = path`: in Python, what a decorator sets on a class is a member of each instance.
    if (to.module.language === 'python') for (const [name, value] of to.statics) made.members.set(name, value)
    const maker =
      meaning.is === 'defined' ? this.members.method(meaning, /^(?:constructor|__init__)$/) : undefined
    if (maker) this.follow({ ...maker, self: made }, call)
    else {
      for (const [name, value] of call.named) made.members.set(name, value)
      if (to.module.language === 'python')
        for (const [name, value] of call.named) storedIn(this.tracer, typed, name, value)
      // In Python, a field without a type annotation belongs to the class: the constructor does not take it.
      const own = to.code.fields.filter(({ fixed }) => !fixed || to.module.language !== 'python')
      own.forEach((field, index) => {
        const value = call.named.get(field.name) ?? call.args[index]
        if (value) made.members.set(field.name, value)
      })
    }
    // `class Users(APIRouter)` is made like one, whether it says so or not.
    const isMade = to.module.language !== 'python' || made.members.has('super')
    if (!isMade && meaning.is === 'defined') this.#builtOn(meaning, made, call)
    return made
  }
}

/** What a function of a package gave, of which nothing else is known. */
const isOfPackage = (value: Value) =>
  value.is === 'outside' &&
  value.data === undefined &&
  value.path.endsWith('()') &&
  !logs.test(value.path.slice(0, -2))

/** What interfaces with one method have beside that, and all objects. */
const ofAnyFunction = /\.(?:andThen|compose|negate|and|or|equals|hashCode|getClass|toString)$/

/** It may be given something to do with the framework. */
const isPart = (value: Value) =>
  value.is === 'function' || (value.is === 'outside' && value.data !== undefined)

/** The values that the `return` statements of a function give, as they are written. */
function givenBy(code: FunctionCode): readonly unknown[] {
  const found = known.get(code) ?? returnedIn(code.body)
  known.set(code, found)
  return found
}
const known = new WeakMap<FunctionCode, readonly unknown[]>()

const isNothing = (one: unknown): boolean =>
  !isRecord(one) || (one.is === 'constant' && one.value === null) || one.name === 'undefined'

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

const saysFields = (value: Value): boolean =>
  value.is === 'shaped' && Boolean(value.schema.properties ?? value.schema.$ref)

/** `str` of Python, or that or nothing */
const isText = (type: Type | undefined): boolean =>
  type?.is === 'nullable' ? isText(type.of) : type?.is === 'named' && type.name === 'str'

/** Only `nil` itself equals that as an `any` of Go, not a pointer that leads nowhere. */
const isSurelyThere = (value: Value | undefined): boolean =>
  value !== undefined &&
  allOf(value).every(
    (one) => (/^(?:instance|object|list|text|shaped)$/.test(one.is) && !mayBeError(one)) || isBoolean(one),
  )

/** `func find() (car *Car, err error)`: there may be none. */
const mayBeError = (one: Value): boolean =>
  (one.is === 'shaped' && one.schema === texts) ||
  (one.is === 'instance' && one.typed.type.is === 'named' && one.typed.type.name === 'error')
const isBoolean = (one: Value) => one.is === 'constant' && typeof one.value === 'boolean'

const meant = (value: Value): Value =>
  value.is === 'constant' && typeof value.value === 'boolean' ? { ...value, isSure: true } : value

const isSameType = (one: Meaning, other: Meaning): boolean =>
  one.is === 'defined'
    ? other.is === 'defined' && one.code === other.code
    : one.is === 'foreign' && other.is === 'foreign' && one.name === other.name
