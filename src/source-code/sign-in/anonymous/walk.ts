/*
 * Interprets the statements of a program for one request and takes, at a test whose value isn't
 * known, the branch that was decided for this path. `call` sorts out what is being called; for a
 * function of the program, `#enter` binds the arguments, and `#execute` and `#follow` run the
 * body, coming back to `evaluate` for expressions. A returned value travels up as a `Thing`, while
 * `undefined` means that the statements went on; errors and skipped rounds travel as exceptions.
 * Missing credentials leave their traces in state kept by the base class, above all `looked`,
 * `misses` and `missedAfter`. `enterMiddleware` moves the marks that some of this is measured
 * from, so it belongs before the call of a middleware.
 */
import {
  type Expression,
  type FunctionCode,
  type Pattern,
  type Statement,
  type Type,
  variableOf,
} from '../../code'
import { callable } from '../../program/calls'
import type { Guard } from '../../program/contract'
import { hasOwnNames } from '../../program/members'
import type { Located, Module, Value } from '../../program/values'
import { foreignGuard } from '../foreign-guards'
import { isHarmless, wraps } from '../names'
import { checksSignature } from '../open-sign-ins'
import { refusal } from '../refusing'
import { End, Thrown } from './ends'
import { asWritten, Expressions, inOrder, isLogging, isOfSettings, ownerOf } from './expressions'
import { callForeign, makeForeign } from './foreign'
import { Members } from './members'
import { or } from './operators'
import { statusIn } from './responses'
import {
  elseMissed,
  type Given,
  isMissed,
  isMissing,
  mayMiss,
  missing,
  Names,
  native,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  textIn,
  unknown,
} from './things'
import { type Looked, Way } from './way'

// Follows a program with one anonymous request along one execution path: tests of unknown values are decided beforehand.

/** Skips the rest of a loop's iteration. */
class NextRound {}

/** Limits for following one execution path. */
const mostSteps = 6000
/**
 * Measured from `#before`, so functions of earlier middleware don't count. With 41 functions of
 * the current one running, the next call gives `unknown` instead of ending the path, which also
 * stops endless recursion.
 */
const deepest = 40
/**
 * A loop over 25 known items follows the first 20, but a list built from those 25 becomes
 * `unknown` as a whole, since a shortened list would look complete.
 */
const mostRounds = 20

export class Walk extends Way {
  /**
   * Has to stand before `#expressions`: fields are initialised in order, and that one is handed
   * this object.
   */
  readonly #members = new Members(this)
  readonly #expressions = new Expressions(this, this.#members)
  /**
   * The innermost function is last. `#enter` pushes and pops, and `here`, `module`, `isWithin` and
   * the depth limit rely on the two staying paired.
   */
  readonly #running: Of<'function'>[] = []
  /** Credentials that were only put into members so far: `request.session_id = request.headers.get('X-Session')`. */
  readonly #noted = new Map<string, Looked>()
  /** What the current code has caught. */
  #caught: Thrown | undefined
  /** How many `try` blocks surround the current code. */
  #attempts = 0

  /** How many functions of earlier middleware wait for the current one. */
  #before = 0

  /**
   * Clearing `missedAfter` makes `isForWho` false until a credential is missed again, because a
   * count of decisions never equals `undefined`. `looked` itself is kept, and only its present
   * length is noted.
   */
  enterMiddleware(): void {
    this.#before = this.#running.length
    this.missedAfter = undefined
    this.lookedBefore = this.looked.length
    this.isRouteAsked = false
  }

  /**
   * Builds a new object on each access, so two results for the same running function are not
   * identical.
   */
  get here(): Located<'function'> | undefined {
    const one = this.#running.at(-1)
    return one && { is: 'function', code: one.code, scope: one.names.scope }
  }

  /**
   * Searches the whole stack, including functions of earlier middleware that still wait. The name
   * in the code comes first, and the name of the value helps out where that is empty.
   */
  isWithin(names: RegExp): boolean {
    return this.#running.some((one) => names.test(one.code.name || one.name || ''))
  }

  get isFailing(): boolean {
    return this.#caught !== undefined
  }

  /**
   * Holds in functions called from a `try` as well, and in its handlers, since `#attempt` lowers
   * the count only when those are done.
   */
  get isPrepared(): boolean {
    return this.#attempts > 0
  }

  /**
   * Needs a running function: with an empty stack, this fails with a TypeError.
   */
  get module(): Module {
    return this.#running.at(-1)!.names.scope.module
  }

  /**
   * Statements and expressions both count, and middleware doesn't reset the number. The step after
   * the 6000th ends the path as open.
   */
  #step(): void {
    if (++this.steps > mostSteps) throw new End('open')
  }

  evaluate(one: Expression, names: Names): Thing {
    this.#step()
    return this.#expressions.evaluate(one, names)
  }

  member(of: Thing, name: string): Thing {
    // Credentials are noted by the name of the member alone, so reading that name from any object
    // marks the credential as used. Reads inside functions such as `logRequest` don't count, but
    // those inside `login` or `log_in` do.
    const credential = this.#noted.get(name)
    if (credential && !this.isWithin(/log(?!_?in)/i)) credential.isUnused = false
    return this.#members.of(of, name)
  }

  started(value: Value, isFixed: boolean): Thing {
    // The bare name is the imported function, not this method. What the language keeps for each
    // request takes precedence over the value from the program's start.
    const one = started(value, isFixed)
    const path = one.is === 'started' && one.value.is === 'outside' ? one.value.path : undefined
    return (path !== undefined && this.language.kept?.(this, path)) || one
  }

  meet(one: Value, next: Thing): Thing {
    // What the language knows of this middleware wins; the general judgement of `foreignGuard` is
    // only the fallback.
    const known = this.language.meet?.(this, one, next)
    if (known) return known
    return this.obey(foreignGuard(one), next)
  }

  /**
   * The first guard that names a sign-in sets `foreign`, and later ones leave it alone, while the
   * alternatives in `or` add up. The parameter `or` hides the imported function of that name here.
   */
  obey({ does, by, or = [] }: Guard, next: Thing): Thing {
    this.foreign ??= by
    this.signIns.push(...or)
    // An anonymous request ends here with 401, before `next` is called, and `miss` has to run
    // before the throw to be recorded. With `incomplete` set, somebody has signed in, so the same
    // guard falls through to `next`.
    if (does === 'asks' && !this.incomplete) {
      this.miss()
      this.isShown ||= !by
      throw new End('refused', '401')
    }
    this.isUnsure ||= does === 'unknown'
    return this.call(next, [])
  }

  /**
   * The order of these cases matters. Something missing is returned as it is, so a chain of calls
   * on it stays missing. Functions that are aside, or whose name and body say enough, are answered
   * without following them, and only what remains is entered.
   */
  call(to: Thing, args: Given, self?: Thing): Thing {
    if (isMissing(to)) return to
    if (to.is === 'native') return to.does(args)
    if (to.is === 'function' && this.language.isAside?.(this, to, args, self)) {
      // The body is not followed, so the declared return type is all that can shape the result;
      // without one, it is `unknown`.
      const { returns } = to.code
      return (returns && this.language.ofType?.(this, unknown, returns, to.names.scope)) ?? unknown
    }
    if (to.is === 'function' && givesWhetherSignedIn(to.code)) return this.look('user', to.code.name)
    if (to.is === 'function') return this.language.gives?.(this, to.code, args) ?? this.#enter(to, args, self)
    const value = to.is === 'started' ? to.value : undefined
    const method = callable[this.module.language]
    // Only languages with an entry in `callable` create an instance by calling the type, as in
    // `Problem(401)`.
    if (method && value?.is === 'type') return this.make(to, args)
    // `check = KeyChecker(key)` may be called like a function.
    const own = method && value?.is !== 'outside' ? this.member(to, method) : undefined
    if (own?.is === 'function') return this.#enter(own, args, to)
    // `app.decorate('authenticate', …)`
    const added = value?.is === 'outside' ? this.tracer.added.get(value.path) : undefined
    if (added?.is === 'function') return this.call(this.started(added, true), args, self)
    return callForeign(this, value?.is === 'outside' ? value : undefined, args, self)
  }

  #enter(to: Of<'function'>, args: Given, self?: Thing): Thing {
    if (this.#running.length - this.#before > deepest) return unknown
    // The one that answers was chosen by its address, and not by its arguments.
    const isCalled = this.#running.length > 0
    const code = isCalled ? this.#members.overload(to, to.self ?? self, args) : to.code
    // What stands behind a method of an interface is mostly not known.
    if (code.body.length === 0 && code.returns && (this.incomplete || !isNothing(code.returns))) {
      // The single implementation is sought only if the request itself is among the arguments.
      // Otherwise the call is treated as one of something foreign, known by the method's name.
      const isShown = args.some((one) => this.isRequest(one))
      const only = isShown ? this.language.implemented?.(this, to.self ?? self, code.name) : undefined
      return only ? this.call(only, args) : callForeign(this, undefined, args, self, code.name)
    }
    // Compared again in `finally`: a function whose name speaks of checking a signature, but which
    // has looked for no credential meanwhile, makes the path unsure.
    const { looks } = this
    for (const path of to.within?.split(' ') ?? []) this.#passAround(path)
    // In scripts, not all functions have a `this` of their own.
    const isScript = to.names.scope.module.language === 'javascript'
    const names = new Names(to.names, code.hasThis || !isScript ? (to.self ?? self) : undefined)
    if (code.receiver?.name && names.self) names.own.set(code.receiver.name, names.self)
    // If this number has grown when the body is done, a missing credential decided a test in this
    // function or in one it called. A falsy result is then marked as missed: after `if (!token)
    // return false`, the caller's test of that `false` counts as a miss, too.
    const before = this.misses
    this.#running.push(to)
    this.entered.set(code, to.names.scope)
    try {
      // Parameters are bound in order into the same names, so a default may read an earlier
      // parameter, as in `(a, b = a)`. Named arguments win over positional ones, and a rest
      // parameter at index 1 takes the second argument and those after it.
      code.parameters.forEach(({ name, to: target = name, value, rest }, index) => {
        const given: Thing | undefined =
          rest === 'named'
            ? objectOf(Object.fromEntries(args.named ?? []))
            : rest
              ? { is: 'list', items: args.slice(index) }
              : (args.named?.get(name) ?? args[index])
        // In scripts, the default also replaces `undefined`.
        const isLeftOut = !given || (isScript && given.is === 'plain' && given.value === undefined)
        const meant = given ?? plain(undefined)
        this.#bind(target, isLeftOut && value ? or(this, meant, this.evaluate(value, names)) : meant, names)
      })
      const given = this.#execute(code.body, names) ?? plain(undefined)
      // `rights.can_read(order)`
      const isOfNobody = names.self !== undefined && this.nobodies.has(names.self)
      if (isOfNobody && given === unknown) return mayMiss
      if (before === this.misses && !isOfNobody) return given
      // `return "", nil`
      if (this.language.hasZeros && given.is === 'list')
        return { is: 'list', items: given.items.map(withoutSign) }
      return withoutSign(given)
    } finally {
      // What it checks may stand anywhere in the request.
      this.isUnsure ||= looks === this.looks && checksSignature.test(code.name || to.name || '')
      // Has to happen for errors as well: an outer `#attempt` may catch them and go on, and would
      // otherwise see this function as still running.
      this.#running.pop()
    }
  }

  /** `sso.around(list)`: the wrapper may refuse a request before it calls `list`. */
  #passAround(path: string): void {
    const guard = this.language.around?.(path)
    // `goesOn` takes the place of the wrapped function, which `#enter` runs itself afterwards.
    // Only a refusal or the marks set by `obey` matter here, and the result is dropped.
    if (guard) this.obey(guard, goesOn)
    else this.isUnsure ||= path !== '' && !wraps.test(path) && !isHarmless(path)
  }

  isOf(of: Thing | undefined, type: Thing | undefined): boolean | undefined {
    return this.#members.isOf(of, type)
  }

  make(to: Thing, args: Given): Thing {
    if (to.is === 'function') {
      const made = objectOf({})
      // As with `new` in JavaScript, an object that the function returns replaces the one that was
      // made for it; any other result is ignored.
      const given = this.#enter({ ...to, self: made }, args)
      return given.is === 'object' ? given : made
    }
    if (to.is !== 'started') return something
    const { value } = to
    if (value.is === 'outside') return makeForeign(this, value, args)
    if (value.is !== 'type') return something
    // The type is set before `#fill` runs, so that initial values and constructors already find it
    // on the object.
    const made: Of<'object'> = { ...objectOf({}), type: value }
    this.#fill(made, value, args)
    return made
  }

  /** Creates an instance of a class; what a base class of a package does is unknown. */
  #fill(made: Of<'object'>, type: Located<'type'>, args: Given): void {
    // Without a constructor, the base class is filled first with the same arguments, then come the
    // fields of this class. With one, the fields are set before it runs, so it can overwrite them,
    // and the base is left to its `super(…)`, which `callAbove` handles.
    const names = new Names(type.scope ?? type.module.scope, made)
    const maker = type.code.methods.find(({ name }) => /^(?:constructor|__init__)$/.test(name))
    const base = this.#members.above(type)
    if (!maker && base) this.#fill(made, base, args)
    if (!maker && !base && type.code.bases.length > 0) keepArguments(made, args)
    for (const { name, value, fixed } of type.code.fields)
      if (!fixed) made.members.set(name, value ? this.evaluate(value, names) : plain(undefined))
    if (maker) this.#enter({ is: 'function', code: maker, names, self: made }, args)
    // `@AllArgsConstructor`, or a record
    const own = type.code.fields.filter(({ fixed }) => !fixed)
    // Without a constructor, arguments are matched by position, but only if there are exactly as
    // many as own fields: two arguments for two fields set both, while one argument for two sets
    // none.
    if (!maker && args.length === own.length)
      for (const [at, { name }] of own.entries()) made.members.set(name, args[at]!)
  }

  /** `super(…)`, `super.list(…)` */
  callAbove(name: string, args: Given, names: Names): Thing {
    const self = names.object
    // The running functions are handed over because the object's own type isn't enough: in a
    // method inherited from a middle class, `super` must go up from that class, or it would reach
    // the same method again.
    const type = this.#members.definer(
      self,
      this.#running.map(({ code }) => code),
    )
    if (self?.is === 'object' && /^(?:constructor|__init__)$/.test(name)) {
      const base = type && this.#members.above(type)
      if (base) this.#fill(self, base, args)
      else keepArguments(self, args)
      return self
    }
    const method = type && this.#members.methodOf(this.#members.typeOf(self), name, type)
    if (self && method) return this.#enter({ ...method, self }, args)
    return (type && this.language.inherited?.(this, type, name, args, self)) ?? unknown
  }

  #bind(to: Pattern, value: Thing, names: Names): void {
    if (typeof to === 'string') {
      if (to) names.own.set(to, value === elseMissed ? unknown : value)
    } else if ('items' in to) {
      // Where a call gives several results but only one thing is known of them, the language
      // spreads it into a list, so that the positions below find their parts.
      const items = this.#results(value, to.items)
      if (items) value = { is: 'list', items: [...items] }
      to.items.forEach((one, index) => {
        if (!one) return
        const isRest = to.rest && index === to.items.length - 1
        const rest =
          value.is === 'list' ? ({ is: 'list', items: value.items.slice(index) } as const) : unknown
        this.#bind(one, isRest ? rest : itemOf(value, index), names)
      })
    } else {
      for (const { key, to: inner, value: usual } of to.fields) {
        // If reading the member adds an entry to `looked`, that entry stands at this index. Bound
        // to a plain name, it starts out unused and is remembered under the new name.
        const looked = this.looked.length
        const named = variableOf(key)
        // The key may be a variable. If its text is known, that names the member; otherwise the
        // key is used as written.
        const said = named && textIn(this.evaluate({ is: 'name', name: named }, names))
        const found = this.member(value, said || key)
        const credential = this.looked[looked]
        if (credential && typeof inner === 'string') {
          credential.isUnused = true
          names.credentials ??= new Map()
          names.credentials.set(inner, credential)
        }
        const isLeftOut = found.is === 'plain' && found.value === undefined
        // `const { authorization = '' } = request.headers`: what stands in for a missing credential is missing, too.
        this.#bind(inner, isLeftOut && usual ? or(this, found, this.evaluate(usual, names)) : found, names)
      }
      if (to.rest) names.own.set(to.rest, value)
    }
  }

  /** `const { id } = request.user` */
  #opened(to: Pattern, value: Thing): Thing {
    // Taking fields out of nothing is an error in the program, while binding the value to a single
    // name is not.
    if (typeof to !== 'string' && 'fields' in to) this.needs(value)
    return value
  }

  /** `err := save()` */
  #result(to: Pattern, value: Thing): Thing {
    return (typeof to === 'string' && this.#results(value, [to])?.[0]) || value
  }

  #results(value: Thing, to: readonly (Pattern | null)[]): readonly Thing[] | undefined {
    // A list already has its parts. For other values, a pattern that is no plain name is passed on
    // as an empty one, so that the positions still fit.
    if (value.is === 'list') return undefined
    return this.language.results?.(
      this,
      value,
      to.map((one) => (typeof one === 'string' ? one : '')),
    )
  }

  /** The names of a block: in some languages, variables belong to the whole function. */
  #within(names: Names): Names {
    return this.language.hasBlocks === false ? names : new Names(names)
  }

  /** The value of a block within an expression. */
  block({ body, gives }: Extract<Expression, { is: 'block' }>, names: Names): Thing {
    // `[role for role in roles if role in known]`
    const [only, another] = body
    if (gives === 'all' && only?.is === 'each' && !another) {
      const over = this.evaluate(only.over, names)
      if (over.is !== 'list' || over.items.length > mostRounds) return isMissing(over) ? missing : unknown
      // `[one.match(path) for one in open_addresses]`
      const items = over.items.flatMap((item) => {
        // Each item gets names of its own where the language has blocks. A body that gives nothing
        // drops its item: three roles of which two pass the condition make a list of two.
        const inner = this.#within(names)
        this.#bind(only.to, item, inner)
        return this.#execute(only.body, inner) ?? []
      })
      return { is: 'list', items }
    }
    return this.#execute(body, this.#within(names)) ?? unknown
  }

  /** The returned value, if these statements return. */
  #execute(body: readonly Statement[], names: Names): Thing | undefined {
    // Functions are named before the first statement runs, since code may call them above their
    // declaration.
    for (const one of body) {
      if (one.is === 'function') names.own.set(one.code.name, { is: 'function', code: one.code, names })
    }
    for (const [at, one] of body.entries()) {
      const next = body[at + 1]
      // A block followed by a catch is a `try`. Its handlers are passed along, and when the loop
      // reaches them afterwards, `#follow` skips them.
      const isCaught = one.is === 'block' && !isCatch(one) && next && isCatch(next)
      const given = isCaught ? this.#attempt(one.body, body.slice(at + 1), names) : this.#follow(one, names)
      if (given) return given
    }
    return undefined
  }

  /** @param after the lines behind a `try`, which begin with what catches its errors */
  #attempt(body: readonly Statement[], after: readonly Statement[], names: Names): Thing | undefined {
    this.#attempts++
    try {
      return this.#execute(body, this.#within(names))
    } catch (error) {
      // A skipped round is no error of the program, so it passes through to its loop.
      if (!(error instanceof Thrown)) throw error
      for (const handler of after) {
        // Only the unbroken run of handlers right behind the `try` belongs to it. The first that
        // fits is taken, an error thrown inside it isn't offered to the others, and if none fits,
        // the error goes on outwards.
        if (!isCatch(handler)) break
        if (!this.#members.isCaught(error.error, handler.errors)) continue
        const inner = this.#within(names)
        if (handler.catches)
          inner.own.set(handler.catches, this.truthOf(error.error) ? error.error : something)
        const before = this.#caught
        this.#caught = error
        try {
          return this.#execute(handler.body, inner)
        } finally {
          // Handlers can be nested, so the outer error comes back, which a later rethrow there
          // needs.
          this.#caught = before
        }
      }
      throw error
    } finally {
      this.#attempts--
    }
  }

  #follow(one: Statement, names: Names): Thing | undefined {
    this.#step()
    switch (one.is) {
      case 'let': {
        const { length } = this.looked
        // Read from the inside out: the value is evaluated, reduced to its single result where the
        // language knows one, checked for fields that can't be taken, and then bound.
        this.#bind(one.to, this.#opened(one.to, this.#result(one.to, this.#declared(one, names))), names)
        if (typeof one.to === 'string' && one.value && (isCall(one.value) || isOfSettings(one.value, names)))
          names.found.add(one.to)
        // Only if exactly one credential was looked for is it clear what the variable holds.
        // `#branch` uses this for `if (key) throw …`.
        if (typeof one.to === 'string' && this.looked.length === length + 1) {
          names.sought ??= new Map()
          names.sought.set(one.to, this.looked[length]!)
        }
        return undefined
      }
      case 'set': {
        const { length } = this.looked
        const value = this.evaluate(one.value, names)
        this.assign(one.to, this.#result(one.to.is === 'name' ? one.to.name : '', value), names)
        const [credential, another] = this.looked.slice(length)
        // A missing credential that only went into a member counts as unused until `member` reads
        // that name.
        if (one.to.is === 'member' && credential && !another && isMissing(value)) {
          credential.isUnused = true
          this.#noted.set(one.to.name, credential)
        }
        return undefined
      }
      case 'do': {
        // `log(request.endpoint)`: no later test hangs on that.
        const { isRouteAsked } = this
        this.#do(one.value, names)
        this.isRouteAsked = isRouteAsked
        return undefined
      }
      case 'return':
        // A bare `return` gives a value as well, because `undefined` would let the function run
        // on.
        return one.value ? this.evaluate(one.value, names) : plain(undefined)
      case 'give':
        return this.evaluate(one.value, names)
      case 'throw':
        if (one.value) throw new Thrown(this.evaluate(one.value, names))
        // Rethrows the caught error where the statement says so and there is one. Otherwise
        // nothing is thrown in the program, and only the current round ends.
        throw (one.again && this.#caught) || new NextRound()
      case 'block':
        if (one.hasCases) {
          // The last case is taken without a decision when no other was chosen: three cases use
          // two decisions at most.
          const fitting = one.body.find((part, at) => at === one.body.length - 1 || this.choose(part))
          return fitting?.is === 'block' ? this.#round(fitting.body, this.#within(names)) : undefined
        }
        // A handler reached in the normal course means that its `try` has succeeded or was dealt
        // with.
        if (isCatch(one) || (one.maybe && !this.choose(one))) return undefined
        return one.maybe
          ? this.#round(one.body, this.#within(names))
          : this.#execute(one.body, this.#within(names))
      case 'ways':
        return this.#branch(one, names)
      case 'each':
        return this.#each(one, names)
      case 'type': {
        const { scope } = names
        const value: Value = { is: 'type', code: one.code, module: scope.module, statics: new Map(), scope }
        names.own.set(one.code.name, { is: 'started', value })
        return undefined
      }
      default:
        return undefined
    }
  }

  #declared({ to, value, type }: Extract<Statement, { is: 'let' }>, names: Names): Thing {
    // `catch (Refused error)` holds what was thrown.
    const caught = typeof to === 'string' && !value ? names.own.get(to) : undefined
    if (caught) return caught
    if (value) {
      const found = this.evaluate(value, names)
      // `int doors = car.getDoors()`, where that is null
      if (this.module.language === 'java' && type?.is === 'named' && /^[a-z]+$/.test(type.name))
        this.needs(found)
      return found
    }
    const none = plain(undefined)
    return (type && this.language.ofType?.(this, none, type, names.scope)) ?? none
  }

  #branch({ ways }: Extract<Statement, { is: 'ways' }>, names: Names): Thing | undefined {
    // Branches that only log are skipped before their tests are evaluated, so they use up no
    // decision and look for no credential.
    if (ways.every(({ body }) => body.every(isLog))) return undefined
    // A test may move this mark. It is put back where the branches can neither leave nor set
    // anything, or else everything behind `if (user) greet(user)` would seem to happen because of
    // a missing credential.
    const before = this.missedAfter
    for (const { when, body } of ways) {
      const test = when && this.evaluate(when, names)
      const isOpen = test && this.truthOf(test) === undefined
      // `if (!shop) { if (!order.shopId) throw …; shop = find(order.shopId) }`: not every request is asked that.
      const isAsked = this.incomplete && body.some(({ is }) => is === 'ways')
      // Filling a gap is taken to happen without using a decision, and the test isn't handed to
      // `decide`.
      const isFilled = isOpen && !isAsked && fillsGap(when, body)
      const holds = !test || isFilled || this.decide(test, when)
      if (isOpen && !isFilled) this.#settle(when!, holds, names)
      if (!holds) {
        // The branch is passed over because a credential is missing. If it would only have
        // refused, whoever shows that credential is unwanted; what it would have set keeps its
        // value but gets the mark of the missing credential.
        if (isMissed(test!)) {
          const sought = when?.is === 'name' ? names.soughtAs(when.name) : undefined
          if (sought && onlyRefuses(body)) sought.isUnwanted = true
          this.#missSets(body, names)
          // `if (sso.blocks(request)) …`: what can't be read may find more than we take it to.
          this.isUnsure ||= this.isShown && this.looked.length === 0 && refusal.test(JSON.stringify(body))
        }
        continue
      }
      const given = this.#execute(body, this.#within(names))
      // `if (!user) greetStranger(); …`
      if (!given && !mayLeave(body)) this.missedAfter = before
      return given
    }
    // `if (user) greet(user); …`: what follows happens whoever asks.
    if (!ways.some(({ body }) => mayLeave(body))) this.missedAfter = before
    return undefined
  }

  /** `if not settings.KEY: return forbidden()`: behind that, there is one. */
  #settle(test: Expression, holds: boolean, names: Names): void {
    // Each `not` turns the result round: if `not settings.KEY` doesn't hold, `settings.KEY` does,
    // and it is recorded as set.
    if (test.is === 'not') this.#settle(test.of, !holds, names)
    else if (holds && test.is === 'member' && isOfSettings(test.of, names)) this.settled.add(asWritten(test))
  }

  /** `if (token) isValid = true`: it stays false because the request is anonymous. */
  #missSets(body: readonly Statement[], names: Names): void {
    for (const one of body) {
      if (one.is === 'block' || one.is === 'each') this.#missSets(one.body, names)
      else if (one.is === 'ways') for (const way of one.ways) this.#missSets(way.body, names)
      else if (one.is === 'set' && (one.to.is === 'name' || one.to.is === 'member')) {
        const isOwn = one.to.is === 'name' ? names.find(one.to.name) : true
        const now = isOwn ? this.evaluate(one.to, names) : unknown
        // Only values that are known now are marked. Names that aren't found in `names` count as
        // unknown and are left alone.
        if (now.is === 'plain') this.assign(one.to, { ...now, isMissed: true }, names)
      }
    }
  }

  /** `isAllowed && next()` */
  #do(one: Expression, names: Names): void {
    if (one.is === 'choice' && one.holds) {
      const [first, ...rest] = inOrder(one)
      const isMet = this.decide(this.evaluate(first!, names), one)
      // For `isAllowed && next()`, the rest follows if the first part holds; for `isAllowed ||
      // refuse()`, if it doesn't. The other parts go through `#do` again, so nested choices are
      // decided in the same way.
      if (isMet === (one.holds === 'all')) for (const part of rest) this.#do(part, names)
    } else this.evaluate(one, names)
  }

  #each(one: Extract<Statement, { is: 'each' }>, names: Names): Thing | undefined {
    const over = this.evaluate(one.over, names)
    const items = over.is === 'list' ? over.items.slice(0, mostRounds) : undefined
    // `for _, guard := range sso.Guards() { handler = guard(handler) }`
    this.isUnsure ||= over.is === 'started' && over.value.is === 'outside' && callsEach(one)
    // Nothing missing is looped over. For an unknown collection, a decision says whether there is
    // a round, and then a single one runs with an `unknown` item.
    if (isMissing(over) || (!items && !this.choose(one))) return undefined
    const places = items && [...items.keys()]
    // Three items walked backwards have the places 2, 1, 0. The list was cut before, so a long one
    // starts from its twentieth item, not from its end.
    for (const at of (one.isBack ? places?.toReversed() : places) ?? [undefined]) {
      const item = at === undefined ? unknown : items![at]!
      const inner = this.#within(names)
      if (one.key) inner.own.set(one.key, at === undefined ? unknown : plain(at))
      this.#bind(one.to, item, inner)
      const given = this.#round(one.body, inner)
      if (given) return given
    }
    return undefined
  }

  /** One iteration of a loop. */
  #round(body: readonly Statement[], names: Names): Thing | undefined {
    try {
      return this.#execute(body, names)
    } catch (error) {
      if (error instanceof NextRound) return undefined
      throw error
    }
  }

  assign(to: Expression, value: Thing, names: Names): void {
    if (to.is === 'name') {
      // Local names come first, then a field of the object in languages where fields need no
      // prefix, and only then what belongs to the scope outside.
      if (names.set(to.name, value)) return
      const { object, scope } = names
      if (object && hasOwnNames(scope.module) && this.#members.hasField(object, to.name))
        this.#members.put(object, to.name, value)
      else this.#members.keep(ownerOf(to.name, scope), to.name, value)
    } else if (to.is === 'list') {
      const items =
        value.is === 'list'
          ? value.items
          : this.#results(
              value,
              to.items.map((one) => (one.is === 'name' ? one.name : '')),
            )
      to.items.forEach((one, index) => void this.assign(one, items?.[index] ?? itemOf(value, index), names))
    } else if (to.is === 'member') {
      const owner = this.evaluate(to.of, names)
      if (!isMissing(value)) this.filled.add(to.name)
      // `context.user = null`, since no session was found
      const lacks = this.isForWho && this.isRequest(owner) && value.is === 'plain' && !value.value
      this.#members.put(owner, to.name, lacks ? { ...value, isMissed: true } : value)
    } else if (to.is === 'item') {
      const at = this.evaluate(to.at, names)
      // Without a known key, the assignment has no effect. Numbers become text, so `[0]` and
      // `['0']` mean the same member.
      if (at.is === 'plain') this.#members.put(this.evaluate(to.of, names), String(at.value), value)
    }
  }
}

const isNothing = (type: Type): boolean => type.is === 'named' && /^[vV]oid$/.test(type.name)

type Block = Extract<Statement, { is: 'block' }>

const isCatch = (one: Statement): one is Block & { catches: string } =>
  one.is === 'block' && one.catches !== undefined

function itemOf(value: Thing, index: number): Thing {
  // Beyond the end of a known list there is `undefined`, but a part of something missing stays
  // missing, so a test of it still counts as a miss.
  if (value.is === 'list') return value.items[index] ?? plain(undefined)
  return isMissing(value) ? value : unknown
}

/** `super().__init__('Who?', status=401)`, `super(problem, 401)`, where a package has the class above */
function keepArguments({ members }: Of<'object'>, args: Given): void {
  members.set('message', args[0] ?? unknown)
  // Compares texts, which works for codes of three digits: "401" passes and "200" doesn't. Named
  // arguments are set last and so win over a status found here.
  const status = args.map(statusIn).find((one) => one !== undefined && one >= '400')
  if (status) members.set('status', plain(Number(status)))
  for (const [name, value] of args.named ?? []) members.set(name, value)
}

/** Whether these lines may end the function, or set what later lines look at. */
const mayLeave = (body: readonly Statement[]): boolean =>
  body.some((one) => {
    if (one.is === 'block' || one.is === 'each') return mayLeave(one.body)
    if (one.is === 'ways') return one.ways.some((way) => mayLeave(way.body))
    // `request.session['language'] = 'en'` is for later requests.
    if (one.is === 'set' && one.to.is === 'item') return !isSession(one.to.of)
    // Of the plain statements, only a call that collects nothing is sure to leave later lines
    // alone: `greet(user)` is such a one, while `problems.push('id')` or a declaration is not.
    return !(one.is === 'do' && one.value.is === 'call') || isNoting(one.value)
  })

/** `if (!id) problems.push('id')`: whether there are any is asked later. */
const isNoting = ({ to }: Extract<Expression, { is: 'call' }>): boolean =>
  to.is === 'member' && /^(?:push|add|append)$/.test(to.name)

const isSession = (one: Expression): boolean =>
  (one.is === 'name' || one.is === 'member') && /^session$/i.test(one.name)

const goesOn = native(() => something)

/** `if (!check) { check = jwt(options) }`: lazy initialisation gives every request the same value. */
function fillsGap(when: Expression, body: readonly Statement[]): boolean {
  // Hides the imported `missing`: this one is an expression. Only a plain name qualifies, and the
  // body must set that same name.
  const missing = missingIn(when)
  if (missing?.is !== 'name') return false
  return body.some((one) => {
    const put = one.is === 'set' ? one : one.is === 'do' && one.value.is === 'put' ? one.value : undefined
    return put?.to.is === 'name' && put.to.name === missing.name
  })
}

/** What a test takes for missing: `!path`, `path == null`, `StringUtils.isBlank(path)` */
function missingIn(when: Expression): Expression | undefined {
  if (when.is === 'not') return when.of
  // Null is recognised only on the right side, and a negated comparison asks for the opposite, so
  // neither `null == path` nor `path != null` counts.
  if (when.is === 'same' && !when.not)
    return when.right.is === 'constant' && when.right.value === null ? when.left : undefined
  const asks = when.is === 'call' && when.to.is === 'member' && /^is(?:Blank|Empty|Null)$/.test(when.to.name)
  return asks ? when.args[0]?.value : undefined
}

/** `throw new Problem('No keys here')`, `return { success: false, error: 'No keys here' }` */
function onlyRefuses(body: readonly Statement[]): boolean {
  // Log lines are put aside, and exactly one statement must remain. If that is a `return`, it
  // refuses only when its object says so with a literal `false`.
  const [only, another] = body.filter((one) => !isLog(one))
  if (!only || another) return false
  if (only.is !== 'return' || only.value?.is !== 'object') return only.is === 'throw'
  return only.value.entries.some(
    ({ key, value }) =>
      key?.is === 'text' &&
      /^(?:success|ok|valid|authenticated)$/i.test(key.value) &&
      value.is === 'constant' &&
      value.value === false,
  )
}

/** `if (isVerbose()) log.debug(…)` */
const isLog = (one: Statement): boolean =>
  one.is === 'do' &&
  one.value.is === 'call' &&
  (one.value.to.is === 'member'
    ? isLogging(one.value.to)
    : one.value.to.is === 'name' && one.value.to.name === 'debug')

/** `if (header) return { token: header }; return { token: undefined }`: the token is missing because the header is. */
function withoutSign(given: Thing): Thing {
  // A plain value is copied with the mark, while the members of an untyped object are replaced in
  // place, one level deep. Instances of a class are left as they are.
  if (given.is === 'plain' && !given.value) return { ...given, isMissed: true }
  if (given.is === 'object' && !given.type)
    for (const [name, part] of given.members)
      if (part.is === 'plain' && !part.value) given.members.set(name, { ...part, isMissed: true })
  return given
}

/** Whether a loop calls what it goes through with something to put around. */
const callsEach = ({ to, body }: Extract<Statement, { is: 'each' }>): boolean =>
  typeof to === 'string' && JSON.stringify(body).includes(`"is":"call","to":{"is":"name","name":"${to}"}`)

/**
 * Looks through type annotations to the call within. Creating an instance doesn't count.
 */
const isCall = (one: Expression | undefined): boolean =>
  one?.is === 'typed' ? isCall(one.of) : one?.is === 'call' && !one.makes

/**
 * `public function isLoggedIn(): bool { return $this->isOpen || $this->loggedIn; }`: whatever has set it, an anonymous
 * request hasn't.
 */
const givesWhetherSignedIn = ({ name, parameters, body }: FunctionCode): boolean =>
  /^is_?(?:(?:logged|signed)_?in|authenticated)$/i.test(name) &&
  parameters.length === 0 &&
  body.length > 0 &&
  !JSON.stringify(body).includes('"is":"call"')
