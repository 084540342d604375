import { uniqueName } from '../../base/unique-name'
import {
  type Expression,
  type Field,
  type Mark,
  named,
  returnedIn,
  type Statement,
  type Type,
  type TypeCode,
  type Way,
} from '../code'
import { askedBeside } from './asked-beside'
import { type Assignments, isOfAnswer } from './assignments'
import { type Branches, OwnWay } from './branches'
import { entriesOf } from './builtins'
import { byStatus } from './by-status'
import { isCaught } from './caught'
import type { Contract } from './contract'
import { fill, filledIf } from './filled'
import { mayBeOf } from './fitting-type'
import type { Following, Frame } from './following'
import { asItIs, withStatus } from './given-back'
import { fieldsIn } from './meanings'
import type { Members } from './members'
import { asksForError, chosenIn, errorsIn, inputsMissedIn, missedIn } from './missed'
import type { Names } from './names'
import { type Parted, partedBy } from './parted'
import { partlyKnown } from './partly-known'
import { hasStatus, isRefusal, isTurnedDown, saysRefusal } from './refusals'
import { besideError, noteTogether } from './together'
import {
  allOf,
  atLeastNothing,
  constant,
  eitherOf,
  errorFound,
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
  textOf,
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
  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
    private readonly assignments: Assignments,
    private readonly branches: Branches,
  ) {}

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

  /** The ways that may be taken; whether all of them end here. */
  #choose(ways: readonly Way[], scope: Scope, frame: Frame): boolean {
    let isOver = true
    let isOpen = false
    let isAny = false
    const taken: Scope[] = []
    const left: OwnWay[] = []
    /** The variables that are filled wherever the tests so far don't hold, and those that are behind all of this. */
    const filled: string[] = []
    const behind: string[] = []
    const narrows = /^(?:php|javascript)$/.test(scope.module.language)
    /** What variables can still be after the tests so far. */
    const others = new Map<string, Value>()
    try {
      for (const { when, body } of ways) {
        const parted =
          when && scope.module.language === 'python' ? this.#part(when, scope, others) : undefined
        const holds = when ? this.tracer.holds(when, scope) : true
        if (holds === false) continue
        const inner = new Scope(scope.module, scope)
        const answer = when && scope.module.language === 'javascript' ? answeredIn(when) : undefined
        const narrowed = new Map([
          ...others,
          ...(answer ? [[answer, unknown] as const] : []),
          ...(parted?.holding ? [[parted.name, parted.holding] as const] : []),
        ])
        for (const [name, value] of narrowed) inner.names.set(name, value)
        if (narrows) fill(inner, [...filled, ...(when ? filledIf(when, true) : [])])
        // `if err != nil { respond(w, err, nil) }`: there, the helper needn't ask whether it is one.
        const failed = when && scope.module.language === 'go' ? errorsIn(when) : []
        const beside = (isThere: boolean) => failed.flatMap((name) => besideError(scope, name, isThere))
        for (const [name, value] of beside(true)) {
          narrowed.set(name, value)
          inner.names.set(name, value)
        }
        const otherwise = beside(false)
        if (when && scope.module.language === 'go') this.#tellOnly(when, scope, inner)
        for (const name of failed)
          if (!/^(?:outside|object)$/.test(oneOf(scope.find(name)).is)) inner.give(name, errorFound)
        // A later branch is in doubt, too, if an earlier one may be taken.
        const doubt = holds && !isOpen ? 0 : 1
        // `if (isWrong) throw …; else …`: whoever gets an answer was there.
        isOpen ||= !holds && body.at(-1)?.is !== 'throw'
        const { contract } = this.tracer
        const { language } = scope.module
        const isAsked = when && language === 'go' && this.tracer.isCertain
        const chosenBy = !when && language === 'go' && this.tracer.isCertain ? chosenIn(ways) : undefined
        const [before, status, errors] = [contract.replies.length, contract.status, this.tracer.thrown.length]
        const given = frame.returned.length
        this.branches.doubts += doubt
        this.branches.ownDoubts += doubt
        const around = this.branches.way
        if (doubt > 0) this.branches.way = new OwnWay(around)
        const ends = this.execute(body, inner, frame)
        for (const [name, value] of narrowed) if (inner.names.get(name) === value) inner.names.delete(name)
        if (parted?.failing) others.set(parted.name, parted.failing)
        if (parted?.failing && ends) scope.set(parted.name, parted.failing)
        if (ends && when?.is === 'same') for (const [name, value] of otherwise) scope.set(name, value)
        if (doubt > 0 && !ends) left.push(this.branches.way)
        this.branches.way = around
        this.branches.doubts -= doubt
        this.branches.ownDoubts -= doubt
        if (isAsked && ends) {
          const said = contract.repliesFrom(before, status)
          const isRefused =
            isRefusal(said, frame.returned.at(-1)) || isTurnedDown(contract.replies.slice(before))
          if (isRefused && !frame.isSplit)
            for (const one of missedIn(when)) {
              const field = one.is === 'name' ? frame.fields.get(one.name) : one
              if (field?.is === 'member') this.#need(field, scope)
              // An error that is only given back may be no refusal to whoever called this, and some may pass.
              else if ((said.length > 0 || hasStatus(frame.returned.at(-1))) && returnedIn(body).length <= 1)
                this.#ask(one, scope)
            }
          // `if !store.isOpen() { w.WriteHeader(204); return }`: who asks for something hasn't got it.
          const failure = contract.method === 'GET' ? /^(?:[45]|204|304)/ : /^[45]/
          const isFailed = said.length > 0 && said.every((one) => failure.test(one))
          frame.isSplit ||= !isRefused && !isFailed && !asksForError(when)
        }
        // `switch order.Kind { case "now": … default: fail(w, 422); return }`
        if (chosenBy && ends && !frame.isSplit) {
          const said = contract.repliesFrom(before, status)
          if (isRefusal(said, frame.returned.at(-1))) this.#need(chosenBy, scope)
        }
        const isScript =
          language === 'javascript' || (/^(?:python|php)$/.test(language) && !contract.isAnonymous)
        // `if (!$shop) abort(400)` goes no further, either.
        const isAborted = language === 'php' && contract.replies.length > before
        const { isCertain } = this.tracer
        const isAnswer = contract.isAnswering && (isCertain || language === 'javascript')
        if (when && (ends || isAborted) && isScript && isAnswer) {
          const said = contract.repliesFrom(before, status)
          const isRefused =
            said.length > 0
              ? said.every((one) => one.startsWith('4'))
              : // What gives something back hasn't failed, whatever may be thrown on the way.
                (this.tracer.thrown.length > errors &&
                  !(language === 'python' && frame.returned.length > given)) ||
                frame.returned.slice(given).some(saysRefusal)
          if (isRefused && !frame.isSplit)
            // On a way that may not be taken, whether a request succeeds without it is tried later.
            for (const one of inputsMissedIn(when, (part) => this.tracer.evaluate(part, scope)))
              if (isCertain) one.required ??= true
              else one.isTested = true
          if (isCertain) frame.isSplit ||= !isRefused
        }
        if (ends && doubt > 0) contract.backToStatus(status)
        // `if isDown { w.WriteHeader(503) }; write(w, state)` answers with either.
        if (!ends && doubt > 0 && /^(?:go|java|python)$/.test(language)) contract.doubtStatus(status)
        if (!ends) taken.push(inner)
        isOver &&= ends
        if (when) filled.push(...filledIf(when, false))
        if (when && isOver) behind.push(...filledIf(when, false))
        isAny = holds === true
        if (holds) return isOver
      }
      return false
    } finally {
      if (!isAny) for (const one of left) one.leave()
      keepNames(this.tracer, scope, taken, isAny)
      if (narrows) fill(scope, behind)
    }
  }

  /** `switch err.Status { case http.StatusNotFound: … }`: there, it is just that. */
  #tellOnly(test: Expression, scope: Scope, inner: Scope): void {
    const all = test.is === 'choice' && test.holds === 'any' ? test.of : [test]
    const found = all.map((one) => {
      if (one.is !== 'same' || one.not || one.left.is !== 'member' || one.left.of.is !== 'name')
        return undefined
      const value = this.tracer.evaluate(one.right, scope)
      const isStatus = value.is === 'outside' && /^http\.Status[A-Z]/.test(value.path)
      return isStatus ? ([`${one.left.of.name}.${one.left.name}`, value] as const) : undefined
    })
    const [name] = found[0] ?? []
    if (name && found.every((one) => one?.[0] === name))
      inner.told = new Map([...(scope.told ?? []), [name, eitherOf(found.map((one) => one?.[1]))]])
  }

  /** @param others what variables can still be after the tests before this one */
  #part(test: Expression, scope: Scope, others: ReadonlyMap<string, Value>): Parted | undefined {
    const own = new Scope(scope.module, scope)
    for (const [name, value] of others) own.names.set(name, value)
    return partedBy(test, own, (one, at) => this.tracer.evaluate(one, at))
  }

  /** `if order.Name == "" { w.WriteHeader(400); return }` */
  #need({ of, name }: Extract<Expression, { is: 'member' }>, scope: Scope): void {
    const owner = oneOf(this.tracer.evaluate(of, scope))
    const fields = this.#fieldsOf(owner)
    const { needed, body } = this.tracer.contract
    // `stored.Name == ""`: a stored order is like the one that was sent, and says nothing of that.
    const isOther = !body.into.has(owner) && [...body.into].some((one) => this.#fieldsOf(one) === fields)
    if (fields && !isOther) needed.set(fields, (needed.get(fields) ?? new Set()).add(name))
  }

  #fieldsOf(value: Value): readonly Field[] | undefined {
    const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
    const meaning = typed && this.tracer.meanings.of(typed)
    return meaning && fieldsIn(meaning)
  }

  /** `if c.Query("name") == "" { c.Status(400); return }`, or the same of the error of what was made of it */
  #ask(missed: Expression, scope: Scope): void {
    const value = this.tracer.evaluate(missed, scope)
    const input = value.is === 'input' ? value.input : askedBeside(this.tracer).get(value)
    if (input?.isPart) input.required ??= true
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
        const isEarly = language === 'python' && this.branches.ownDoubts > 0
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
      case 'block': {
        const { fits } = one
        if (fits && !mayBeOf(this.tracer, this.tracer.evaluate(fits.of, scope), fits.types, scope))
          return false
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
      case 'ways':
        return this.#choose(one.ways, scope, frame)
      case 'each': {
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
        const over =
          isMap && language === 'javascript' ? entriesOf(said) : isNames ? list(keysOf(said)) : said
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
      case 'function': {
        const { code } = one
        const value: Value = { is: 'function', code, scope }
        const isNew = scope.parent || !scope.names.has(code.name)
        if (isNew && !code.receiver) scope.names.set(code.name, value)
        const decorated = this.#decorate(code.marks, value, scope)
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
            module.language === 'javascript' ? this.#marked(one.code, scope) : innerType(one.code, module)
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
          this.#decorateMethods(one.code, scope)
          this.#decorate(one.code.marks, type ?? unknown, scope)
        }
        return false
    }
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

  /** A function may make several classes of one: what their decorators say depends on what it was handed. */
  #marked(code: TypeCode, scope: Scope): TypeCode {
    const said = <Part extends { marks: Mark[] }>(part: Part): Part => ({
      ...part,
      marks: part.marks.map((mark) => ({
        ...mark,
        args: mark.args.map((arg) => {
          const value = textOf(arg.value.is === 'object' ? undefined : this.tracer.evaluate(arg.value, scope))
          return value === undefined ? arg : { ...arg, value: { is: 'text' as const, value } }
        }),
      })),
    })
    const isMarked = [code, ...code.methods].some(({ marks }) => marks.length > 0)
    return isMarked ? { ...said(code), methods: code.methods.map(said) } : code
  }

  /** `@app.get('/')` is a call with the function or class below it. Returns that, or a wrapper with its name. */
  #decorate(marks: readonly Mark[], value: Value, scope: Scope): Value {
    let decorated = value
    // Once one decorator has made it a handler, those of unknown packages are not followed.
    let answers = false
    for (const mark of marks) {
      if (!mark.value) continue
      const decorator = this.tracer.evaluate(mark.value, scope)
      const isPart = decorator.is === 'outside' && decorator.data !== undefined
      answers ||= isPart
      if (answers && !isPart && decorator.is === 'outside') continue
      if (decorator.is === 'outside' || decorator.is === 'function') {
        const made = this.tracer.invoke(decorator, this.tracer.callOf([value], scope.module, mark.line))
        const isSame = made.is === 'function' && value.is === 'function' && made.code === value.code
        if (isSame && made.wraps) decorated = made
      }
    }
    return decorated
  }

  /** `@router.get('/')` may stand above a method, too; what is called with an object of its class is not known here. */
  #decorateMethods({ name, methods }: TypeCode, scope: Scope): void {
    const self: Value = { is: 'instance', typed: { type: named(name), module: scope.module } }
    for (const code of methods) {
      for (const { value, line } of code.marks) {
        if (value?.is !== 'call' || value.to.is !== 'member') continue
        const decorator = this.tracer.evaluate(value, scope)
        const isRouters = decorator.is === 'outside' && decorator.data !== undefined
        // `@Route.get('/books')`, where `Route` is a class of the program's own
        if (!isRouters && decorator.is !== 'function') continue
        const method: Value = { is: 'function', code, scope, ...(!code.fixed && { self }) }
        this.tracer.invoke(decorator, this.tracer.callOf([method], scope.module, line))
      }
    }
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

/**
 * In Python and PHP, a variable that is set within a branch exists after it: with one of the values of all branches.
 * @param isAny whether one of them is surely taken, so that what all of them give is not what it was before
 */
function keepNames(tracer: Following, scope: Scope, inner: readonly Scope[], isAny = false): void {
  if (!/^(?:python|php)$/.test(scope.module.language)) return
  for (const name of new Set(inner.flatMap(({ names }) => [...names.keys()]))) {
    const before = scope.find(name) ?? importedAs(tracer.names, scope.module, name)
    const isNothing = before?.is === 'constant' && before.value === null
    const found = inner.flatMap(({ names }) => names.get(name) ?? [])
    const isPast = isNothing || (isAny && found.length === inner.length)
    const all = [...(isPast || !before ? [] : [before]), ...found]
    const value = eitherOf(all)
    // `if found is None: found = {}`: of what was found before, nothing is known.
    const isTold = (one: Value) => isKnown(one) && one !== atLeastNothing
    const isOpen =
      !all.every(isTold) &&
      isKnown(value) &&
      allOf(value).every((one) => isPlaceholder(one) || saysFailed(one))
    const kept = isOpen && tracer.contract.isAnswering ? { ...value } : value
    if (kept !== value) partlyKnown(tracer).add(kept)
    scope.names.set(name, kept)
  }
}

/** Programs put these where they have nothing yet. */
const isPlaceholder = (value: Value): boolean =>
  (value.is === 'text' && value.text === '') ||
  (value.is === 'list' && value.items.length === 0) ||
  (value.is === 'object' && !value.type && !value.like && !value.each && value.members.size === 0)

/** `try: found = read(); except Failed as error: found = {'message': str(error)}`: others get what was read. */
const saysFailed = (value: Value): boolean =>
  value.is === 'object' &&
  value.members.size > 0 &&
  [...value.members.keys()].every((name) => /^(?:errors?|message|msg|detail|reason)$/i.test(name))

/** `except ImportError: reader = None`, where the lines before that have loaded it. */
const importedAs = (names: Names, module: Module, name: string): Value | undefined =>
  module.language === 'python' && module.code.imports.some(({ local }) => local === name)
    ? names.find(module, name, 'value')
    : undefined

/** A type within a function of Go or Rust: another function may have one of the same name, which is not this one. */
function innerType(code: TypeCode, { types, language }: Module): TypeCode {
  if (language !== 'go' && language !== 'rust') return code
  const isOther = (name: string) => (types.get(name)?.code.line ?? code.line) !== code.line
  const name = uniqueName(code.name, isOther, '')
  return name === code.name ? code : { ...code, name }
}

/** `if (actor instanceof NextResponse) return actor`: that was answered where it was made. */
function answeredIn(test: Expression): string | undefined {
  const [left, right] = test.is === 'other' && test.isThing ? test.parts : []
  const isAnswer = right?.is === 'name' && /^(?:Next)?Response$/.test(right.name)
  return isAnswer && left?.is === 'name' ? left.name : undefined
}
