/*
 * Follows a program by evaluating its statements and expressions to values that tell what is known
 * of them. Loading a module executes its body; a call evaluates its target and arguments, is
 * dispatched by the kind of the target, and ends in the body of a function, in the construction of
 * a type or in a native that the given knowledge has under a path. Natives receive the tracer with
 * the call and can go on from there. All work shares one count of steps and one stack of running
 * functions, which keep loops and recursion finite. Functions that have been followed are
 * remembered, so the rest should be started after the entry points.
 */
import { isRecord, recordOf } from '../../../base/record'
import {
  type Argument,
  type Expression,
  type Field,
  type FunctionCode,
  named,
  type Parameter,
  type Pattern,
  type Statement,
  type Type,
  type Way,
} from '../code'
import { Contract } from './contract'
import { basicSchema, heldBy, wrappedBy } from './holding'
import { folderOf } from './links/paths'
import { type Meaning, Meanings } from './meanings'
import { Names } from './names'
import type { Call, Derived, Knowledge, Native, Property, Tracing } from './natives'
import type { Program } from './program'
import { isVague } from './vague'
import {
  allOf,
  constant,
  decided,
  eitherOf,
  hole,
  isKnown,
  type Located,
  list,
  type Module,
  type Outside,
  object,
  oneOf,
  outside,
  plainTextOf,
  Scope,
  shaped,
  type Typed,
  text,
  textOf,
  unknown,
  type Value,
} from './values'

/** What runs in a function: its results. */
interface Frame {
  /**
   * Filled by each `return` that is reached on any way, so a function can have several results,
   * which are merged when it ends.
   */
  returned: Value[]
  /**
   * Filled by `give` statements; these make the value of a block that is used as an expression.
   */
  given: Value[]
}

/**
 * Limits both the functions that run inside each other and the classes that a `super` climbs. The
 * stack is compared before a function is pushed, so 31 can be running at once.
 */
const deepest = 30
/** A loop over more things than this repeats itself. */
const mostRounds = 200

/**
 * Follows what a program does with its values, without running it: all ways through a function at once, each loop for
 * the things that are known. What it can't know stays unknown.
 */
export class Tracer implements Tracing {
  readonly names: Names
  readonly meanings: Meanings
  /** What the code that is being followed says of a request. */
  contract = new Contract()
  /** What it throws. */
  thrown: Value[] = []
  readonly found = new Map<string, unknown>()
  /**
   * Counts statements and expressions alike. Once it passes the allowance, bodies count as ended
   * and expressions are unknown, so everything unwinds without an exception.
   */
  #steps = 0
  #most = 3_000_000
  /**
   * A stack with the innermost function last. It stops recursion, and `super` reads its top to
   * learn in which class the running method stands.
   */
  readonly #running: FunctionCode[] = []
  /**
   * Functions whose body has been entered at least once, whoever called them; `startRest` leaves
   * these alone.
   */
  readonly #followed = new Set<FunctionCode>()
  readonly #calls: ReadonlyMap<string, Native>
  readonly #derived: ReadonlyMap<string, Derived>
  readonly #members: ReadonlyMap<string, Property>

  constructor(
    readonly program: Program,
    knowledge: readonly Knowledge[],
  ) {
    // The names get two ways back into this tracer: one to load a module, one to evaluate an
    // expression in a module's own scope.
    this.names = new Names(
      program,
      (module) => this.run(module),
      (expression, module) => this.evaluate(expression, module.scope),
    )
    this.meanings = new Meanings(this.names)
    // All knowledge lands in one table for each kind. Where two libraries have the same key, the
    // later one in the list wins.
    this.#calls = new Map(knowledge.flatMap(({ calls = {} }) => Object.entries(calls)))
    this.#derived = new Map(knowledge.flatMap(({ derived = {} }) => Object.entries(derived)))
    this.#members = new Map(knowledge.flatMap(({ members = {} }) => Object.entries(members)))
  }

  derived(base: string): Derived | undefined {
    return this.#derived.get(base)
  }

  /** Follows code with an allowance of its own: what takes too long is left where it stands. */
  limited<Result>(steps: number, follow: () => Result): Result {
    // The outer count is put back afterwards, even when the work throws, so steps spent inside
    // don't use up the allowance outside. Calls can be nested for the same reason.
    const [before, most] = [this.#steps, this.#most]
    this.#steps = 0
    this.#most = steps
    try {
      return follow()
    } finally {
      this.#steps = before
      this.#most = most
    }
  }

  /** Runs a file as its language does when it is loaded. */
  run(module: Module): void {
    // The state changes before anything is executed. Modules that import each other would
    // otherwise load without end; now the second visit returns at once and sees what has been
    // defined so far.
    if (module.state !== 'fresh') return
    module.state = 'running'
    const { scope, code } = module
    if (module.language === 'javascript') {
      // `exports` and `module.exports` begin as one object, so members set through either name
      // show up in both. Assigning a new value to `module.exports` replaces only the member of
      // `module`.
      const exports = object([])
      scope.names.set('exports', exports)
      scope.names.set('module', object([['exports', exports]]))
      for (const one of code.imports) {
        // An import that binds no name is there for what the other file does, so that file is run
        // now. The others are not run by this loop.
        const other = one.local === '' ? this.names.moduleAt(one.from, module) : undefined
        if (other) this.run(other)
      }
      // The project's folder is the top of all folders here.
      scope.names.set('__dirname', text(`/${folderOf(module.path)}`))
    }
    if (module.language === 'php') scope.names.set('__DIR__', text(`/${folderOf(module.path)}`))
    // In these languages the variables of a file don't depend on the order of its lines. Each is
    // kept as a function that evaluates it when somebody asks; nothing else of the body is
    // executed here.
    if (/^(?:go|rust|java)$/.test(module.language)) {
      for (const one of code.body) {
        if (one.is !== 'let' || typeof one.to !== 'string') continue
        module.later.set(one.to, () => this.#declared(one, scope))
      }
    } else {
      const frame: Frame = { returned: [], given: [] }
      this.execute(code.body, scope, frame)
      module.result = eitherOf(frame.returned)
    }
    module.state = 'done'
  }

  /** Runs the functions that start a program of this file. */
  start(module: Module): void {
    // The module has to be loaded first, because `main` is looked up among the names that loading
    // defines.
    this.run(module)
    const main = module.scope.names.get('main') ?? module.scope.names.get('Main')
    if (main?.is === 'function') this.call(main, [], module)
    for (const type of module.types.values()) {
      for (const code of type.code.methods) {
        if (/^(?:main|Main|Configure|ConfigureServices)$/.test(code.name)) {
          // No object is constructed for these methods: the type itself takes the place of `this`.
          this.call({ is: 'function', code, scope: module.scope, self: type }, [], module)
        }
      }
    }
  }

  /** Runs what nobody in sight has called: some programs are put together by others. */
  startRest(module: Module): void {
    // A list of its own, since calls may add names while it is gone through. Comparing the scope
    // leaves out functions that were defined elsewhere and only have a name here.
    const own = [...module.scope.names.values()].filter(
      (one) => one.is === 'function' && one.scope === module.scope,
    )
    for (const one of own) {
      // Asked again right before the call, because a function earlier in the list may have called
      // this one in the meantime.
      if (one.is === 'function' && !this.#followed.has(one.code)) this.call(one, [], module)
    }
    for (const type of module.types.values()) {
      if (type.code.sort !== 'class') continue
      const methods = type.code.methods.filter((code) => !this.#followed.has(code) && !code.fixed)
      if (methods.length === 0) continue
      // One object serves all methods of the class, so what one of them stores in a field is there
      // for the next.
      const self = this.call(type, [], module)
      for (const code of methods) {
        // The constructor may be in this list too. Making the object has already followed it, and
        // this test keeps it from running twice.
        if (!this.#followed.has(code))
          this.call({ is: 'function', code, scope: module.scope, self }, [], module)
      }
    }
  }

  /** Answers whether nothing after these lines is reached. */
  execute(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    // Functions can be called above the line that defines them.
    for (const one of body) {
      // A name that is already taken stays as it is. Functions with a receiver belong to a type
      // and are not names of the scope.
      if (one.is === 'function' && !scope.names.has(one.code.name) && !one.code.receiver) {
        scope.names.set(one.code.name, { is: 'function', code: one.code, scope })
      }
    }
    for (const one of body) {
      // Running out of steps gives the same answer as a `return`, so the callers stop as well.
      if (++this.#steps > this.#most) return true
      if (this.#step(one, scope, frame)) return true
    }
    return false
  }

  /** The ways that may be taken; whether all of them end here. */
  #choose(ways: readonly Way[], scope: Scope, frame: Frame): boolean {
    // With an undecided test, `if (a) return 1; else return 2` ends here: both bodies end, and the
    // second has no test. Without the `else` the loop runs out, and the lines below count as
    // reached.
    let isOver = true
    for (const { when, body } of ways) {
      const holds = when ? this.#holds(when, scope) : true
      // A way that surely isn't taken leaves no trace: it neither runs nor counts for whether all
      // ways end.
      if (holds === false) continue
      const ends = this.execute(body, new Scope(scope.module, scope), frame)
      isOver &&= ends
      // A test that surely holds shuts out the ways behind it. Those before it were undecided, so
      // they have run and still count.
      if (holds) return isOver
    }
    return false
  }

  /** Whether a test holds; undefined when only the running program knows. */
  #holds(test: Expression, scope: Scope): boolean | undefined {
    if (test.is === 'choice' && test.holds) {
      // One part can decide the whole: for `all` a false one is enough, for `any` a true one.
      // `false && unknown` is therefore false, while `true && unknown` stays undecided.
      const parts = test.of.map((part) => this.#holds(part, scope))
      const enough = test.holds === 'any'
      return parts.includes(enough) ? enough : parts.includes(undefined) ? undefined : !enough
    }
    const one = oneOf(this.evaluate(test, scope))
    // Only a constant marked as sure decides a test. A plain `true` in a variable may have been
    // set on another way, so it leaves the test open.
    return one.is === 'constant' && one.isSure ? one.value === true : undefined
  }

  #step(one: Statement, scope: Scope, frame: Frame): boolean {
    switch (one.is) {
      case 'let': {
        const value = this.#declared(one, scope)
        // A function without a name takes that of the first variable it is stored in; later ones
        // don't rename it.
        if (value.is === 'function' && typeof one.to === 'string' && !value.code.name) value.name ??= one.to
        this.bind(one.to, value, scope, (name, found) => scope.names.set(name, found))
        return false
      }
      case 'set':
        this.#assign(one.to, this.evaluate(one.value, scope), scope)
        return false
      case 'do':
        this.evaluate(one.value, scope)
        return false
      case 'return':
        // A bare `return` still adds a result, null, so that it differs from a function in which
        // no `return` was reached.
        frame.returned.push(one.value ? this.evaluate(one.value, scope) : constant(null))
        return true
      case 'give':
        frame.given.push(this.evaluate(one.value, scope))
        return false
      case 'throw':
        if (one.value) this.thrown.push(this.evaluate(one.value, scope))
        // Nothing is added to the results: a way that throws ends the body without giving a value.
        return true
      case 'block':
        // A block that may be skipped never ends the body around it, even when all of its own ways
        // return.
        return this.execute(one.body, new Scope(scope.module, scope), frame) && !one.maybe
      case 'ways':
        return this.#choose(one.ways, scope, frame)
      case 'each': {
        const over = this.evaluate(one.over, scope)
        // The slice is also a copy. A body that appends to the list it goes through doesn't make
        // this loop longer.
        for (const item of this.itemsOf(over).slice(0, mostRounds)) {
          const inner = new Scope(scope.module, scope)
          this.bind(one.to, item, inner, (name, found) => inner.names.set(name, found))
          // Whether a round ends is ignored: the running program may go through nothing at all, so
          // the lines after the loop stay reachable. Results returned in a round are in the frame
          // already.
          this.execute(one.body, inner, frame)
        }
        return false
      }
      case 'function': {
        const { code } = one
        const value: Value = { is: 'function', code, scope }
        // At the top of a file the name is already set before the first line runs, and it keeps
        // that value. In an inner scope the function takes the name whatever stood there.
        const isNew = scope.parent || !scope.names.has(code.name)
        if (isNew && !code.receiver) scope.names.set(code.name, value)
        // `@app.get('/')` is a call with the function that follows.
        for (const mark of code.marks) {
          if (!mark.value) continue
          const decorator = this.evaluate(mark.value, scope)
          // The decorator gets the function as its only argument. What it gives back is dropped,
          // so the name goes on meaning the function itself.
          if (decorator.is === 'outside' || decorator.is === 'function') {
            this.invoke(decorator, this.callOf([value], scope.module, mark.line))
          }
        }
        return false
      }
      case 'type':
        // Only types inside of a function or block need this. They are also listed in the module
        // so that they can be found by name, where the first of a name stays.
        if (scope.parent) {
          const type = { is: 'type' as const, code: one.code, module: scope.module, statics: new Map() }
          scope.names.set(one.code.name, type)
          if (!scope.module.types.has(one.code.name)) scope.module.types.set(one.code.name, type)
        }
        return false
    }
  }

  #declared(one: Extract<Statement, { is: 'let' }>, scope: Scope): Value {
    const value = one.value && this.evaluate(one.value, scope)
    return one.type ? this.typed(value, typedIn(scope, one.type)) : (value ?? unknown)
  }

  /** A value that is said to be of a type: whichever of both tells more. */
  typed(value: Value | undefined, typed: Typed): Value {
    const one = oneOf(value)
    if (one.is === 'input') {
      const type = typed.type.is === 'nullable' ? typed.type.of : typed.type
      // The first type that is said of an input is kept, without its `nullable`. A vague type says
      // nothing and must not take that place.
      if (!isVague(type) && !one.input.isSaid) one.input.typed ??= { ...typed, type }
      return one
    }
    // A result and its error, each of a type of its own.
    if (one.is === 'list' && typed.type.is === 'tuple' && one.items.length === typed.type.of.length) {
      // A call that is said to give `(User, error)` and returns two values has each of them typed
      // by its own part.
      return list(typed.type.of.map((type, index) => this.typed(one.items[index], { ...typed, type })))
    }
    // An empty list says nothing about its items, so a declared type tells more than the list
    // does.
    const isFilled = !(one.is === 'list' && one.items.length === 0)
    if (value && isKnown(value) && isFilled && one.is !== 'instance' && one.is !== 'shaped') {
      // An object of this type keeps what is known of its members.
      if (one.is === 'object' && !isVague(typed.type) && this.#saysMore(typed, one.type)) {
        // A new value with the type added, though it shares its members with the old one: what is
        // set through one is seen in the other.
        return { ...one, type: typed }
      }
      // Null falls through to the type: a variable that starts as null and is declared as `User`
      // is worth more as a `User`.
      if (!(one.is === 'constant' && one.value === null)) return value
    }
    return isVague(typed.type) ? (value ?? unknown) : this.instance(typed)
  }

  /** `Page<User>` says more than `Page`. */
  #saysMore(typed: Typed, than: Typed | undefined): boolean {
    if (!than) return true
    // Only the same definition with more of its parameters bound replaces a type. An object that
    // was made from a class keeps that class when it is handed on as an interface.
    const [one, other] = [this.meanings.of(typed), this.meanings.of(than)]
    const isSame = one.is === 'defined' && other.is === 'defined' && one.code === other.code
    return isSame && one.bound.size > other.bound.size
  }

  /** Something of a type of which nothing else is known. */
  instance(typed: Typed, depth = 0): Value {
    // Each wrapper, list, map or nullable goes one level deeper, and a type may lead back to
    // itself through them.
    if (depth > 20) return unknown
    const meaning = this.meanings.of(typed)
    if (meaning.is === 'defined') {
      const { code, module, bound } = meaning
      // The fields of a defined type aren't opened here but when a member is asked for, so a type
      // that holds itself does no harm. Module and bindings are those of the definition, where the
      // names in its fields have their meaning.
      return { is: 'instance', typed: { type: { is: 'named', name: code.name, of: [] }, module, bound } }
    }
    if (meaning.is === 'foreign') {
      const inner = heldBy(meaning, typed.module.language)
      if (inner?.as === 'itself') return this.instance(inner.of, depth + 1)
      // Marked as open: its single item stands for any number of them. A map does the same with
      // `each`.
      if (inner?.as === 'list') return list([this.instance(inner.of, depth + 1)], true)
      if (inner?.as === 'map') return { ...object([]), each: this.instance(inner.of, depth + 1) }
      const { language } = typed.module
      if (basicSchema(meaning.name, language) ?? wrappedBy(meaning.name, language))
        return { is: 'instance', typed }
      // The type's own name becomes the path, so that knowledge about the package can answer calls
      // on it.
      return outside(meaning.name, meaning.of.length > 0 ? { types: meaning.of } : {})
    }
    const { type } = meaning
    // Keeps the module and the bindings of the whole, without which a `T` inside of the part would
    // have no meaning.
    const part = (of: Type): Typed => ({ ...meaning.typed, type: of })
    if (type.is === 'list') return list([this.instance(part(type.of), depth + 1)], true)
    if (type.is === 'map') return { ...object([]), each: this.instance(part(type.of), depth + 1) }
    if (type.is === 'nullable') return this.instance(part(type.of), depth + 1)
    if (type.is === 'tuple') return list(type.of.map((one) => this.instance(part(one), depth + 1)))
    if (type.is === 'of-value') return this.evaluate(type.value, typed.module.scope)
    return type.is === 'unknown' ? unknown : { is: 'instance', typed: meaning.typed }
  }

  bind(to: Pattern, value: Value, scope: Scope, set: (name: string, value: Value) => void): void {
    if (typeof to === 'string') {
      // Where a name ends up is decided by the caller's `set`. An empty name or `_` takes nothing.
      if (to && to !== '_') set(to, value)
    } else if ('items' in to) {
      const items = this.itemsOf(value)
      const isOpen = oneOf(value).is === 'list' && (oneOf(value) as Located<'list'>).open
      to.items.forEach((part, index) => {
        // Where a result and an error come together, the result is what was asked for.
        const rest = isOpen ? items[0] : undefined
        // An open list gives its first item for every position beyond its end: with one `User` in
        // it, `[a, b]` makes both a `User`. A closed list without items gives itself to the first
        // name and unknown to the others.
        const found = items[index] ?? rest ?? (index === 0 && items.length === 0 ? value : unknown)
        if (part !== null) this.bind(part, found, scope, set)
      })
    } else {
      for (const { key, to: inner, value: usual } of to.fields) {
        let found = this.member(value, key, scope.module)
        if (usual) {
          const other = this.evaluate(usual, scope)
          // A usual value means that the field may be left out, so an input is marked as not
          // required and stays an input. Anything else gives way to the usual value only when
          // nothing is known of it.
          if (found.is === 'input') found.input.required ??= false
          else found = isKnown(found) ? found : other
        }
        this.bind(inner, found, scope, set)
      }
      // The rest gets the whole value, including the fields that were taken out above.
      if (to.rest) set(to.rest, value)
    }
  }

  #assign(to: Expression, value: Value, scope: Scope): void {
    if (to.is === 'name') scope.set(to.name, value)
    if (to.is !== 'member' && to.is !== 'item') return
    const owner = oneOf(this.evaluate(to.of, scope))
    const name = to.is === 'member' ? to.name : textOf(this.evaluate(to.at, scope))
    // When the name of the member isn't known, the object is only marked as open, and the value
    // itself isn't kept.
    if (owner.is === 'object') {
      if (name === undefined) owner.open = true
      else owner.members.set(name, value)
    } else if (owner.is === 'type' && name) owner.statics.set(name, value)
    else if (owner.is === 'list') owner.items.push(value)
    else if (owner.is === 'outside' && name) {
      // A library can react to an assignment: its knowledge is looked up under the path with `=`
      // at the end and gets the value as its argument.
      this.#native(`${owner.path}.${name}=`, { ...this.callOf([value], scope.module), self: owner })
    }
  }

  evaluate(one: Expression, scope: Scope): Value {
    if (++this.#steps > this.#most) return unknown
    switch (one.is) {
      case 'text':
        return text(one.value)
      case 'constant':
        return constant(one.value)
      case 'joined':
        // The expressions go along with their values because a part that isn't known is named
        // after its expression.
        return this.#join(
          one.parts.map((part) => this.evaluate(part, scope)),
          one.parts,
        )
      case 'name':
        return this.look(one.name, scope)
      case 'member':
        return this.member(this.evaluate(one.of, scope), one.name, scope.module)
      case 'item': {
        const of = this.evaluate(one.of, scope)
        const at = this.evaluate(one.at, scope)
        const name = textOf(at)
        const owner = oneOf(of)
        if (owner.is === 'list') {
          const index = Number(name)
          // An open list answers every index with its first item. In a closed one a known index
          // has to exist; with an index that isn't known the first item stands for all, so `[a,
          // b][i]` gives `a`.
          return owner.items[owner.open ? 0 : index] ?? (name ? unknown : (owner.items[0] ?? unknown))
        }
        if (owner.is === 'outside') {
          const called = this.#native(`${owner.path}[]`, { ...this.callOf([at], scope.module), self: owner })
          if (called) return called
        }
        if (name !== undefined) return this.member(of, name, scope.module)
        // With an unknown key any member may be meant, so the result is what the values are said
        // to be, or else one of all members.
        if (owner.is === 'object') return owner.each ?? eitherOf([...owner.members.values()])
        if (owner.is === 'input') return { is: 'input', input: owner.input.any }
        return unknown
      }
      case 'call':
        return this.#called(one, scope)
      case 'object':
        return this.#object(one, scope)
      case 'list': {
        const items = one.items.map((item) => this.evaluate(item, scope))
        // An empty list with a declared type becomes an open one with an item of that type, so
        // that a loop over it still has something to follow.
        return list(
          items.length === 0 && one.type ? this.itemsOf(this.instance(typedIn(scope, one.type))) : items,
          items.length === 0 && one.type !== undefined,
        )
      }
      case 'function':
        return { is: 'function', code: one.code, scope }
      case 'choice':
        return this.#chosen(one, scope)
      case 'typed':
        return this.typed(this.evaluate(one.of, scope), typedIn(scope, one.type))
      case 'type': {
        const typed = typedIn(scope, one.type)
        const meaning = this.meanings.of(typed)
        // Each evaluation gives a type with a fresh map of static values; those set through one
        // aren't seen in another that was made here.
        return meaning.is === 'defined'
          ? { is: 'type', code: meaning.code, module: meaning.module, statics: new Map() }
          : outside('type', { types: [typed] })
      }
      case 'same': {
        const sides = [one.left, one.right].map((part) => oneOf(this.evaluate(part, scope)))
        const [left, right] = sides.map(plainTextOf)
        // What a variable holds here may have changed on a way that was not taken.
        const isDecided = sides.some((part) => part.is === 'text' && part.isSure)
        // Both texts have to be known and one of them sure. Otherwise the answer is only known to
        // be a boolean, and tests on it leave both ways open.
        if (!isDecided || left === undefined || right === undefined) return shaped({ type: 'boolean' })
        // For `'a' !== 'b'` the comparison gives false, `not` is true, and the two differ, so the
        // test holds.
        return decided((left === right) !== Boolean(one.not))
      }
      case 'not': {
        const holds = this.#holds(one.of, scope)
        return holds === undefined ? shaped({ type: 'boolean' }) : decided(!holds)
      }
      case 'put': {
        const value = this.evaluate(one.value, scope)
        this.#assign(one.to, value, scope)
        return value
      }
      case 'called': {
        const value = this.evaluate(one.of, scope)
        const found = one.type ? this.typed(value, typedIn(scope, one.type)) : value
        scope.names.set(one.name, found)
        return found
      }
      case 'block': {
        // A frame of its own keeps what this block gives apart from what the function around it
        // collects.
        const frame: Frame = { returned: [], given: [] }
        this.execute(one.body, new Scope(scope.module, scope), frame)
        return eitherOf(frame.given)
      }
      case 'other': {
        const parts = one.parts.map((part) => this.evaluate(part, scope))
        if (one.gives === 'number') {
          // Whoever calculates with an input tells its type: each part that came with a request
          // becomes a number.
          for (const part of parts) if (part.is === 'input') part.input.becomes({ type: 'number' })
        }
        return one.gives ? shaped({ type: one.gives }) : unknown
      }
    }
  }

  /** One of several values; that it may be null is part of what is known of it. */
  #chosen(one: Extract<Expression, { is: 'choice' }>, scope: Scope): Value {
    const parts = one.of.map((part) => this.evaluate(part, scope))
    const found = eitherOf(parts)
    const nothing = parts.find((part) => part.is === 'constant' && part.value === null)
    // Null is added again only when something else is known and merging has left the null out.
    // Without it, `found ?? null` would look as if it could never be null.
    if (!nothing || !isKnown(found) || allOf(found).includes(nothing)) return found
    const [first = unknown, ...rest] = allOf(found)
    return { is: 'either', of: [first, ...rest, nothing] }
  }

  #join(parts: Value[], from: readonly Expression[]): Value {
    const values = parts.map(oneOf)
    if (values.some(({ is }) => is === 'list')) {
      // Joined lists become one, and a part that is no list is added as an item of its own.
      return list(values.flatMap((part) => (part.is === 'list' ? part.items : [part])))
    }
    const isNumber = (part: Value) =>
      part.is === 'constant' || (part.is === 'shaped' && part.schema.type !== 'string')
    // The sum isn't worked out: `1 + 2` gives some number, not 3.
    if (values.every(isNumber)) return shaped({ type: 'number' })
    // `'/users/' + id` with an unknown `id` keeps its text and has a hole named `id` at the end,
    // so a path stays readable although a part is missing.
    const pieces = parts.map((part, index) => textOf(part) ?? hole(nameOf(from[index])))
    // At least one part has to be a text. Two unknown parts may as well be added as numbers, so
    // they give unknown.
    const isText = values.some(
      (part) => part.is === 'text' || (part.is === 'shaped' && part.schema.type === 'string'),
    )
    return isText ? text(pieces.join('')) : unknown
  }

  /** What a name stands for here. */
  look(name: string, scope: Scope): Value {
    // The order matters: locals hide everything, then come the words for the object itself, then
    // its own members in languages that allow this, and last the names of the module.
    const local = scope.find(name)
    if (local) return local
    const { module } = scope
    const self = scope.object
    if (self && /^(?:super|base|parent)$/.test(name)) return outside('super', { self })
    if (self && /^(?:this|self|static)$/.test(name)) return self
    // A method calls the others of its object without saying whose they are.
    if (hasOwnNames(module)) {
      const own = self && this.#ownMember(self, name, module)
      if (own) return own
    }
    // Names of the module can only be found once it has been loaded. This does nothing when it is
    // loaded or being loaded.
    this.run(module)
    const spaced = module.language === 'php' && name.includes('\\') && this.meanings.find(module, name)
    if (spaced) return spaced
    const isOwn = self && hasOwnNames(module)
    // A name that nothing explains isn't unknown but stands for itself, so knowledge can still be
    // found under it. Where it may mean a member, the object goes along.
    return this.names.find(module, name, 'value') ?? outside(name, isOwn ? { self } : {})
  }

  #object(one: Extract<Expression, { is: 'object' }>, scope: Scope): Value {
    const made = object([])
    const typed = one.type && one.type.is !== 'unknown' ? typedIn(scope, one.type) : undefined
    const meaning = typed && this.meanings.of(typed)
    for (const { key, value } of one.entries) {
      const found = this.evaluate(value, scope)
      if (key) {
        const name = this.evaluate(key, scope)
        // Values without names go to the fields in their order.
        const at = name.is === 'constant' && typeof name.value === 'number' && meaning?.is === 'defined'
        // With a numeric key of 1 and a type whose second field is `name`, the value goes to
        // `name`. A position beyond the fields marks the object as open.
        const called = at ? meaning.code.fields[Number(name.value)]?.name : textOf(name)
        if (called === undefined) made.open = true
        else made.members.set(called, found)
        continue
      }
      const other = oneOf(found)
      if (other.is === 'object') {
        // Copied in the order of the entries, so a key after the spread replaces the spread one,
        // and a key before it is replaced.
        for (const [name, member] of other.members) made.members.set(name, member)
        if (other.open) made.open = true
        // An object with a type may have more than the members listed, so it is also kept whole,
        // to be asked for those that are missing here.
        if (other.like || other.type) made.like = [...(made.like ?? []), other]
      } else if (other.is === 'instance' || other.is === 'shaped' || other.is === 'input') {
        made.like = [...(made.like ?? []), other]
      } else made.open = true
    }
    if (!typed || !meaning) return made
    if (meaning.is === 'foreign') {
      // A native under the name of the type gets the object as its only argument and may make
      // something else of it. Failing that, a type that merely holds others isn't noted on the
      // object.
      const native = this.#native(meaning.name, { ...this.callOf([made], scope.module), types: meaning.of })
      return native ?? (heldBy(meaning, scope.module.language) ? made : { ...made, type: typed })
    }
    return { ...made, type: typed }
  }

  #called(one: Extract<Expression, { is: 'call' }>, scope: Scope): Value {
    let to: Value
    let self: Value | undefined
    if (one.to.is === 'member') {
      // The owner is evaluated once and serves both to find the member and as `self` of the call.
      self = this.evaluate(one.to.of, scope)
      to = this.member(self, one.to.name, scope.module)
    } else to = this.evaluate(one.to, scope)
    const { args, named } = this.#arguments(one.args, scope)
    const types = (one.types ?? []).map((type) => typedIn(scope, type))
    const call: Call = { tracer: this, module: scope.module, line: one.line, self, args, named, types }
    return this.invoke(to, call)
  }

  #arguments(given: readonly Argument[], scope: Scope): { args: Value[]; named: Map<string, Value> } {
    const args: Value[] = []
    const named = new Map<string, Value>()
    for (const { name, value, spread } of given) {
      const found = this.evaluate(value, scope)
      if (name) named.set(name, found)
      else if (spread) {
        // A spread list fills positions, a spread object fills names. Any other spread value adds
        // no argument.
        const one = oneOf(found)
        if (one.is === 'list') args.push(...one.items)
        else if (one.is === 'object') for (const [key, member] of one.members) named.set(key, member)
      } else args.push(found)
    }
    return { args, named }
  }

  callOf(args: Value[], module: Module, line = 1): Call {
    return { tracer: this, module, line, self: undefined, args, named: new Map(), types: [] }
  }

  call(to: Value, args: Value[], module: Module): Value {
    return this.invoke(to, this.callOf(args, module))
  }

  invoke(to: Value, call: Call): Value {
    switch (to.is) {
      case 'either':
        // Each of the possible targets is called with the same call, and their results are merged.
        return eitherOf(to.of.map((one) => this.invoke(one, call)))
      case 'function':
        return this.#follow(to, call)
      case 'type':
        return this.#construct(to, call)
      case 'instance':
        // `AppError::Internal(text)` is that choice with something in it.
        return to.variant ? to : this.#unknownCall(undefined, call)
      case 'outside': {
        const above = to.path.startsWith('super') && this.#above(to, call)
        if (above) return above
        // The owner noted in the target comes before that of the call: a method that was stored in
        // a variable still knows its object.
        const own = { ...call, self: to.self ?? call.self, data: to.data }
        const method = own.self ? `any.${lastOf(to.path)}` : ''
        // `$post->response()` has nothing to do with the function `response()`.
        const isMethod = to.self && !to.path.includes('.') && !hasOwnNames(call.module)
        // Mostly the exact path is tried first and `any.` with the last name second. A bare name
        // that has an owner turns this round.
        const [first, second] = isMethod ? [method, to.path] : [to.path, method]
        const found = this.#native(first, own) ?? this.#native(second, own)
        if (found) return found
        return this.#unknownCall(to, call)
      }
      default:
        return this.#unknownCall(undefined, call)
    }
  }

  /** `super(…)` and `super.save()`: what the class above has under that name, done with the same object. */
  #above({ path, self }: Outside, call: Call): Value | undefined {
    // After `super().save` the owner is the value of `super()` itself, so the real object lies one
    // step further in.
    const object = self?.is === 'outside' ? self.self : self
    const name = path.split('.')[1]
    // Python asks for the class first: `super().__init__()`
    if (!name && call.module.language === 'python') return outside('super', object ? { self: object } : {})
    const typed = object?.is === 'object' ? object.type : object?.is === 'instance' ? object.typed : undefined
    // A `super` without a name, or one that names a constructor, looks for the constructor by
    // whichever of its two names the class uses.
    const wanted = !name || /^__(?:init|construct)/.test(name) ? /^(?:constructor|__init__)$/ : name
    let meaning = typed && this.meanings.of(typed)
    const running = this.#running.at(-1)
    for (let depth = 0; meaning?.is === 'defined' && depth < deepest; depth++) {
      // The search begins at the object's class but has to go on from the class of the running
      // method. With C on B on A, `super.save()` in B on an object of C must reach A; starting
      // from C alone would find B again, without end.
      const isHere = running !== undefined && meaning.code.methods.includes(running)
      const next: Meaning | undefined = this.meanings
        .bases(meaning)
        .map((base) => this.meanings.of(base))
        .find((base) => base.is === 'defined')
      if (isHere) {
        const method = next?.is === 'defined' ? this.#method(next, wanted) : undefined
        // The same object is passed on, so fields that the upper constructor sets land on the
        // object being made.
        return method && object ? this.#follow({ ...method, self: object }, call) : undefined
      }
      meaning = next
    }
    return undefined
  }

  #native(path: string, call: Call): Value | undefined {
    const native = this.#calls.get(path)
    // Undefined means that there is no knowledge under this path. A native that answers nothing
    // gives unknown instead, which keeps callers from looking any further.
    return native ? (native(call) ?? unknown) : undefined
  }

  /** Nobody knows what it does: what it was handed may be called, and what came with a request is out of sight. */
  #unknownCall(to: Outside | undefined, call: Call): Value {
    const extension =
      to &&
      call.self &&
      call.module.language === 'csharp' &&
      this.names.extension(call.module, lastOf(to.path))
    // An extension method is written as a member but defined with its object as the first
    // parameter, so the owner moves to the front of the arguments and is no longer `self`.
    if (extension)
      return this.invoke(extension, { ...call, self: undefined, args: [call.self!, ...call.args] })
    for (const arg of call.args) {
      const one = oneOf(arg)
      if (one.is === 'input') one.input.isPassedOn = true
      // A callback is followed without arguments, so that what it does is seen although nobody
      // knows what it will be given.
      if (one.is === 'function') this.#follow(one, this.callOf([], call.module, call.line))
    }
    const [first] = call.args
    // A wrapper mostly gives back what it wraps.
    if (call.args.length === 1 && first?.is === 'function') return first
    // The result keeps a trail of where it came from: calling `db.users` gives `db.users()`. Only
    // the last 150 characters are carried on, or long chains of calls would make ever longer
    // paths.
    return outside(`${to?.path.slice(-150) ?? ''}()`, to?.self ? { self: to.self } : {})
  }

  #follow(to: Located<'function'>, call: Call): Value {
    const { code } = to
    const bound = boundBy(code, call.types, to.bound)
    const typed = code.returns && { type: code.returns, module: to.scope.module, bound }
    // A function may be entered once more from within itself; the third time is refused. One round
    // of recursion is enough to see what it does with its own result.
    const isAgain = this.#running.filter((one) => one === code).length > 1
    if (isAgain || this.#running.length > deepest || this.#steps > this.#most) {
      // Without following the body, the declared type of the result is the best answer there is.
      return typed && !isVague(typed.type) ? this.instance(typed) : unknown
    }
    // An object bound to the function comes first. That of the call counts only for functions that
    // are written with a receiver.
    const self = to.self ?? (code.receiver ? call.self : undefined)
    const scope = new Scope(to.scope.module, to.scope, self, bound)
    if (code.receiver?.name && self) scope.names.set(code.receiver.name, self)
    code.parameters.forEach((parameter, index) => {
      this.#parameter(parameter, index, call, scope)
    })
    const frame: Frame = { returned: [], given: [] }
    this.#followed.add(code)
    this.#running.push(code)
    let isOver = false
    try {
      isOver = this.execute(code.body, scope, frame)
    } finally {
      // Taken off even when something throws; a leftover entry would mislead both the recursion
      // test and `super`.
      this.#running.pop()
    }
    // Who comes to its end without a word gives nothing back.
    const isSilent = frame.returned.length === 0 && !isOver && code.body.length > 0
    const value = isSilent && !typed ? constant(null) : eitherOf(frame.returned)
    // What a function makes is known by that function.
    if (value.is === 'function' && !value.code.name) value.name ??= code.name
    return typed ? this.typed(value, typed) : value
  }

  #parameter(parameter: Parameter, index: number, call: Call, scope: Scope): void {
    const { name, to = name, type, value: usual, rest } = parameter
    // A name goes before a position. A rest parameter takes all that are left from its position
    // on.
    let value = rest ? list(call.args.slice(index)) : (call.named.get(name) ?? call.args[index])
    // Evaluated in the scope of the function, where the parameters before this one are bound
    // already.
    if (!isKnown(value) && usual) value = this.evaluate(usual, scope)
    const typed = type && typedIn(scope, type)
    // `authenticate(true)` means just that for the whole of the call.
    if (value?.is === 'constant' && typeof value.value === 'boolean') value = { ...value, isSure: true }
    // The type of a rest parameter isn't applied: the list of its values stays as it was
    // collected.
    this.bind(to, typed && !rest ? this.typed(value, typed) : (value ?? unknown), scope, (local, found) =>
      scope.names.set(local, found),
    )
  }

  #construct(to: Located<'type'>, call: Call): Value {
    // Some packages make something of their own of the types that build on theirs.
    for (const type of to.code.bases) {
      const base = this.meanings.of({ type, module: to.module })
      // The first foreign base with knowledge under its name and `.new` decides what is made; then
      // neither fields nor constructor are looked at.
      const made = base.is === 'foreign' && this.#native(`${base.name}.new`, { ...call, self: to })
      if (made) return made
    }
    const typed: Typed = { type: { is: 'named', name: to.code.name, of: [] }, module: to.module }
    const made: Value = { ...object([]), type: typed }
    // The unfinished object is `this` for the values of its fields, so a field can use those set
    // before it.
    const scope = new Scope(to.module, to.module.scope, made)
    const meaning = this.meanings.of(typed)
    for (const field of to.code.fields) {
      if (field.value && !field.fixed) made.members.set(field.name, this.evaluate(field.value, scope))
    }
    // Bases are searched too, so a class without a constructor of its own runs the inherited one.
    const maker = meaning.is === 'defined' ? this.#method(meaning, /^(?:constructor|__init__)$/) : undefined
    if (maker) this.#follow({ ...maker, self: made }, call)
    else {
      // With no constructor in sight, arguments fill the fields directly, by name or else by
      // position: the second argument goes to the second field.
      for (const [name, value] of call.named) made.members.set(name, value)
      to.code.fields.forEach((field, index) => {
        const value = call.named.get(field.name) ?? call.args[index]
        if (value) made.members.set(field.name, value)
      })
    }
    return made
  }

  /** A member of a value, as `value.name` means it. */
  member(value: Value, name: string, module: Module): Value {
    switch (value.is) {
      case 'either':
        return eitherOf(value.of.map((one) => this.member(one, name, module)))
      case 'module': {
        // A name may stand for several modules, as when a package has many files; the first that
        // exports the member answers.
        for (const one of value.modules) {
          const found = this.names.exported(one, name, 'value')
          if (found) return found
        }
        return unknown
      }
      case 'outside': {
        // Knowledge may compute a member right away. Otherwise the path grows by the name, and a
        // later call looks it up as a whole.
        const known = this.#members.get(`${value.path}.${name}`)?.(value, this)
        return known ?? outside(`${value.path}.${name}`, { self: value })
      }
      case 'input':
        // What texts and lists can do is no member of what was sent.
        if (this.#calls.has(`input.${name}`)) return outside(`input.${name}`, { self: value })
        return { is: 'input', input: value.input.get(name) }
      case 'function':
        // A path of Rust begins with a module, though a function may have the same name.
        if (module.language === 'rust') return outside(`${value.code.name}.${name}`)
        return outside(`function.${name}`, { self: value })
      case 'text':
      case 'list':
      case 'constant': {
        const known = this.#members.get(`${value.is}.${name}`)?.(value, this)
        if (known) return known
        return outside(`${value.is}.${name}`, { self: value })
      }
      case 'shaped': {
        // Only what the schema lists as a property has a shape here; other names may still be
        // methods that a library knows.
        const property = recordOf(value.schema.properties)[name]
        return isRecord(property) ? shaped(property) : outside(`shaped.${name}`, { self: value })
      }
      case 'unknown':
        return this.#calls.has(`any.${name}`) ? outside(`any.${name}`, { self: value }) : unknown
      case 'object': {
        // What was set on the object goes before what its type defines, and both before the values
        // that were spread into it.
        const own = value.members.get(name) ?? (value.type && this.#ownMember(value, name, module))
        if (own) return own
        for (const one of value.like ?? []) {
          const found = this.member(one, name, module)
          if (isKnown(found)) return found
        }
        if (this.#calls.has(`object.${name}`)) return outside(`object.${name}`, { self: value })
        // The last resort: what the values of a map are said to be, then the bare name with its
        // object, and unknown for an object without a type.
        return value.each ?? (value.type ? outside(name, { self: value }) : unknown)
      }
      case 'type':
      case 'instance':
        return this.#ownMember(value, name, module) ?? outside(name, { self: value })
    }
  }

  /** A member that the type of a value defines, or one that it builds on. */
  #ownMember(value: Value, name: string, module: Module): Value | undefined {
    if (value.is === 'type') {
      // A static value that has been set replaces what the definition says.
      const set = value.statics.get(name)
      if (set) return set
    }
    if (value.is === 'object' && value.members.has(name)) return value.members.get(name)
    const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
    const meaning: Meaning | undefined =
      value.is === 'type'
        ? { is: 'defined', code: value.code, module: value.module, bound: new Map() }
        : typed && this.meanings.of(typed)
    if (!meaning) return undefined
    if (meaning.is === 'form') {
      // A type written out in place has no code of its own, so its members are made from the types
      // of its fields.
      const fields = meaning.type.is === 'object' ? meaning.type.fields : []
      const type = fields.find((one) => one.name === name)?.type
      return type ? this.instance({ ...meaning.typed, type }) : undefined
    }
    return meaning.is === 'defined' ? this.#defined(meaning, value, name, module) : undefined
  }

  #defined(
    meaning: Meaning & { is: 'defined' },
    self: Value,
    name: string,
    module: Module,
    seen: readonly unknown[] = [],
  ): Value | undefined {
    const { code, module: home, bound } = meaning
    // Inherited methods are left out because the bases are gone through below, one by one,
    // together with the types of packages among them.
    const method = this.#method(meaning, name, false)
    if (method) {
      // A method without a body belongs to an interface or the like. If just one class implements
      // it, that one is used; otherwise the empty method stays, and the type of its result still
      // tells something.
      const isOpen = method.code.body.length === 0 && self.is !== 'type'
      return (isOpen && this.#implemented(meaning, name)) || { ...method, self }
    }
    const field = code.fields.find((one) => one.name === name)
    // Scripts use the value of a choice, others the choice itself.
    const isChoice = code.sort === 'enum' && !/^(?:javascript|python)$/.test(home.language)
    if (field && isChoice && self.is === 'type') {
      return { is: 'instance', typed: { type: named(code.name), module: home }, variant: name }
    }
    if (field) return this.#field(field, self, home, bound)
    const inner = code.inner.find((one) => one.name === name)
    if (inner) return { is: 'type', code: inner, module: home, statics: new Map() }
    for (const base of this.meanings.bases(meaning)) {
      const of = this.meanings.of(base)
      // `seen` holds the definitions on the way here, so bases that lead back to each other end
      // the search.
      if (of.is === 'defined' && !seen.includes(of.code)) {
        const found = this.#defined(of, self, name, module, [...seen, code])
        if (found) return found
      }
      // What a package's type does is known by that type's name.
      if (of.is !== 'foreign') continue
      // A property that is known gives its value at once; a method that is known gives a path to
      // be called later, with the types that the base was given.
      const known = this.#members.get(`${of.name}.${name}`)?.(self, this)
      if (known) return known
      if (this.#calls.has(`${of.name}.${name}`)) {
        return outside(`${of.name}.${name}`, { self, types: of.of })
      }
    }
    return undefined
  }

  /** What the only type that builds on this one does under that name. */
  #implemented(meaning: Meaning & { is: 'defined' }, name: string): Value | undefined {
    const { code, module, bound } = meaning
    const found = this.program.building(module.language, code.name).flatMap((other) =>
      [...other.types.values()].flatMap((type) => {
        if (type.code.sort !== 'class') return []
        const base = type.code.bases
          .map((one) => this.meanings.of({ type: one, module: other }))
          .find((one) => one.is === 'defined' && one.code === code)
        return base?.is === 'defined' ? [{ type, base }] : []
      }),
    )
    const [only] = found
    // With two or more classes nobody can say which one is meant, so none is picked.
    if (!only || found.length > 1) return undefined
    // `Store<T> implements Reads<T>`: the same for both.
    const own = new Map(
      [...only.base.bound].flatMap(([parameter, { type }]) => {
        // With `Store<T> implements Reads<U>`, the base binds `U` to `T`, and the interface at
        // hand binds `U` to `User`; so `T` of the class becomes `User`.
        const stands = bound.get(parameter)
        return stands && type.is === 'named' ? [[type.name, stands]] : []
      }),
    )
    const typed: Typed = { type: named(only.type.code.name), module: only.type.module, bound: own }
    const of = this.meanings.of(typed)
    const method = of.is === 'defined' ? this.#method(of, name) : undefined
    return method && { ...method, self: { is: 'instance', typed } }
  }

  #field(field: Field, self: Value, module: Module, bound: ReadonlyMap<string, Typed>): Value {
    if (self.is === 'type' && field.value) {
      const known = self.statics.get(field.name)
      if (known) return known
      // One that is computed from itself has no value yet.
      self.statics.set(field.name, unknown)
      // Computed at first use and then kept in the statics, so that all who read it from this type
      // value get the same object.
      const value = this.evaluate(field.value, new Scope(module, module.scope, self))
      self.statics.set(field.name, value)
      return value
    }
    if (field.type) {
      // For an object, the declared type goes before the initial value, which is only used when
      // the type tells nothing.
      const typed = this.instance({ type: field.type, module, bound })
      if (isKnown(typed)) return typed
    }
    return field.value ? this.evaluate(field.value, new Scope(module, module.scope, self)) : unknown
  }

  #method(
    meaning: Meaning & { is: 'defined' },
    name: string | RegExp,
    inherited = true,
  ): Located<'function'> | undefined {
    const { code, module, bound } = meaning
    const is = (one: FunctionCode) => (typeof name === 'string' ? one.name === name : name.test(one.name))
    const own = code.methods.find(is)
    if (own) return { is: 'function', code: own, scope: module.scope, bound }
    if (typeof name === 'string' && (module.language === 'go' || module.language === 'rust')) {
      // Go and Rust define methods apart from their type, perhaps in another file. They are listed
      // there as `User.save` and run in the scope of the file they stand in.
      for (const one of this.names.siblings(module)) {
        const found = one.methods.get(`${code.name}.${name}`)
        if (found) return { is: 'function', code: found, scope: one.scope }
      }
    }
    if (!inherited) return undefined
    for (const base of this.meanings.bases(meaning)) {
      const of = this.meanings.of(base)
      const found = of.is === 'defined' && of.code !== code ? this.#method(of, name) : undefined
      if (found) return found
    }
    return undefined
  }

  /** What a loop over a value goes through. */
  itemsOf(value: Value): Value[] {
    const one = oneOf(value)
    // The list's own array and not a copy: whoever changes the list while going through its items
    // has to copy them first.
    if (one.is === 'list') return one.items
    if (one.is === 'input') return [{ is: 'input', input: one.input.any }]
    if (one.is === 'shaped' && isRecord(one.schema.items)) return [shaped(one.schema.items)]
    // A value of which nothing is known still gives one unknown item, so that the body of a loop
    // over it is followed once.
    return [one.is === 'object' ? (one.each ?? unknown) : unknown]
  }
}

/** A type as it is meant here, where names may stand for others. */
const typedIn = ({ module, types }: Scope, type: Type): Typed => ({ type, module, bound: types })

/** `decode[User](r)` says what the `T` of that function is. */
const boundBy = ({ types = [] }: FunctionCode, given: readonly Typed[], bound: Typed['bound']) =>
  types.length > 0 && given.length > 0
    ? new Map([
        ...(bound ?? []),
        ...types.flatMap((name, index) => (given[index] ? [[name, given[index]] as const] : [])),
      ])
    : bound

/** In these, a name may mean a member of the object that it is used in. */
const hasOwnNames = ({ language }: Module) => language === 'java' || language === 'csharp'

/**
 * A path without a dot comes back whole, since the position -1 becomes 0.
 */
const lastOf = (path: string) => path.slice(path.lastIndexOf('.') + 1)

/**
 * Gives a hole a readable name taken from its expression: the variable or member, a text used as a
 * key, the function that was called, or `value`.
 */
const nameOf = (one: Expression | undefined): string => {
  if (one?.is === 'name' || one?.is === 'member') return one.name
  if (one?.is === 'item' && one.at.is === 'text') return one.at.value
  if (one?.is === 'call') {
    // `os.Getenv("BASE")`
    const [first] = one.args
    const name = nameOf(one.to)
    // Here the function is `Getenv`, which fits the pattern, so the name is `BASE`; any other call
    // is named after its function.
    return /env|config/i.test(name) && first?.value.is === 'text' ? first.value.value : name
  }
  // The first part of a choice gives the name: for `port ?? 80` that is `port`.
  return one?.is === 'choice' ? nameOf(one.of[0]) : 'value'
}
