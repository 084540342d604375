import { uniqueName } from '../../base/unique-name'
import { type Expression, named, type Statement, type Type, type TypeCode } from '../code'
import { type Assignments, isOfAnswer } from './assignments'
import { type Branches, OwnWay } from './branches'
import { entriesOf } from './builtins'
import { byStatus } from './by-status'
import { isCaught } from './caught'
import type { Contract } from './contract'
import { Decorators } from './decorators'
import { mayBeOf } from './fitting-type'
import type { Following, Frame } from './following'
import { asItIs, withStatus } from './given-back'
import { keepNames } from './kept-names'
import type { Members } from './members'
import { TakenWays } from './taken-ways'
import { noteTogether } from './together'
import {
  constant,
  hole,
  isKnown,
  keysOf,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  Scope,
  takeWhole,
  text,
  typedIn,
  unknown,
  unset,
  type Value,
} from './values'

/** More rounds of a loop than this say nothing new. */
const mostRounds = 500

/** The errors that the lines behind a `try` catch. */
function errorsAfter(body: readonly Statement[], at: number): Type[] {
  const found: Type[] = []
  for (const one of body.slice(at + 1)) {
    if (one.is !== 'block' || one.catches === undefined) break
    found.push(...(one.errors ?? []))
  }
  return found
}

/** `foreach ($request->all() as $name => $value)`, `foreach ($request->prices as $carId => $price)` */
function noteKeys(over: Value, key: string): void {
  const one = oneOf(over)
  if (one.is !== 'input') return
  const isRequest = !one.input.isPart && !one.input.holder
  if (isRequest || /(?:id|name|code|slug|locale|date)$/i.test(key)) one.input.isMap = true
}

/** Follows statements: all ways that may be taken, and each loop for the things that are known. */
export class Statements {
  readonly #ways: TakenWays
  readonly #decorators: Decorators

  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly assignments: Assignments,
    private readonly branches: Branches,
  ) {
    this.#ways = new TakenWays(tracer, branches)
    this.#decorators = new Decorators(tracer)
  }

  /** What the current function has returned so far. */
  returned: Value[] = []

  /** What the clauses behind a `try` may catch, and what the one that runs has caught. */
  #held: Value[] = []
  #caughtIn: { frame: Frame; name: string; errors: Value[] } | undefined

  /** The whole of a function. */
  enter(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    const before = [this.branches.ownDoubts, this.branches.way, this.returned] as const
    this.branches.ownDoubts = 0
    this.branches.way = new OwnWay()
    this.returned = frame.returned
    try {
      return this.execute(body, scope, frame)
    } finally {
      ;[this.branches.ownDoubts, this.branches.way, this.returned] = before
    }
  }

  /** What a file does when it is loaded surely happens, even if the import stands in a branch that may not be taken. */
  certainly(follow: () => void): void {
    const before = [this.branches.doubts, this.branches.ownDoubts] as const
    this.branches.doubts = 0
    this.branches.ownDoubts = 0
    try {
      follow()
    } finally {
      ;[this.branches.doubts, this.branches.ownDoubts] = before
    }
  }

  /** Answers whether nothing after these lines is reached. */
  execute(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    // Functions can be called above the line that defines them.
    for (const one of body) {
      if (one.is === 'function' && !scope.names.has(one.code.name) && !one.code.receiver) {
        scope.names.set(one.code.name, { is: 'function', code: one.code, scope })
      }
    }
    /** What the last `try` has thrown, for the clauses behind it. */
    let held: Value[] = []
    for (const [index, one] of body.entries()) {
      if (!this.tracer.goesOn()) {
        this.#skip(body.slice(index), scope)
        return true
      }
      try {
        const { language } = scope.module
        if (one.is === 'let' && one.value && language === 'javascript' && isOfAnswer(this.tracer, scope)) {
          const value = this.declared(one, scope)
          const answers = byStatus(value)
          // `const { status, said } = await find(id); response.status(status).json(said)`
          if (answers.length > 1) {
            const rest = body.slice(index + 1)
            return answers.map((answer) => this.#goOnWith(one, answer, rest, scope, frame)).every(Boolean)
          }
          this.#let(one, value, scope)
          continue
        }
        const isTried = one.is === 'block' && one.catches === undefined
        const caught = isTried ? errorsAfter(body, index) : []
        const errors = this.tracer.thrown.length
        if (!isTried) this.#held = held
        const isOver = this.#step(one, scope, frame)
        // What catches an error may be reached even if all of this returns.
        if (caught.length > 0) held = this.#catch(caught, errors)
        else if (isOver) {
          if (this.tracer.isSpent) this.#skip(body.slice(index + 1), scope)
          return true
        }
        if (this.tracer.contract.isThrown) return true
      } catch (error) {
        // An error of our own costs one line, never the scan.
        this.tracer.fail(scope.module, error)
      }
    }
    return false
  }

  /** Variables that skipped lines would have changed: their texts are unknown from here on. */
  #skip(body: readonly Statement[], scope: Scope): void {
    if (!this.tracer.isStarting) return
    for (const one of body) {
      if (one.is === 'block' || one.is === 'each') this.#skip(one.body, scope)
      if (one.is === 'ways') for (const way of one.ways) this.#skip(way.body, scope)
      if (one.is !== 'set') continue
      const { to } = one
      if (to.is === 'name' && scope.find(to.name)?.is === 'text') scope.set(to.name, text(hole(to.name)))
      if (to.is !== 'member' || to.of.is !== 'name') continue
      const owner = oneOf(to.of.name === 'this' ? scope.object : scope.find(to.of.name))
      const isText = owner.is === 'object' && owner.members.get(to.name)?.is === 'text'
      if (isText) owner.members.set(to.name, text(hole(to.name)))
    }
  }

  #step(one: Statement, scope: Scope, frame: Frame): boolean {
    switch (one.is) {
      case 'let':
        this.#let(one, this.declared(one, scope), scope)
        if (one.value?.is === 'member' && typeof one.to === 'string') frame.fields.set(one.to, one.value)
        return false
      case 'set': {
        const value = this.tracer.evaluate(one.value, scope)
        if (isFresh(one.value) || value.is === 'outside') this.branches.way.made.add(value)
        if (one.to.is === 'name') frame.fields.delete(one.to.name)
        this.tracer.assign(one.to, value, scope)
        return false
      }
      case 'do':
        this.tracer.evaluate(one.value, scope)
        return false
      case 'return': {
        const value = this.#returned(one.value, scope, frame)
        const { language } = scope.module
        const isEarly = /^(?:javascript|python)$/.test(language) && this.branches.ownDoubts > 0
        const given = isEarly ? asItIs(this.tracer, value, this.branches.way) : value
        frame.returned.push(/^(?:javascript|python)$/.test(language) ? withStatus(this.tracer, given) : given)
        return true
      }
      case 'give':
        frame.given.push(this.tracer.evaluate(one.value, scope))
        return false
      case 'throw':
        this.tracer.thrown.push(...this.#errorsOf(one, scope, frame))
        this.tracer.contract.isThrown ||=
          this.tracer.contract.isAnonymous &&
          this.branches.doubts === 0 &&
          scope.module.language === 'javascript'
        return true
      case 'block':
        return this.#block(one, scope, frame)
      case 'ways':
        return this.#ways.choose(one.ways, scope, frame)
      case 'each':
        return this.#each(one, scope, frame)
      case 'function': {
        const { code } = one
        const value: Value = { is: 'function', code, scope }
        const isNew = scope.parent || !scope.names.has(code.name)
        if (isNew && !code.receiver) scope.names.set(code.name, value)
        const decorated = this.#decorators.decorate(code.marks, value, scope)
        if (decorated !== value && scope.names.get(code.name) === value) scope.names.set(code.name, decorated)
        return false
      }
      case 'load':
        for (const name of one.from) {
          const other = this.tracer.names.moduleAt(name, scope.module)
          if (other) this.tracer.run(other)
        }
        return false
      case 'type':
        if (scope.parent) {
          const { module } = scope
          const code =
            module.language === 'javascript'
              ? this.#decorators.marked(one.code, scope)
              : innerType(one.code, module)
          const type = { is: 'type' as const, code, module, statics: new Map(), scope }
          scope.names.set(one.code.name, type)
          if (!module.types.has(code.name)) module.types.set(code.name, type)
          if (code.name !== one.code.name) scope.mean(one.code.name, { type: named(code.name), module })
        }
        if (scope.module.language === 'python') {
          const named = scope.names.get(one.code.name) ?? scope.module.types.get(one.code.name)
          // Another one may take its name further below: what stands above a class means this one.
          const isOther = named?.is === 'type' && named.code !== one.code
          const type = isOther ? { ...named, code: one.code, statics: new Map() } : named
          this.#decorators.decorateMethods(one.code, scope)
          this.#decorators.decorate(one.code.marks, type ?? unknown, scope)
        }
        return false
    }
  }

  #block(one: Extract<Statement, { is: 'block' }>, scope: Scope, frame: Frame): boolean {
    const { fits } = one
    if (fits && !mayBeOf(this.tracer, this.tracer.evaluate(fits.of, scope), fits.types, scope)) return false
    const inner = new Scope(scope.module, scope)
    // `catch { body = {} }`: what was there before may still be.
    const around = this.branches.way
    const doubt = one.catches === undefined ? 0 : 1
    if (doubt > 0) this.branches.way = new OwnWay(around)
    this.branches.ownDoubts += doubt
    this.branches.catching += doubt
    // `const { error } = request.query; try { … } catch (error) { … }`: two things of one name.
    if (one.catches && scope.find(one.catches)) inner.names.set(one.catches, unknown)
    const error = one.catches && this.#caught(one.errors, scope.module)
    if (error) inner.names.set(one.catches!, error)
    const isKept = one.catches !== undefined && scope.module.language === 'javascript'
    const forget = isKept && this.tracer.contract.isAnswering && notedSoFar(this.tracer.contract)
    const before = this.#caughtIn
    const { contract } = this.tracer
    const { status } = contract
    if (one.catches !== undefined)
      this.#caughtIn = { frame, name: one.catches, errors: this.#taken(one.errors ?? []) }
    const isOver = this.execute(one.body, inner, frame)
    this.#caughtIn = before
    if (forget) forget()
    if (one.catches) inner.names.delete(one.catches)
    this.branches.catching -= doubt
    this.branches.ownDoubts -= doubt
    this.branches.way = around
    if (isOver && doubt > 0) contract.backToStatus(status)
    else if (doubt > 0 && scope.module.language === 'python') contract.doubtStatus(status)
    // A `catch` may follow here.
    this.tracer.contract.isThrown = false
    keepNames(this.tracer, scope, [inner])
    return isOver && !one.maybe
  }

  #each(one: Extract<Statement, { is: 'each' }>, scope: Scope, frame: Frame): boolean {
    if (this.tracer.isEmpty(one.over, scope)) return false
    const said = this.tracer.evaluate(one.over, scope)
    // In scripts, an object with known members that a loop iterates over is a map.
    const isMap = said.is === 'object' && said.members.size > 0
    const { language } = scope.module
    if (language === 'php' && one.key) noteKeys(said, one.key)
    if (language === 'go') takeWhole(oneOf(said))
    // `for name in request.args`: any may be there.
    if (language === 'python' && said.is === 'input' && !said.input.isPart) said.input.isPassedOn = true
    // In Python, a loop over a dictionary gets its keys.
    const isNames = isMap && language === 'python' && !said.type
    const over = isMap && language === 'javascript' ? entriesOf(said) : isNames ? list(keysOf(said)) : said
    // An item of an open list stands for any number of them: its index is unknown.
    const isWhole = over.is === 'object' || (over.is === 'list' && !over.open)
    // `h = guards[i](h)`: a loop with a counter reads each item by its index.
    const isCounted = isWhole || (over.is === 'list' && one.to === '')
    const members = one.key === undefined ? [] : [...membersOf(over)]
    // `for method, handler := range handlers`: a map of which only the type is known has names, and not numbers.
    const isMapOf = Boolean(one.key) && language === 'go' && over.is === 'object'
    const items =
      members.length > 0
        ? members.map(([name, item]) => [text(name), item] as const)
        : this.tracer
            .itemsOf(over)
            .map(
              (item, index) =>
                [isMapOf ? text(hole(one.key!)) : isCounted ? constant(index) : unknown, item] as const,
            )
    const known = new Set(scope.names.keys())
    const changed = new Map<Value, Value>()
    for (const [key, item] of (one.isBack ? items.toReversed() : items).slice(0, mostRounds)) {
      // Variables of one round do not exist in the next.
      for (const name of scope.names.keys()) if (!known.has(name)) scope.names.delete(name)
      const inner = new Scope(scope.module, scope)
      if (one.key) inner.give(one.key, key)
      this.tracer.bind(one.to, item, inner, (name, found) => {
        if (isWhole) inner.give(name, found)
        else inner.names.set(name, found)
      })
      this.execute(one.body, inner, frame)
      keepNames(this.tracer, scope, [inner])
      // `for (const user of users) delete user.password`
      const after = typeof one.to === 'string' ? inner.names.get(one.to) : undefined
      if (after?.is === 'object' && after !== item && after.like) changed.set(item, after)
    }
    if (changed.size > 0 && isOfAnswer(this.tracer, scope))
      this.assignments.replaceIn(one.over, changed, scope)
    if (language === 'go' && one.over.is === 'member')
      this.tracer.contract.wentThrough(items.map(([, item]) => plainTextOf(item)))
    return false
  }

  #let(one: Extract<Statement, { is: 'let' }>, found: Value, scope: Scope): void {
    const value = this.#ownCopy(one, found, scope)
    if (typeof one.to === 'string') this.branches.way.names.add(one.to)
    if (one.value && (isFresh(one.value) || value.is === 'outside')) this.branches.way.made.add(value)
    const isBegun = one.value?.is === 'object' && one.value.entries.length === 0 && !one.value.type
    if (isBegun && value.is === 'object' && scope.module.language === 'javascript') value.isBegun = true
    if (value.is === 'function' && typeof one.to === 'string' && !value.code.name) value.name ??= one.to
    // `const [method, path] = routes[name]` is as sure as what it was taken from.
    const isGiven =
      one.fixed &&
      one.value !== undefined &&
      (typeof one.to === 'string' || 'items' in one.to) &&
      this.tracer.isSettled(one.value, scope)
    this.tracer.bind(one.to, value, scope, (name, part) => {
      if (isGiven) scope.give(name, part)
      if (one.fixed) scope.fix(name, part)
      else scope.names.set(name, part)
    })
    if (scope.module.language === 'go' && typeof one.to !== 'string' && 'items' in one.to) {
      const names = one.to.items.map((name) => (typeof name === 'string' && name !== '_' ? name : undefined))
      noteTogether(scope, names, value)
    }
  }

  /** Follows what comes after a variable, for one of several things that it may hold. */
  #goOnWith(
    one: Extract<Statement, { is: 'let' }>,
    found: Value,
    rest: readonly Statement[],
    scope: Scope,
    frame: Frame,
  ): boolean {
    const inner = new Scope(scope.module, scope)
    this.#let(one, found, inner)
    return this.execute(rest, inner, frame)
  }

  /** `except ShopError as error: return answer(**error.details)`, where the program describes that one */
  #caught(types: readonly Type[] | undefined, module: Module): Value | undefined {
    const [type, another] = types ?? []
    if (!type || another || module.language !== 'python') return undefined
    return this.tracer.meanings.of({ type, module }).is === 'defined'
      ? this.tracer.instance({ type, module })
      : undefined
  }

  /** Of the errors that were thrown since, those of these types stay within. */
  #catch(types: readonly Type[], since: number): Value[] {
    const { thrown, meanings } = this.tracer
    const all = thrown.splice(since)
    const caught = all.filter((error) => isCaught(meanings, error, types))
    thrown.push(...all.filter((error) => !caught.includes(error)))
    return caught
  }

  /** What a clause for these types gets of what was thrown: those behind it get the rest. */
  #taken(types: readonly Type[]): Value[] {
    const taken = this.#held.filter((error) => isCaught(this.tracer.meanings, error, types))
    for (const error of taken) this.#held.splice(this.#held.indexOf(error), 1)
    return taken
  }

  /** `catch (ShopError error) { throw error; }` lets out what it has caught. */
  #errorsOf(one: Extract<Statement, { is: 'throw' }>, scope: Scope, frame: Frame): Value[] {
    const { value } = one
    const caught = this.#caughtIn?.frame === frame ? this.#caughtIn : undefined
    const isAgain = one.again || (value?.is === 'name' && value.name === caught?.name)
    if (caught && isAgain && caught.errors.length > 0) return caught.errors
    if (!value) return []
    const error = this.tracer.evaluate(value, scope)
    // `raise NotFound` makes one of that class.
    return [error.is === 'type' ? this.tracer.call(error, [], scope.module) : error]
  }

  #returned(given: Expression | undefined, scope: Scope, { returned }: Frame): Value {
    // `return undefined`, where a helper has found no token in an anonymous request
    const { contract } = this.tracer
    const isScript = scope.module.language === 'javascript' && contract.isAnonymous
    const isNone = isScript && given?.is === 'name' && given.name === 'undefined'
    const value = given && !isNone ? this.tracer.evaluate(given, scope) : constant(null)
    const isMade = given && (isFresh(given) || this.branches.way.made.has(value))
    if (isMade && scope.module.language === 'go') this.branches.givenAt.set(value, this.branches.doubts)
    // A function that checks the requested address returns here for sure, if nothing before this line could return.
    const isOnly = contract.seen && returned.length === 0 && this.branches.ownDoubts === 0
    const isTold =
      value.is === 'constant' && (typeof value.value === 'boolean' || (isScript && value.value === null))
    return isOnly && isTold ? { ...value, isSure: true } : value
  }

  /** In Go, `other := route` is another one: what happens to it leaves the first as it was. */
  #ownCopy({ value: from }: Extract<Statement, { is: 'let' }>, value: Value, { module }: Scope): Value {
    const isCopy = module.language === 'go' && from?.is === 'name' && value.is === 'object'
    return isCopy && value.type ? this.members.copyOf(value) : value
  }

  declared(one: Extract<Statement, { is: 'let' }>, scope: Scope): Value {
    // `let token`, where a request has none to put there.
    const isEmpty = !one.value && scope.parent && scope.module.language === 'javascript'
    if (isEmpty && this.tracer.contract.isAnonymous) return unset
    const value = one.value && this.tracer.evaluate(one.value, scope)
    if (one.told && !isKnown(value)) return this.tracer.instance(typedIn(scope, one.told))
    if (!one.type) return value ?? unknown
    const made = this.tracer.typed(value, typedIn(scope, one.type))
    // `var server Server` is one, of which others may fill in any field; a handler's own variable has only what it gets.
    const isShared = !scope.parent || this.tracer.isStarting
    const isStruct = scope.module.language === 'go' && !one.value && made.is === 'instance' && !made.variant
    const meaning = isStruct ? this.tracer.meanings.of(made.typed) : undefined
    return isStruct && meaning?.is === 'defined' && meaning.code.sort === 'class'
      ? { ...object([]), ...(isShared && { open: true }), type: made.typed }
      : made
  }
}

/** Who keeps a whole request with an error that it has led to reads no parameter of it: forgets that. */
function notedSoFar({ query, path, header, body, bodyTypes }: Contract): () => void {
  const inputs = [query, path, header, body].map((input) => ({ input, isPassedOn: input.isPassedOn }))
  const types = new Set(bodyTypes)
  return () => {
    for (const { input, isPassedOn } of inputs) input.isPassedOn = isPassedOn
    for (const type of bodyTypes) if (!types.has(type)) bodyTypes.delete(type)
  }
}

const isFresh = ({ is }: Expression): boolean => is === 'object' || is === 'list' || is === 'joined'

/** A type within a function of Go or Rust: another function may have one of the same name, which is not this one. */
function innerType(code: TypeCode, { types, language }: Module): TypeCode {
  if (language !== 'go' && language !== 'rust') return code
  const isOther = (name: string) => (types.get(name)?.code.line ?? code.line) !== code.line
  const name = uniqueName(code.name, isOther, '')
  return name === code.name ? code : { ...code, name }
}
