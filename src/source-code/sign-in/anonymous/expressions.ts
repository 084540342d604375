/*
 * Works out what each expression of a followed request handler gives when the request carries no
 * credentials. The outer method hands an expression to a switch over its kind, then lets settings,
 * language rules and values made at the program's start refine what stayed open. Operands go back
 * through the shared way, which holds the state of the path: whether it is within a try, what it
 * has assigned and which tests it has settled. Names are looked up among local variables first and
 * in the tracer's view of the whole program last. A throw of the followed code travels as a
 * Thrown, which `catch` calls and some choices intercept, while an End passes through untouched.
 */
import type { Argument, Expression, Type } from '../../code'
import { hasOwnNames } from '../../program/members'
import { oneOf, plainTextOf, Scope, typedIn, type Value } from '../../program/values'
import { Thrown } from './ends'
import { callForeign, errorOf } from './foreign'
import { isConstant, type Members } from './members'
import { and, compared, not, or, same } from './operators'
import { wordsIn } from './responses'
import { callList, callMissing, callText, isAmong } from './texts'
import {
  decided,
  type Given,
  isMissed,
  isMissing,
  missing,
  Names,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  unknown,
} from './things'
import type { Way } from './way'

/** Names of settings, which each installation may change. */
const isSetting = /config|settings?$|^env$|flags|features/i

/**
 * Kinds of expression that may read a setting or a value made at the start. The result of any
 * other kind stands as the switch gave it.
 */
const readsSetting = /^(?:name|member|item|call)$/

/** How methods call the class that they are of. */
const isOwnType = /^(?:self|Self|static)$/

/** Caches what the names of each scope evaluate to. */
const meanings = new WeakMap<Scope, Map<string, Value>>()

/** Caches what calls evaluate to. */
const started = new WeakMap<Call, Value>()

type Call = Extract<Expression, { is: 'call' }>

/** What an expression says, wherever it stands. */
export function asWritten(one: Expression): string {
  // Two expressions of the same structure give the same text, so one test can be recognised where
  // it stands again as another object. Serializing is costly for deep trees, hence the cache by
  // object.
  const known = texts.get(one) ?? JSON.stringify(one)
  texts.set(one, known)
  return known
}
const texts = new WeakMap<Expression, string>()

/** `read[Order](r)`: what the names of a function's types stand for. */
function withTypes(to: Thing, types: readonly Type[] | undefined, names: Names): Thing {
  // A function declared within a followed function stays as it is: its surroundings are Names of
  // this path, not a Scope that a new one could extend.
  if (!types || to.is !== 'function' || !to.code.types || to.names.around instanceof Names) return to
  // A scope of its own for each call keeps the types of one call from reaching the next, since the
  // function's code object is shared.
  const scope = new Scope(to.names.around.module, to.names.around)
  // The caller wrote the types, so they are looked up in the caller's scope: for `read[Order](r)`
  // and a declared type `T`, `T` means the caller's `Order` inside the function.
  for (const [at, name] of to.code.types.entries())
    if (types[at]) scope.mean(name, typedIn(names.scope, types[at]))
  // A copy, because the function that was passed in may be called again with other types.
  return { ...to, names: new Names(scope) }
}

/** Evaluates expressions on one execution path. */
export class Expressions {
  constructor(
    private readonly way: Way,
    private readonly members: Members,
  ) {}

  evaluate(one: Expression, names: Names): Thing {
    // Kept from before the evaluation, since evaluating the operands may change the flag on the
    // shared way.
    const { isRouteAsked } = this.way
    const found = this.#valueOf(one, names)
    // `request.method === 'OPTIONS'` is known, so no later test hangs on it.
    if (found.is === 'plain' && typeof found.value === 'boolean') this.way.isRouteAsked = isRouteAsked
    // Plain values end here, so nothing below can replace a value that is already known.
    if (found.is === 'plain' || !readsSetting.test(one.is)) return found
    if (one.is === 'member' && this.way.settled.size > 0 && this.way.settled.has(asWritten(one)))
      return something
    // The language is asked even if something was found, and its answer wins. The comparison is by
    // identity: an unknown that carries words in `says` is another object than `unknown` and is
    // returned with its words.
    const setting = this.way.language.setting?.(this.way, one, names)
    if (setting || found !== unknown) return setting ?? found
    if (one.is === 'call' && isOfStart(one, names)) return this.#started(one, names.scope)
    // `cookies.get(settings.SESSION_COOKIE)`: its name says something, too.
    return 'name' in one && isConstant.test(one.name) ? { is: 'unknown', says: one.name } : found
  }

  #itemOf(of: Thing, at: Thing, said: Expression, names: Names): Thing {
    // `order['size']` is read just as `order.size`, and a numeric index becomes text: 0 reads the
    // member '0'.
    if (at.is === 'plain') return this.way.member(of, String(at.value))
    // An index that isn't plain is worth following only into an object that answers reads by name,
    // such as cookies or a session. Elsewhere nothing can be said.
    if (of.is !== 'object' || !of.reads) return unknown
    // `session[settings.MEMBER_KEY]`
    if (at.is === 'unknown' && at.says !== undefined) return this.way.member(of, at.says)
    // `cookies[config.cookieName]`: its value, or else the name of the setting, says whether it is about people.
    if (said.is !== 'member' || this.way.module.language !== 'javascript') return unknown
    // If the tracer finds the text 'sid' for `config.cookieName`, the cookie 'sid' is read. If it
    // finds none, the cookie is read under 'cookieName', and the way is told that this name came
    // from a setting.
    const name = plainTextOf(this.way.tracer.evaluate(said, names.scope))
    const found = this.way.member(of, name ?? said.name)
    if (name === undefined) this.way.takeNameFrom(said.name)
    return found
  }

  /** `plugins.get(settings.SIGN_IN)`: what the program has made at its start says more than this path. */
  #started(one: Call, scope: Scope): Thing {
    const { tracer } = this.way
    // The limit of 1000 steps keeps one call from using up the tracer. The result is cached by the
    // call expression, so following the same code on another path costs nothing.
    const known = started.get(one) ?? tracer.limited(1000, () => tracer.evaluate(one, scope))
    started.set(one, known)
    const value = oneOf(known)
    // Instances and objects have members that can be followed further; any other outcome counts as
    // unknown.
    return /^(?:instance|object)$/.test(value.is) ? this.way.started(value, false) : unknown
  }

  #valueOf(one: Expression, names: Names): Thing {
    switch (one.is) {
      case 'text':
      case 'constant':
        return plain(one.value)
      case 'joined': {
        const parts = one.parts.map((part) => this.way.evaluate(part, names))
        // Undefined marks a part that isn't known, which differs from a known null: the parts 'a',
        // null and 1 join to 'a1', while one unknown part prevents a plain result.
        const said = parts.map((part) => (part.is === 'plain' ? String(part.value ?? '') : undefined))
        // `decipher.update(token) + decipher.final()`: without a token, the result is missing, too.
        if (parts.some(isMissing) && (said.includes(undefined) || parts.every(isMissing))) return missing
        // A joined text exists even if a part of it is unknown, so it is marked as there, and the
        // words of its parts are kept for later judgements by name.
        return said.includes(undefined)
          ? { is: 'unknown', isThere: true, says: parts.map((part) => wordsIn(part)).join('') }
          : plain(said.join(''))
      }
      case 'name':
        return this.#named(one, names)
      case 'member': {
        const of = this.way.evaluate(one.of, names)
        if (!isIfThere(one)) this.way.needs(of)
        const found = this.way.member(of, one.name)
        // Constants of a class are no settings: `ConfigNames.TOKEN_HEADER`.
        const isOfClass = of.is === 'started' && of.value.is === 'type'
        // A plain value read from settings is dropped below: `config.debug` may be false in the
        // code and true in an installation, so both branches must stay open. A missed value is
        // kept, since it comes from the request.
        const isSaid = found.is === 'plain' && !found.isMissed && !isOfClass
        // `self.api_key`, which is empty until whoever runs the program sets it
        const isUnset = isSaid && !found.value && of.is === 'started'
        if (isUnset && this.way.language.secrets?.test(one.name)) return unknown
        return isSaid && isOfSettings(one.of, names) ? unknown : found
      }
      case 'item': {
        const [of, at] = [this.way.evaluate(one.of, names), this.way.evaluate(one.at, names)]
        // Object and index are both evaluated before this, so effects of the index happen even if
        // the object is missing. The missing value itself is handed on, with whatever it carries.
        if (isMissing(of)) return of
        // `users[token]`
        if (isMissing(at)) return at
        const found = this.#itemOf(of, at, one.at, names)
        const isNone = found.is === 'plain' && found.value === undefined
        const isLeftOut = this.way.incomplete !== undefined && isMissing(found)
        const mayFail = this.way.isPrepared || isLeftOut
        // Failing on an absent key is a matter of Python, and it is followed just within a
        // prepared stretch or where the way is incomplete and the value is missing. Otherwise the
        // absent value is returned.
        if (!isNone || !mayFail || this.way.module.language !== 'python') return found
        // `try: user = session['user']`, `try: action = names[action]`, `order['size']` that wasn't sent
        if (isMissing(found)) this.way.miss()
        throw new Thrown(errorOf('KeyError', []))
      }
      case 'call': {
        // The call comes before the variables lent to it are changed, because its result decides
        // what they hold afterwards.
        const found = this.#called(one, names)
        if (!this.way.language.hasZeros) {
          if (this.way.module.language === 'csharp') this.#giveOut(one.args, found, names)
          return found
        }
        this.#fill(one.args, found, names)
        // `config.Get("admin").String()`, which is empty until whoever runs the program sets it
        const isUnset = found.is === 'plain' && !found.isMissed && !found.value
        return isUnset && isFoundInSettings(one, names) ? unknown : found
      }
      case 'object':
        return this.#object(one, names)
      case 'list':
        return {
          is: 'list',
          items: this.#given(
            one.items.map((value) => ({ value })),
            names,
          ),
        }
      // Gives the operand itself. Unfolding it is left to the code that collects arguments and
      // object entries.
      case 'spread':
        return this.way.evaluate(one.of, names)
      case 'typed': {
        const found = this.way.evaluate(one.of, names)
        return this.way.language.ofType?.(this.way, found, one.type, names.scope) ?? found
      }
      case 'function':
        // The function keeps the names of this path, so it sees variables as they are when it is
        // called later.
        return { is: 'function', code: one.code, names }
      case 'choice':
        return this.#chosen(one, names)
      case 'same':
        // `core.App == nil` gives false and `core.App != nil` gives true, without comparing
        // anything.
        if (this.way.language.hasZeros && this.#isStarted(one, names)) return plain(one.not === true)
        return this.#same(this.way.evaluate(one.left, names), this.way.evaluate(one.right, names), one.not)
      case 'not':
        return not(this.way, this.way.evaluate(one.of, names))
      case 'put': {
        const value = this.way.evaluate(one.value, names)
        // Assigned before it is returned, so in `a = b = load()` the inner assignment has taken
        // effect when the outer one gets the value.
        this.way.assign(one.to, value, names)
        return value
      }
      case 'called': {
        const value = this.way.evaluate(one.of, names)
        names.own.set(one.name, value)
        return value
      }
      case 'type':
        return this.way.started(this.way.tracer.evaluate(one, names.scope), true)
      case 'block':
        return this.way.block(one, names)
      case 'other': {
        // Without parts there is nothing to judge: an expression said to give something is
        // unknown, and any other gives undefined.
        if (one.parts.length === 0) return one.gives ? unknown : plain(undefined)
        // All parts are evaluated before any test below, so a part that throws does so whatever
        // the others hold.
        const parts = one.parts.map((part) => this.way.evaluate(part, names))
        const [left, right] = parts
        // `user, ok := found.(User)`
        if (one.isThere) return existence(parts[0]!)
        if (one.isIn && left && right?.is === 'list') return isAmong(left, right.items)
        // `if name not in request.args`
        const held = one.isIn && left && right?.is === 'object' ? { args: [left], self: right } : undefined
        // Membership in an object is put to the language as a call of `has` with the object as its
        // receiver. If the language has no answer, the general tests below go on.
        const isHeld = held && this.way.language.call(this.way, { to: undefined, path: 'has', ...held })
        if (isHeld) return isHeld
        const known = one.compares ? compared(one.compares, parts) : this.way.isOf(left, right)
        const hasZeros = this.way.language.hasZeros || this.way.incomplete
        // Where zero values stand in for absent ones, or the way is incomplete, a comparison with
        // a missed part is given as decided instead of plain, which keeps it apart from one
        // between ordinary constants.
        if (known !== undefined) return hasZeros && parts.some(isMissed) ? decided(known) : plain(known)
        // `'id' in order`
        if (one.gives === 'boolean' && parts.length === 1 && left?.is === 'plain') return left
        // `token.length > 0`, `user instanceof User`
        if (one.gives === 'boolean' && parts.some(isMissing)) return decided(false)
        return parts.length === 1 && isMissing(parts[0]) ? missing : unknown
      }
    }
  }

  #named({ name, isFunction }: Extract<Expression, { is: 'name' }>, names: Names): Thing {
    const { scope } = names
    // A name that stands for a function skips the local variables, so a variable of the same name
    // can't hide it.
    const own = isFunction ? undefined : names.find(name)
    if (own) return own
    if (name === 'this')
      return names.object ?? (scope.object ? this.way.started(scope.object, true) : unknown)
    if (name === 'undefined') return plain(undefined)
    const declared = hasOwnNames(scope.module) ? this.members.declared(names.object, name) : undefined
    if (declared) return declared
    // `self::make()`
    const type = isOwnType.test(name) ? this.members.typeOf(names.object) : undefined
    // Outside JavaScript, `self` or `static` in a method stands for the class of the current
    // object, so its static members can be read from it.
    if (type && type.module.language !== 'javascript') return { is: 'started', value: type }
    const kept = this.members.kept(ownerOf(name, scope), name)
    if (kept) return kept
    const { tracer, language } = this.way
    const known = meanings.get(scope) ?? new Map<string, Value>()
    meanings.set(scope, known)
    // The brackets keep a function and a variable of one name apart in the cache: `user()` and
    // `user` have entries of their own.
    const key = isFunction ? `${name}()` : name
    const value =
      known.get(key) ??
      tracer.limited(200, () =>
        tracer.evaluate({ is: 'name', name, ...(isFunction && { isFunction }) }, scope),
      )
    known.set(key, value)
    const isSettled = (home: Scope) => home.isFixed(name) || home.isGiven(name)
    // Of other files of a package, only constants stay as they are: `var client *Client`.
    const home =
      language.hasZeros && !scope.find(name) ? tracer.names.holding(scope.module, name)?.scope : undefined
    // Says whether the traced value can be relied on. A name that no scope declares counts as
    // fixed, and so does one written like a constant; a variable that may be reassigned does not.
    const isFixed = home ? isSettled(home) : !scope.find(name) || isSettled(scope) || isConstant.test(name)
    // Programs in Go and Python can't say that a list stays as it is declared.
    const isSaid =
      (value.is === 'list' && scope.module.language === 'python') ||
      (language.hasZeros === true && (value.is === 'list' || value.is === 'text'))
    const found = this.way.started(value, isFixed || isSaid)
    return language.named?.(this.way, name, found !== unknown) ?? found
  }

  /** `core.App == nil`: what a package of Go keeps for all requests is there by the time that any comes. */
  #same(left: Thing, right: Thing, isNot = false): Thing {
    // The language may know that two things differ before their values are compared: `==` then
    // gives false and `!=` gives true.
    const isOther = this.way.language.differ?.(left, right)
    return isOther ? decided(isNot) : same(this.way, left, right, isNot)
  }

  #isStarted({ left, right }: Extract<Expression, { is: 'same' }>, names: Names): boolean {
    // The pattern is narrow on purpose of the rule: a member directly on a name, compared with
    // null on the right. Anything else goes through the ordinary comparison.
    if (right.is !== 'constant' || right.value !== null || left.is !== 'member' || left.of.is !== 'name')
      return false
    const of = this.way.evaluate(left.of, names)
    // Names with `err` in them are left out, since an error kept by a package is normally nil:
    // `core.LastErr == nil` must not become false.
    return of.is === 'started' && of.value.is === 'module' && !/err/i.test(left.name)
  }

  /** Arguments, or the items of a list. */
  #given(parts: readonly Argument[], names: Names): Given {
    const items: Given = []
    const named = new Map<string, Thing>()
    for (const { value, spread, name } of parts) {
      // Evaluated in written order. With b and c in a list, `f(a, *[b, c], d=e)` gives the items
      // a, b, c and the named argument d; a spread of an unknown thing adds nothing.
      const found = this.way.evaluate(value, names)
      if (name) named.set(name, found)
      else if (!spread && value.is !== 'spread') items.push(found)
      else if (found.is === 'list') items.push(...found.items)
      // `**options`
      else if (found.is === 'object') for (const [key, part] of found.members) named.set(key, part)
    }
    // Set just when there are named arguments, so readers must allow for `named` being undefined.
    if (named.size > 0) items.named = named
    return items
  }

  #object(one: Extract<Expression, { is: 'object' }>, names: Names): Thing {
    const made = objectOf({})
    for (const { key, value } of one.entries) {
      const found = this.way.evaluate(value, names)
      const name = key && this.way.evaluate(key, names)
      // Later entries replace earlier ones of the same name. An entry whose computed key isn't
      // plain falls to the last branch, where a value that isn't missing is kept under '...', as
      // it may be any member.
      if (name?.is === 'plain') made.members.set(String(name.value), found)
      else if (!key && found.is === 'object') spread(found, made)
      // `{ ...usual, ...handlers }`
      else if (!key && found.is === 'started' && found.value.is === 'object') {
        // Each member is read through the way, so it is resolved like an ordinary access. If the
        // object isn't wholly known, it is also kept under '...' for names that weren't listed.
        for (const part of found.value.members.keys()) made.members.set(part, this.way.member(found, part))
        if (!this.members.isWhole(found.value)) made.members.set('...', found)
      }
      // A spread unknown value may add any member.
      else if (!isMissing(found)) made.members.set('...', found)
    }
    return (one.type && this.way.language.ofType?.(this.way, made, one.type, names.scope)) ?? made
  }

  #chosen(one: Extract<Expression, { is: 'choice' }>, names: Names): Thing {
    const { way } = this
    if (one.when) {
      const test = way.evaluate(one.when, names)
      // The branch not taken is never evaluated, so neither its effects nor its throws touch this
      // path.
      const chosen = way.evaluate(one.of[way.decide(test, one) ? 0 : 1]!, names)
      // `header.startsWith('Bearer ') ? header.slice(7) : ''`
      const isNone = chosen.is === 'plain' && !chosen.value && isMissed(test)
      // An empty result that was chosen because of a missed value counts as missed itself;
      // otherwise '' would look like an ordinary constant of the program.
      return isNone ? { ...chosen, isMissed: true } : chosen
    }
    let found: Thing = unknown
    for (const [index, part] of inOrder(one).entries()) {
      // `isNew && name.trim()` fails on some paths alone.
      const isSure = one.holds && (!way.incomplete || index === 0 || way.truthOf(found) !== undefined)
      // An operand that is certain to be reached may throw for good. One that hangs on an
      // undecided operand, or an arm of a match, is merely tried.
      const next = isSure ? way.evaluate(part, names) : this.#tried(part, names)
      // Nobody got there: what stands before it says enough.
      if (!next && one.holds && index > 0) return decided(one.holds === 'any')
      // An arm of a match that throws is left out, and the others are still combined.
      if (!next) continue
      found = index === 0 ? next : one.holds === 'all' ? and(way, found, next) : or(way, found, next)
      const holds = way.truthOf(found)
      // Short circuit: a false operand ends `all` and a true one ends `any`, and later operands
      // aren't evaluated. An undecided operand lets the loop go on.
      if (holds !== undefined && holds !== (one.holds === 'all')) return found
    }
    return found
  }

  /** `match ($sort) { 'new' => …, default => throw new NotSorted() }` throws on some paths alone. */
  #tried(one: Expression, names: Names): Thing | undefined {
    try {
      return this.way.evaluate(one, names)
    } catch (error) {
      // The path chooses for this expression whether the throw happens: if so, it goes on, and if
      // not, the operand counts as not reached. An End isn't a Thrown and always goes on.
      if (!(error instanceof Thrown) || this.way.choose(one)) throw error
      return undefined
    }
  }

  #called(one: Call, names: Names): Thing {
    const { way } = this
    const { to } = one
    // Evaluated where it is called, not here, so arguments come after the receiver, as in the
    // running program. A logging call returns before that, and its arguments are never read.
    const given = () => this.#given(one.args, names)
    // `super()` of Python is the object itself.
    if (this.#isAbove(to))
      return way.module.language === 'python'
        ? (names.object ?? unknown)
        : way.callAbove('constructor', given(), names)
    if (to.is !== 'member') {
      const called = withTypes(way.evaluate(to, names), one.types, names)
      const args = given()
      return one.makes ? way.make(called, args) : way.call(called, args)
    }
    // PHP calls it `parent::__construct()`.
    const name = to.name === '__construct' ? 'constructor' : to.name
    if (this.#isAbove(to.of)) return way.callAbove(name, given(), names)
    if (isLogging(to)) return plain(undefined)
    let self: Thing
    try {
      // In `load().then(use).catch(report)`, a throw of `load` leaves the call of `then` and is
      // caught here at `catch`, which runs `report` with the error.
      self = way.evaluate(to.of, names)
    } catch (error) {
      if (!(error instanceof Thrown) || to.name !== 'catch') throw error
      return way.call(given()[0] ?? unknown, [error.error])
    }
    // Checked before the arguments are evaluated, because a missing receiver may end the path
    // first.
    if (!isIfThere(to)) way.needs(self)
    const args = given()
    const [first = unknown] = args
    // Nothing was thrown if this is reached, so the handler of `catch` doesn't run and the value
    // passes through.
    if (/^(?:catch|finally|ConfigureAwait)$/.test(to.name)) return self
    // Promises aren't modelled: the callback gets the value at once. An object may have a `then`
    // of its own, so it takes the ordinary route.
    if (to.name === 'then' && self.is !== 'object') return way.call(first, [self])
    const told = self.is === 'plain' ? self.tells?.(to.name, args) : undefined
    if (told) return told
    if (self.is === 'plain' && typeof self.value === 'string')
      return self.isMissed && self.value === ''
        ? callMissing(self, to.name, args)
        : callText(self.value, to.name, args)
    if (self.is === 'list') return callList(way, self.items, to.name, args)
    // `roles?.includes('visitor')`
    const isNothing = self.is === 'plain' && (self.value ?? undefined) === undefined && !self.isMissed
    if (isNothing && way.module.language === 'javascript') return self
    const lacking =
      isMissing(self) && !isIfThere(to) ? way.language.lacking?.(way, to.name, args, self) : undefined
    if (lacking) return lacking
    const found = way.member(self, to.name)
    // `$this->isLoggedIn()` is something else than `$this->isLoggedIn`.
    const isField = found.is === 'started' && found.value.is === 'instance'
    // A field that holds an instance may share its name with a method. The call means the method,
    // so that is looked up in the receiver's type and bound to the receiver.
    const method = isField ? this.members.methodOf(this.members.typeOf(self), to.name) : undefined
    const called = withTypes(method ? { ...method, self } : found, one.types, names)
    if (one.makes) return way.make(called, args)
    if (called.is === 'unknown' || called.is === 'plain') {
      // `handler.call(context, a, b)` calls the handler with a and b and with `context` as its
      // receiver. `apply` takes its arguments from a list and passes none if that isn't known.
      if (self.is === 'function' || self.is === 'native') {
        if (to.name === 'bind') return self
        if (to.name === 'call') return way.call(self, args.slice(1), first)
        if (to.name === 'apply') return way.call(self, args[1]?.is === 'list' ? args[1].items : [], first)
      }
      if (isMissing(called)) return called
      // The method has no code to follow, so its name, receiver and arguments must say what it
      // does.
      return callForeign(way, undefined, args, self, to.name)
    }
    return way.call(called, args, self)
  }

  /** `headers.TryGetValue("X-Key", out var key)` has nothing to give where it finds nothing. */
  #giveOut(args: readonly Argument[], found: Thing, names: Names): void {
    const isNone = found.is === 'plain' && found.isMissed && !found.value
    for (const { value } of args) {
      if (value.is !== 'name' || !value.isLent) continue
      const given = isNone ? missing : unknown
      // An existing variable is changed where it lives; a name not yet there is declared among
      // those of the current function.
      if (!names.set(value.name, given)) names.own.set(value.name, given)
    }
  }

  /** `db.Scan(&count)`: it isn't empty any more. */
  #fill(args: readonly Argument[], found: Thing, names: Names): void {
    for (const { value } of args) {
      if ((value.is !== 'name' && value.is !== 'member') || !value.isLent) continue
      const now = this.way.evaluate(value, names)
      // Plain values and empty lists are taken to be placeholders that the call fills. An object
      // or a list with items stays, since what is known of it would be lost.
      const isEmpty = now.is === 'plain' || (now.is === 'list' && now.items.length === 0)
      if (isEmpty) this.way.assign(value, isMissing(found) ? missing : unknown, names)
    }
  }

  /** `super`, `parent`, and `super()` of Python */
  #isAbove(one: Expression): boolean {
    const { above } = this.way.language
    // Python writes `super().save()`, so there the call of `super` stands for the object above,
    // not just the bare name.
    if (one.is === 'call') return this.way.module.language === 'python' && this.#isAbove(one.to)
    return above !== undefined && one.is === 'name' && one.name === above
  }
}

/** `request.user?.groups.first` */
const isIfThere = (one: Expression): boolean =>
  one.is === 'member'
    ? one.isIfThere === true || isIfThere(one.of)
    : (one.is === 'call' && isIfThere(one.to)) || (one.is === 'item' && isIfThere(one.of))

const existence = (one: Thing): Thing => {
  // Zero and '' exist; undefined and null don't. An unknown value stays unknown unless it is
  // marked as there, and every other kind of thing counts as there.
  if (isMissing(one)) return decided(false)
  if (one.is === 'plain') return plain(one.value !== undefined && one.value !== null)
  return one.is === 'unknown' && !one.isThere ? unknown : plain(true)
}

/** Whether an expression has no variables of a function that is followed. */
function isOfStart(one: Expression, names: Names): boolean {
  // A local variable or `this` may differ between requests, so either one rules the expression
  // out: `plugins.get(id)` with a local `id` isn't settled at the start.
  if (one.is === 'name') return one.name !== 'this' && !names.find(one.name)
  if (one.is === 'member') return isOfStart(one.of, names)
  if (one.is === 'call')
    return isOfStart(one.to, names) && one.args.every(({ value }) => isOfStart(value, names))
  return one.is === 'text' || one.is === 'constant'
}

/**
 * Anchored at both ends: `Warnf` and `infow` match, but `login` doesn't.
 */
const logs = /^(?:log|debug|info|notice|warn(?:ing)?|error|critical|trace|verbose|silly|fatal)(?:f|w|ln)?$/i

/** `log.debug(…)`, `log.Warnf(…)` */
export const isLogging = ({ of, name }: Extract<Expression, { is: 'member' }>): boolean =>
  logs.test(name) && (of.is === 'name' || of.is === 'member') && /log|console|winston|pino/i.test(of.name)

/** `{ ...request.query, page: 1 }` */
function spread({ members, reads }: Of<'object'>, into: Of<'object'>): void {
  for (const [name, part] of members) into.members.set(name, part)
  // Reads are chained: the object spread last is asked first, and the earlier one answers just for
  // names that it doesn't have.
  const before = into.reads
  if (reads) into.reads = (name) => reads(name) ?? before?.(name)
}

/** The operands in the order in which programs evaluate them. */
export const inOrder = (one: Extract<Expression, { is: 'choice' }>): readonly Expression[] =>
  one.holds === 'all' ? one.of.toReversed() : one.of

/** Whether this reads a setting; a parameter is none: `routeConfig.allowsAdmins` */
export const isOfSettings = (one: Expression, names: Names): boolean =>
  one.is === 'name'
    ? isSetting.test(one.name) &&
      (names.find(one.name) ? names.isFound(one.name) : !names.scope.isGiven(one.name))
    : one.is === 'member' && !saysOfRoute(one) && (isSetting.test(one.name) || isOfSettings(one.of, names))

/**
 * Follows a chain of calls back to its first receiver: `config.Get("admin").String()` leads to
 * `config.Get`, and from there to `config`.
 */
const isFoundInSettings = ({ to }: Call, names: Names): boolean =>
  to.is === 'member' && (to.of.is === 'call' ? isFoundInSettings(to.of, names) : isOfSettings(to.of, names))

/** `request.routeOptions.config`: the program says it beside the route. */
const saysOfRoute = ({ of, name }: Extract<Expression, { is: 'member' }>): boolean =>
  name === 'config' && of.is === 'member' && /^(?:routeOptions|context)$/.test(of.name)

/** The scope that declares a name; without one, that of the module. */
export function ownerOf(name: string, scope: Scope): Scope {
  // Goes outwards from the innermost scope, so a local declaration hides one of the module.
  for (let one: Scope | undefined = scope; one; one = one.parent) if (one.names.has(name)) return one
  return scope.module.scope
}
