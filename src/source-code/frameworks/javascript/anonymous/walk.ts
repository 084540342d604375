/*
 * Interprets statements and expressions as they would run for one anonymous request, on values
 * that may be known, missing or unknown. `call` and `make` enter functions and classes, `#execute`
 * and `#step` run statements, and `evaluate` computes expressions, each leading back to the
 * others. Tests go through `decide`, and loops over unknown values through `choose`, so one
 * instance covers a single path. Local names live in nested `Names`, other assignments in `#put`,
 * and findings in fields inherited from `Way`. A refusal or an exhausted step limit leaves the
 * walk as a thrown `End`.
 */
import type { Argument, Expression, Pattern, Statement } from '../../../code'
import { lenientToken } from '../../../libraries/script-sessions'
import type { Located, Module, Scope, Value } from '../../../program/values'
import { foreignGuard } from '../../../sign-in/foreign-guards'
import { isHarmless, wraps } from '../../../sign-in/names'
import { checksSignature } from '../../../sign-in/open-sign-ins'
import { signInBy } from '../../../sign-in/sign-ins'
import { callForeign, makeForeign, strategy } from './foreign'
import { and, compared, or, same, typeTest } from './operators'
import { callList, callText } from './texts'
import {
  isMissed,
  isMissing,
  missing,
  Names,
  type Of,
  objectOf,
  plain,
  something,
  started,
  type Thing,
  truthOf,
  unknown,
} from './things'
import { End, Thrown, Way } from './way'

// Follows a script with one anonymous request along one execution path: tests of unknown values are decided beforehand.

/** Skips the rest of a loop's iteration. */
class NextRound {}

/** Limits for following one execution path. */
const mostSteps = 6000
/**
 * A call beyond this depth gives `unknown` instead of being entered, which ends endless recursion.
 * It also bounds the climb through base classes.
 */
const deepest = 40
/**
 * Caps both the items a loop visits and the highest index that an assignment to a list can reach.
 */
const mostRounds = 20

/** Names of settings, which each installation may change. */
const isSetting = /config|settings?$|^env$|flags|features/i

/** Members of a failed lookup that may still be set: they say why it failed. */
const tellsOfError = /^(?:err(?:or)?s?|invalid|fail\w*|expired|reason|message|is(?:Anonymous|Guest))$/

/** Caches what the names of each scope evaluate to. */
const meanings = new WeakMap<Scope, Map<string, Value>>()

/**
 * What a path changes belongs in the instance. The `meanings` cache is shared between instances,
 * so it may hold only what the program itself says, not a value assigned along a path.
 */
export class Walk extends Way {
  /**
   * The innermost call comes last. `#enter` pushes and pops in a `finally`, so the stack stays
   * right when an error or an `End` passes through.
   */
  readonly #running: Of<'function'>[] = []
  /**
   * Assignments made on this path to scopes and program values, keyed by the identity of the owner
   * and then by name. Reads look here before they ask the program.
   */
  readonly #put = new Map<unknown, Map<string, Thing>>()
  /** How many `try` blocks surround the current code. */
  #attempts = 0

  protected get here(): Located<'function'> | undefined {
    const one = this.#running.at(-1)
    return one && { is: 'function', code: one.code, scope: one.names.scope }
  }

  /**
   * Looks at the whole chain of running calls, not just the innermost, under the declared name or
   * else the name it was given.
   */
  isWithin(names: RegExp): boolean {
    return this.#running.some((one) => names.test(one.code.name || one.name || ''))
  }

  /**
   * The count spans calls, so a function called from inside a caller's `try` is prepared, too.
   */
  get isPrepared(): boolean {
    return this.#attempts > 0
  }

  /**
   * Needs a running function and throws without one, so `member` may not be asked about program
   * values before the first call.
   */
  get module(): Module {
    return this.#running.at(-1)!.names.scope.module
  }

  /** Calls middleware of a package, which is judged by its name. */
  meet(one: Value, next: Thing): Thing {
    // The names are handed over as a list, and the strategy made from them is then called like
    // other middleware, with `next` last.
    if (one.is === 'outside' && one.path === 'passport.authenticate.named') {
      const names = (one.data as (string | undefined)[]).map((name) => plain(name))
      return this.call(strategy(this, [{ is: 'list', items: names }]), [...this.handed, next])
    }
    // Recorded before the guard is judged, so the bearer token is kept as a sign-in whatever the
    // verdict.
    if (one.is === 'outside' && one.path === lenientToken) this.signIns.push(signInBy('bearerAuth'))
    const guard = foreignGuard(one)
    // The first guard that names a sign-in wins; later ones don't replace it.
    this.foreign ??= guard.by
    if (guard.does === 'asks') {
      // The miss has to be counted before the throw, as nothing after it runs, `next` included.
      this.miss()
      throw new End('refused', '401')
    }
    // A guard nobody can judge lets the request pass, but the path stays marked as unsure from
    // then on.
    this.isUnsure ||= guard.does === 'unknown'
    return this.call(next, [])
  }

  /**
   * Calling something missing gives back that missing value, so `session.user.roles()` stays
   * missing along the whole chain. `self` is what `this` means to a function that has no object
   * bound to it yet.
   */
  call(to: Thing, args: Thing[], self?: Thing): Thing {
    if (isMissing(to)) return to
    if (to.is === 'native') return to.does(args)
    if (to.is === 'function') return this.#enter(to, args, self)
    const value = to.is === 'started' ? to.value : undefined
    return callForeign(this, value?.is === 'outside' ? value : undefined, args, self)
  }

  #enter(to: Of<'function'>, args: Thing[], self?: Thing): Thing {
    if (this.#running.length > deepest) return unknown
    const { code } = to
    // Sticky: one function named like a signature check, or one wrapped by a possible guard, makes
    // the rest of the path unsure.
    this.isUnsure ||= checksSignature.test(code.name || to.name || '') || isWithinGuard(to.within)
    // A bound object goes before the one the call was made on. Code without a `this` of its own
    // gets neither.
    const names = new Names(to.names, code.hasThis ? (to.self ?? self) : undefined)
    // Compared after the body has run, to learn whether anything was missed during this call or
    // the calls inside it.
    const before = this.misses
    this.#running.push(to)
    try {
      code.parameters.forEach(({ name, to: target = name, value, rest }, index) => {
        const given: Thing | undefined = rest ? { is: 'list', items: args.slice(index) } : args[index]
        // As in JavaScript, a default replaces undefined but not null. It is evaluated in the new
        // names, so it can use the parameters before it.
        const isLeftOut = !given || (given.is === 'plain' && given.value === undefined)
        this.#bind(
          target,
          isLeftOut && value ? this.evaluate(value, names) : (given ?? plain(undefined)),
          names,
        )
      })
      const given = this.#execute(code.body, names) ?? plain(undefined)
      // If something was missed on the way, an empty result is put down to the anonymous request;
      // otherwise it is an ordinary value.
      return before === this.misses ? given : withoutSign(given)
    } finally {
      this.#running.pop()
    }
  }

  make(to: Thing, args: Thing[]): Thing {
    if (to.is === 'function') {
      const made = objectOf({})
      // An object that the function returns replaces the new one, as `new` does in JavaScript.
      const given = this.#enter({ ...to, self: made }, args)
      return given.is === 'object' ? given : made
    }
    if (to.is !== 'started') return something
    const { value } = to
    if (value.is === 'outside') return makeForeign(this, value, args)
    if (value.is !== 'type') return something
    const made: Of<'object'> = { ...objectOf({}), type: value }
    this.#fill(made, value, args)
    return made
  }

  /** Creates an instance of a class; what a base class of a package does is unknown. */
  #fill(made: Of<'object'>, type: Located<'type'>, args: Thing[]): void {
    const names = new Names(type.scope ?? type.module.scope, made)
    const maker = type.code.methods.find(({ name }) => name === 'constructor')
    const base = this.#above(type)
    // Without a constructor, the arguments go on to the base class. With one, its `super(…)` call
    // fills the base through `#callAbove`, so doing it here as well would run the base twice.
    if (!maker && base) this.#fill(made, base, args)
    // The class names a base that can't be resolved. As with `Error`, the first argument is taken
    // for its `message`.
    if (!maker && !base && type.code.bases.length > 0) made.members.set('message', args[0] ?? unknown)
    for (const { name, value, fixed } of type.code.fields)
      if (!fixed) made.members.set(name, value ? this.evaluate(value, names) : plain(undefined))
    // Comes after the fields, so that the constructor finds their initial values and can overwrite
    // them.
    if (maker) this.#enter({ is: 'function', code: maker, names, self: made }, args)
  }

  #above({ code, module }: Located<'type'>): Located<'type'> | undefined {
    for (const type of code.bases) {
      const meaning = this.tracer.meanings.of({ type, module })
      // A class that resolves to itself is skipped, since climbing from it would never end. The
      // result carries no scope, so its users fall back to that of the module.
      if (meaning.is === 'defined' && meaning.code !== code)
        return { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
    }
    return undefined
  }

  /** `super(…)`, `super.list(…)` */
  #callAbove(name: string, args: Thing[], names: Names): Thing {
    const self = names.object
    // Functions without a `this` of their own, such as arrow functions, are passed over: `super`
    // belongs to the method around them.
    const code = this.#running.findLast((one) => one.code.hasThis)?.code ?? this.#running.at(-1)!.code
    let type = self?.is === 'object' ? self.type : undefined
    // Climbs from the object's class to the one that declares the running method. If C extends B
    // and B extends A, `super.list()` in a method of B must reach A even for an object of C;
    // starting at C would call B again.
    while (type && !type.code.methods.includes(code)) type = this.#above(type)
    const base = type && this.#above(type)
    if (self?.is !== 'object') return unknown
    if (name === 'constructor') {
      if (base) this.#fill(self, base, args)
      else self.members.set('message', args[0] ?? unknown)
      return self
    }
    const method = base && this.#methodOf(base, name)
    // The method of the base runs on the same object, so what it sets is visible to the caller.
    return method ? this.#enter({ ...method, self }, args) : unknown
  }

  #methodOf(type: Located<'type'> | undefined, name: string): Of<'function'> | undefined {
    // The nearest class wins, so an override hides the method of its base. The depth limit ends
    // the climb if base classes form a ring.
    for (let one = type, depth = 0; one && depth < deepest; one = this.#above(one), depth++) {
      const code = one.code.methods.find((method) => method.name === name && !method.fixed)
      if (code) return { is: 'function', code, names: new Names(one.scope ?? one.module.scope) }
    }
    return undefined
  }

  /**
   * What is absent matters here: undefined settles a test, while `unknown` leaves it open. So
   * undefined is given only where the value is known completely, and an absence caused by the
   * anonymous request keeps its mark.
   */
  member(of: Thing, name: string): Thing {
    switch (of.is) {
      case 'plain':
        // `session.user.id` stays missing when `user` is. `result.error` becomes unknown instead,
        // because a failed lookup may well fill it.
        if (of.isMissed && of.value === undefined) return tellsOfError.test(name) ? unknown : of
        if (typeof of.value === 'string') return name === 'length' ? plain(of.value.length) : unknown
        return plain(undefined)
      case 'object': {
        const own = of.members.get(name) ?? of.reads?.(name)
        if (own) return own
        const method = this.#methodOf(of.type, name)
        // A computed member runs as soon as it is read; a method is only bound to its object and
        // runs when called.
        if (method?.code.computed) return this.#enter({ ...method, self: of }, [])
        if (method) return { ...method, self: of }
        // A class may have members that nobody sees, and `...` marks a spread of unknown content.
        // Only without both is an absent name surely undefined.
        return of.type || of.members.has('...') ? unknown : plain(undefined)
      }
      case 'list':
        // An index past the end, or a name that isn't a number, gives `unknown`, unlike taking a
        // list apart, where the end gives undefined.
        return name === 'length' ? plain(of.items.length) : (of.items[Number(name)] ?? unknown)
      case 'started':
        return this.#put.get(of.value)?.get(name) ?? this.#ofStarted(of.value, name)
      default:
        return unknown
    }
  }

  #ofStarted(value: Value, name: string): Thing {
    // Asked first, because a literal that lists its members completely settles the question
    // without a look into the program.
    if (value.is === 'object' && !value.members.has(name) && this.#isWhole(value)) return plain(undefined)
    const found = this.tracer.limited(200, () => this.tracer.member(value, name, this.module))
    // A function read from a value is bound to it, so that `this` works inside. A module is no
    // such object.
    if (found.is === 'function' && !found.self && value.is !== 'module')
      return started({ ...found, self: value }, true)
    return started(found, value.is === 'object')
  }

  /** `auth({ role })`, `options: Options = {}`: members that such a literal doesn't list are undefined. */
  #isWhole({ open, like, each, type }: Located<'object'>): boolean {
    // The declared type counts as well: behind a class or a foreign type there may be members that
    // the literal doesn't show.
    const meaning = type && this.tracer.meanings.of(type)
    const isClass = meaning?.is === 'defined' && meaning.code.sort === 'class'
    return !open && !like && !each && !isClass && meaning?.is !== 'foreign'
  }

  put(of: Thing, name: string, value: Thing): void {
    // Objects and lists are changed in place. A list index is capped, so `list[500] = x` lands at
    // 20, and a name that isn't a number counts as 0. Writes to other kinds of values are dropped.
    if (of.is === 'object') of.members.set(name, value)
    else if (of.is === 'list') of.items[Math.min(Number(name) || 0, mostRounds)] = value
    else if (of.is === 'started') this.#keep(of.value, name, value)
  }

  #keep(owner: unknown, name: string, value: Thing): void {
    const known = this.#put.get(owner) ?? new Map<string, Thing>()
    this.#put.set(owner, known.set(name, value))
  }

  /**
   * The order matters: names of the current blocks come first, then assignments made on this path,
   * and last what the program says. Only the last result is cached, because it doesn't depend on
   * the path.
   */
  #named(name: string, names: Names): Thing {
    const own = names.find(name)
    if (own) return own
    if (name === 'this') return names.object ?? this.#thisOf(names.scope)
    if (name === 'undefined') return plain(undefined)
    const { scope } = names
    // Assignments are filed under the declaring scope, so a value set in one function is found
    // from another.
    const kept = this.#put.get(ownerOf(name, scope))?.get(name)
    if (kept) return kept
    const known = meanings.get(scope) ?? new Map<string, Value>()
    meanings.set(scope, known)
    const value =
      known.get(name) ?? this.tracer.limited(200, () => this.tracer.evaluate({ is: 'name', name }, scope))
    known.set(name, value)
    return started(value, !scope.find(name) || scope.isFixed(name) || scope.isGiven(name))
  }

  #thisOf(scope: Scope): Thing {
    return scope.object ? started(scope.object, true) : unknown
  }

  #bind(to: Pattern, value: Thing, names: Names): void {
    if (typeof to === 'string') {
      // An empty name binds nothing.
      if (to) names.own.set(to, value)
    } else if ('items' in to) {
      to.items.forEach((one, index) => {
        // A gap as in `[, token]` skips its item, but the index still counts it.
        if (!one) return
        const isRest = to.rest && index === to.items.length - 1
        const rest =
          value.is === 'list' ? ({ is: 'list', items: value.items.slice(index) } as const) : unknown
        this.#bind(one, isRest ? rest : this.#itemOf(value, index), names)
      })
    } else {
      for (const { key, to: inner, value: usual } of to.fields) {
        const found = this.member(value, key)
        const isLeftOut = found.is === 'plain' && found.value === undefined
        // The default applies to members that are undefined, which includes missing ones: `{ role
        // = 'guest' }` gives `guest` to an anonymous request.
        this.#bind(inner, isLeftOut && usual ? this.evaluate(usual, names) : found, names)
      }
      if (to.rest) names.own.set(to.rest, value)
    }
  }

  /**
   * A missing value has missing items, so `const [, token] = parts` keeps the reason why there is
   * no token. Past the end of a known list, an item is undefined.
   */
  #itemOf(value: Thing, index: number): Thing {
    if (value.is === 'list') return value.items[index] ?? plain(undefined)
    if (isMissing(value)) return value
    return unknown
  }

  /** The returned value, if these statements return. */
  #execute(body: readonly Statement[], names: Names): Thing | undefined {
    // Functions are declared before the first statement runs, because JavaScript lets code call
    // them above their declaration.
    for (const one of body) {
      if (one.is === 'function') names.own.set(one.code.name, { is: 'function', code: one.code, names })
    }
    for (const [at, one] of body.entries()) {
      // A `try` shows only by the block after it, which has `catches`. The loop still reaches that
      // handler block afterwards, and `#step` skips it.
      const isCaught =
        body[at + 1]?.is === 'block' && (body[at + 1] as { catches?: string }).catches !== undefined
      const given =
        isCaught && one.is === 'block' ? this.#attempt(one, body[at + 1]!, names) : this.#step(one, names)
      if (given) return given
    }
    return undefined
  }

  #attempt(one: Statement & { is: 'block' }, handler: Statement, names: Names): Thing | undefined {
    this.#attempts++
    try {
      return this.#execute(one.body, new Names(names))
    } catch (error) {
      // Only errors thrown by the script go to its handler. `End` and `NextRound` steer the walk
      // itself and have to pass through.
      if (!(error instanceof Thrown) || handler.is !== 'block') throw error
      const inner = new Names(names)
      // An error that is empty or undecided is replaced by `something` before the handler gets to
      // test it.
      if (handler.catches) inner.own.set(handler.catches, truthOf(error.error) ? error.error : something)
      return this.#execute(handler.body, inner)
    } finally {
      this.#attempts--
    }
  }

  #step(one: Statement, names: Names): Thing | undefined {
    // Statements and expressions share this count across calls, so long loops and deep recursion
    // use up the same budget. The path then ends as open.
    if (++this.steps > mostSteps) throw new End('open')
    switch (one.is) {
      case 'let':
        this.#bind(one.to, one.value ? this.evaluate(one.value, names) : plain(undefined), names)
        return undefined
      case 'set':
        this.#assign(one.to, this.evaluate(one.value, names), names)
        return undefined
      case 'do':
        this.#do(one.value, names)
        return undefined
      case 'return':
        return one.value ? this.evaluate(one.value, names) : plain(undefined)
      case 'throw':
        // A throw without a value stands for leaving the current round of a loop, and `#each`
        // catches it.
        throw one.value ? new Thrown(this.evaluate(one.value, names)) : new NextRound()
      case 'block':
        // Handlers run only through `#attempt`. A block that may or may not run is left to
        // `choose`.
        if (one.catches !== undefined || (one.maybe && !this.choose())) return undefined
        return this.#execute(one.body, new Names(names))
      case 'ways':
        // Branches that only log, or do nothing, are skipped before their tests are evaluated, so
        // no decision is spent on them.
        if (one.ways.every(({ body }) => body.every(isLog))) return undefined
        for (const { when, body } of one.ways) {
          const test = when && this.evaluate(when, names)
          // The first branch whose test holds is taken, and one without a test always is. An
          // undecided test for lazy initialisation counts as met without asking `decide`.
          if (test && !(truthOf(test) === undefined && fillsGap(when, body)) && !this.decide(test)) {
            // The skipped branch would have set these variables for a signed-in user, so their
            // present values are marked.
            if (isMissed(test)) this.#missSets(body, names)
            continue
          }
          return this.#execute(body, new Names(names))
        }
        return undefined
      case 'each':
        return this.#each(one, names)
      case 'type': {
        const { scope } = names
        // The class keeps the scope it was declared in, so that its methods and fields find the
        // names around it.
        const value: Value = { is: 'type', code: one.code, module: scope.module, statics: new Map(), scope }
        names.own.set(one.code.name, { is: 'started', value })
        return undefined
      }
      default:
        return undefined
    }
  }

  /** `if (token) isValid = true`: it stays false because the request is anonymous. */
  #missSets(body: readonly Statement[], names: Names): void {
    for (const one of body) {
      if (one.is === 'block' || one.is === 'each') this.#missSets(one.body, names)
      else if (one.is === 'ways') for (const way of one.ways) this.#missSets(way.body, names)
      else if (one.is === 'set' && (one.to.is === 'name' || one.to.is === 'member')) {
        const isOwn = one.to.is === 'name' ? names.find(one.to.name) : true
        const now = isOwn ? this.evaluate(one.to, names) : unknown
        // Nothing is assigned but the mark: the current value stays. With `let isValid = false`, a
        // later `if (!isValid)` therefore still knows that the false comes from the anonymous
        // request. Values that aren't plain are left alone.
        if (now.is === 'plain') this.#assign(one.to, { ...now, isMissed: true }, names)
      }
    }
  }

  /** `isAllowed && next()` */
  #do(one: Expression, names: Names): void {
    if (one.is === 'choice' && one.holds) {
      const [first, ...rest] = inOrder(one)
      // The first operand is decided like the test of an `if`. The rest runs if it holds for `&&`,
      // or if it fails for `||`: `isAllowed || deny()` calls `deny` only when not allowed.
      const isMet = this.decide(this.evaluate(first!, names))
      if (isMet === (one.holds === 'all')) for (const part of rest) this.#do(part, names)
    } else this.evaluate(one, names)
  }

  #each(one: Statement & { is: 'each' }, names: Names): Thing | undefined {
    const over = this.evaluate(one.over, names)
    // An unknown collection has no items to visit. `choose` then settles between no round at all
    // and a single round with an unknown item; a missing one gets no round.
    const items = over.is === 'list' ? over.items.slice(0, mostRounds) : undefined
    if (isMissing(over) || (!items && !this.choose())) return undefined
    for (const item of items ?? [unknown]) {
      const inner = new Names(names)
      if (one.key) inner.own.set(one.key, unknown)
      this.#bind(one.to, item, inner)
      try {
        const given = this.#execute(one.body, inner)
        if (given) return given
      } catch (error) {
        // Only the signal to skip ahead ends here; other errors leave the loop.
        if (!(error instanceof NextRound)) throw error
      }
    }
    return undefined
  }

  #assign(to: Expression, value: Thing, names: Names): void {
    if (to.is === 'name') {
      // Names that no surrounding block holds belong to a scope of the program, and the assignment
      // is kept beside it for this path.
      if (!names.set(to.name, value)) this.#keep(ownerOf(to.name, names.scope), to.name, value)
    } else if (to.is === 'member') this.put(this.evaluate(to.of, names), to.name, value)
    else if (to.is === 'item') {
      const at = this.evaluate(to.at, names)
      // Without a known key, there is no telling which member changes, so nothing is stored.
      if (at.is === 'plain') this.put(this.evaluate(to.of, names), String(at.value), value)
    }
  }

  /**
   * Gives a value for each kind of expression and carries out its side effects on the way, so
   * evaluating the same expression twice may change the path. An outcome that can't be known is
   * `unknown`; absence caused by the anonymous request is passed on.
   */
  evaluate(one: Expression, names: Names): Thing {
    if (++this.steps > mostSteps) throw new End('open')
    switch (one.is) {
      case 'text':
        return plain(one.value)
      case 'constant':
        return plain(one.value)
      case 'joined': {
        const parts = one.parts.map((part) => this.evaluate(part, names))
        const said = parts.map((part) => (part.is === 'plain' ? String(part.value ?? '') : undefined))
        // `decipher.update(token) + decipher.final()`: without a token, the result is missing, too.
        if (parts.some(isMissing) && (said.includes(undefined) || parts.every(isMissing))) return missing
        return said.includes(undefined) ? something : plain(said.join(''))
      }
      case 'name':
        return this.#named(one.name, names)
      case 'member': {
        const found = this.member(this.evaluate(one.of, names), one.name)
        // A known setting is still treated as open, because another installation may have a
        // different value. A missing one keeps its mark.
        const isOpen = found.is === 'plain' && !found.isMissed && isOfSettings(one.of, names)
        return isOpen ? unknown : found
      }
      case 'item': {
        // Both parts are evaluated before either is judged, so side effects in the index aren't
        // lost.
        const [of, at] = [this.evaluate(one.of, names), this.evaluate(one.at, names)]
        if (isMissing(of)) return of
        return at.is === 'plain' ? this.member(of, String(at.value)) : unknown
      }
      case 'call':
        return this.#called(one, names)
      case 'object':
        return this.#object(one, names)
      case 'list':
        return {
          is: 'list',
          items: this.#items(
            one.items.map((value) => ({ value })),
            names,
          ),
        }
      case 'spread':
      case 'typed':
        return this.evaluate(one.of, names)
      case 'function':
        return { is: 'function', code: one.code, names }
      case 'choice':
        return this.#chosen(one, names)
      case 'same':
        return same(this.evaluate(one.left, names), this.evaluate(one.right, names), one.not === true)
      case 'not': {
        const of = this.evaluate(one.of, names)
        const holds = truthOf(of)
        if (holds === undefined) return unknown
        // The mark survives negation: `!user` is true, and still known to be so because nobody
        // signed in.
        return { ...plain(!holds), ...(of.is === 'plain' && of.isMissed && { isMissed: true }) }
      }
      case 'put': {
        const value = this.evaluate(one.value, names)
        this.#assign(one.to, value, names)
        return value
      }
      case 'called': {
        const value = this.evaluate(one.of, names)
        names.own.set(one.name, value)
        return value
      }
      case 'type':
        return started(this.tracer.evaluate(one, names.scope), true)
      case 'block': {
        const inner = new Names(names)
        for (const part of one.body) {
          // The first `give` supplies the value; the statements before it run for their effects on
          // the inner names.
          if (part.is === 'give') return this.evaluate(part.value, inner)
          this.#step(part, inner)
        }
        return unknown
      }
      case 'other': {
        if (one.parts.length === 0) return plain(undefined)
        const parts = one.parts.map((part) => this.evaluate(part, names))
        // Undefined means undecided here; false is an answer.
        const known = one.compares ? compared(one.compares, parts) : this.#isOf(parts)
        if (known !== undefined) return plain(known)
        // `token.length > 0`, `user instanceof User`
        if (one.gives === 'boolean' && parts.some(isMissing)) return { ...plain(false), isMissed: true }
        // A single operand passes its absence on, while with several the result stays unknown.
        return parts.length === 1 && isMissing(parts[0]) ? missing : unknown
      }
    }
  }

  /** `error instanceof NotFound`, for an error created on this execution path */
  #isOf([of, type]: readonly Thing[]): boolean | undefined {
    if (of?.is !== 'object' || type?.is !== 'started') return undefined
    const { value } = type
    if (value.is === 'type') {
      // Climbs from the class of the object to its bases, comparing declarations by identity, so
      // equal names in different modules don't match.
      for (let one = of.type; one; one = this.#above(one)) if (one.code === value.code) return true
      return false
    }
    const isOther = value.is === 'outside' && /\w(?:Error|Exception)$/.test(value.path)
    return isOther && !of.reads && !of.members.has('name') ? false : undefined
  }

  #items(parts: readonly Argument[], names: Names): Thing[] {
    const items: Thing[] = []
    for (const { value, spread } of parts) {
      const found = this.evaluate(value, names)
      // A spread list adds its items one by one; a spread of anything else adds nothing.
      if (!spread && value.is !== 'spread') items.push(found)
      else if (found.is === 'list') items.push(...found.items)
    }
    return items
  }

  /**
   * Entries are applied in order, so later ones overwrite earlier ones, as in JavaScript. A key
   * that isn't known is left out, though its value has been evaluated.
   */
  #object(one: Expression & { is: 'object' }, names: Names): Thing {
    const made = objectOf({})
    for (const { key, value } of one.entries) {
      const found = this.evaluate(value, names)
      const name = key && this.evaluate(key, names)
      if (name?.is === 'plain') made.members.set(String(name.value), found)
      else if (!key && found.is === 'object') spread(found, made)
      // `{ ...usual, ...handlers }`
      else if (!key && found.is === 'started' && found.value.is === 'object') {
        // Goes through `member` to include what this path has assigned. A literal that isn't
        // complete also leaves `...`, which turns absent names from undefined into unknown.
        for (const part of found.value.members.keys()) made.members.set(part, this.member(found, part))
        if (!this.#isWhole(found.value)) made.members.set('...', found)
      }
      // A spread unknown value may add any member.
      else if (!isMissing(found)) made.members.set('...', found)
    }
    return made
  }

  #chosen(one: Expression & { is: 'choice' }, names: Names): Thing {
    // Only the branch taken is evaluated, so the other one has no effects.
    if (one.when) return this.evaluate(one.of[this.decide(this.evaluate(one.when, names)) ? 0 : 1]!, names)
    let found: Thing = unknown
    for (const [index, part] of inOrder(one).entries()) {
      const next = this.evaluate(part, names)
      found = index === 0 ? next : one.holds === 'all' ? and(found, next) : or(found, next)
      const holds = truthOf(found)
      // Stops where JavaScript would: at the first false for `&&`, at the first true for `||`.
      // `false || true` goes past the false and stops at the true. An undecided operand doesn't
      // stop it, so the next one is evaluated as well.
      if (holds !== undefined && holds !== (one.holds === 'all')) return found
    }
    return found
  }

  /**
   * The order of these cases matters. `super` isn't an ordinary value, logging has to be
   * recognised before its arguments are evaluated, and methods of known strings and lists must be
   * handled before `member`, which would give `unknown` for them.
   */
  #called(one: Expression & { is: 'call' }, names: Names): Thing {
    const { to } = one
    if (to.is === 'name' && to.name === 'super')
      return this.#callAbove('constructor', this.#items(one.args, names), names)
    if (to.is !== 'member') {
      const called = this.evaluate(to, names)
      const args = this.#items(one.args, names)
      if (to.is === 'name' && to.name === 'typeof') return typeTest(args)
      return one.makes ? this.make(called, args) : this.call(called, args)
    }
    if (to.of.is === 'name' && to.of.name === 'super')
      return this.#callAbove(to.name, this.#items(one.args, names), names)
    if (isLogging(to)) return plain(undefined)
    let self: Thing
    try {
      self = this.evaluate(to.of, names)
    } catch (error) {
      if (!(error instanceof Thrown) || to.name !== 'catch') throw error
      // An error thrown while computing `load()` in `load().catch(handler)` goes to the handler,
      // whose result becomes that of the whole expression.
      return this.call(this.#items(one.args, names)[0] ?? unknown, [error.error])
    }
    const args = this.#items(one.args, names)
    const [first = unknown] = args
    if (to.name === 'catch' || to.name === 'finally') return self
    // Promises are not modelled: a value stands for what it resolves to, so `then` calls its
    // function at once. An object may have a `then` of its own and takes the usual way.
    if (to.name === 'then' && self.is !== 'object') return this.call(first, [self])
    if (self.is === 'plain' && typeof self.value === 'string') return callText(self.value, to.name, args)
    if (self.is === 'list') return callList(this, self.items, to.name, args)
    const called = this.member(self, to.name)
    if (one.makes) return this.make(called, args)
    if (called.is === 'unknown' || called.is === 'plain') {
      if (self.is === 'function' || self.is === 'native') {
        if (to.name === 'bind') return self
        // The first argument becomes `this` and the others move up; `apply` takes them from its
        // list instead.
        if (to.name === 'call') return this.call(self, args.slice(1), first)
        if (to.name === 'apply') return this.call(self, args[1]?.is === 'list' ? args[1].items : [], first)
      }
      // A missing method gives a missing result, whereas an unknown one is judged by its name as
      // foreign code.
      if (isMissing(called)) return called
      return callForeign(this, undefined, args, self, to.name)
    }
    return this.call(called, args, self)
  }
}

/** `sso.around(list)`: the wrapper may refuse a request before it calls `list`. */
const isWithinGuard = (within = ''): boolean =>
  within.split(' ').some((name) => name !== '' && !wraps.test(name) && !isHarmless(name))

/** `if (!check) { check = jwt(options) }`: lazy initialisation gives every request the same value. */
const fillsGap = (when: Expression, body: readonly Statement[]): boolean =>
  when.is === 'not' &&
  when.of.is === 'name' &&
  body.some((one) => {
    // The assignment may be a statement of its own or an expression used as one.
    const put = one.is === 'set' ? one : one.is === 'do' && one.value.is === 'put' ? one.value : undefined
    return put?.to.is === 'name' && put.to.name === (when.of as { name: string }).name
  })

/** `log.debug(…)` */
const isLogging = ({ of, name }: Expression & { is: 'member' }): boolean =>
  /^(?:log|debug|info|warn|error|trace|verbose|silly|fatal)$/.test(name) &&
  (of.is === 'name' || of.is === 'member') &&
  /log|console|winston|pino/i.test(of.name)

/** `if (isVerbose()) log.debug(…)` */
const isLog = (one: Statement): boolean =>
  one.is === 'do' &&
  one.value.is === 'call' &&
  (one.value.to.is === 'member'
    ? isLogging(one.value.to)
    : one.value.to.is === 'name' && one.value.to.name === 'debug')

/** `if (header) return { token: header }; return { token: undefined }`: the token is missing because the header is. */
function withoutSign(given: Thing): Thing {
  // Only empty results get the mark. A result that is set, or an instance of a class, stays as it
  // is, while a plain object is changed in place, member by member.
  if (given.is === 'plain' && !given.value) return { ...given, isMissed: true }
  if (given.is === 'object' && !given.type)
    for (const [name, part] of given.members)
      if (part.is === 'plain' && !part.value) given.members.set(name, { ...part, isMissed: true })
  return given
}

/** `{ ...request.query, page: 1 }` */
function spread({ members, reads }: Of<'object'>, into: Of<'object'>): void {
  for (const [name, part] of members) into.members.set(name, part)
  // Held in a constant because `into.reads` is replaced next, and the new function would otherwise
  // call itself. The later spread is asked first, so in `{ ...a, ...b }` a member that `b` has
  // wins.
  const before = into.reads
  if (reads) into.reads = (name) => reads(name) ?? before?.(name)
}

/** The operands in the order in which JavaScript evaluates them. */
const inOrder = (one: Expression & { is: 'choice' }): readonly Expression[] =>
  one.holds === 'all' ? one.of.toReversed() : one.of

/** Whether this reads a setting; a parameter is none: `routeConfig.allowsAdmins` */
const isOfSettings = (one: Expression, names: Names): boolean =>
  one.is === 'name'
    ? isSetting.test(one.name) && !names.find(one.name) && !names.scope.isGiven(one.name)
    : one.is === 'member' && (isSetting.test(one.name) || isOfSettings(one.of, names))

/** The scope that declares a name; without one, that of the module. */
function ownerOf(name: string, scope: Scope): Scope {
  // The nearest declaration wins, so an inner variable hides an outer one of the same name.
  // Reading and assigning must both use this, or they would look under different owners.
  for (let one: Scope | undefined = scope; one; one = one.parent) if (one.names.has(name)) return one
  return scope.module.scope
}
