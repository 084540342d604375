import { type JsonObject, recordOf } from '../../base/record'
import { uniqueName } from '../../base/unique-name'
import {
  type Expression,
  type Field,
  type Mark,
  named,
  type Pattern,
  returnedIn,
  type Statement,
  type Type,
  type TypeCode,
  variableOf,
  type Way,
} from '../code'
import { askedBeside } from './asked-beside'
import { entriesOf } from './builtins'
import { byStatus, noteStatus } from './by-status'
import { isCaught } from './caught'
import type { Contract } from './contract'
import { isLast } from './expressions'
import { fill, filledIf } from './filled'
import { mayBeOf } from './fitting-type'
import type { Following, Frame } from './following'
import { notePut } from './last-put'
import { fieldsIn } from './meanings'
import { hasOwnNames, type Members } from './members'
import type { Names } from './names'
import { type Parted, partedBy } from './parted'
import { addsTo, partlyKnown } from './partly-known'
import { hasStatus, isRefusal, isTurnedDown } from './refusals'
import { maybeThere, Shape } from './shape'
import { storedIn } from './stored'
import { besideError, noteTogether } from './together'
import {
  allOf,
  atLeastNothing,
  constant,
  eitherOf,
  errorFound,
  hasHole,
  hole,
  Input,
  isKnown,
  isUndefined,
  keyOf,
  keysOf,
  type Located,
  list,
  type Module,
  membersOf,
  object,
  oneOf,
  plainTextOf,
  Scope,
  sizeOf,
  type Typed,
  takeWhole,
  text,
  textOf,
  texts,
  typedIn,
  unknown,
  unset,
  type Value,
  wholesIn,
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

/** `if w.status == 0 { w.WriteHeader(200) }`: that is what the response has without it. */
const asksIfBegun = (test: Expression): boolean =>
  test.is === 'same' &&
  !test.not &&
  test.left.is === 'member' &&
  /^status(?:Code)?$/i.test(test.left.name) &&
  test.right.is === 'constant' &&
  test.right.value === 0

/** What was made within a branch that may not be taken: inside of the branch, none of it is in doubt. */
class OwnWay {
  readonly names = new Set<string>()
  readonly made = new Set<Value>()
  readonly begun = new Set<Located<'object'>>()
  /** `if (…) $rules['key'] = 'required'; elseif (…) $rules['key'] = 'required'`: still, neither may be taken. */
  readonly repeated: [Set<string>, string][] = []

  leave(): void {
    for (const one of this.begun) one.optional = new Set(one.members.keys())
    for (const [optional, name] of this.repeated) optional.add(name)
  }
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
  /** How many branches around the current statement may not be taken. */
  doubts = 0
  /** How many `catch` blocks are around the current statement, also those of callers. */
  catching = 0

  constructor(
    private readonly tracer: Following,
    private readonly members: Members,
  ) {}

  /** The same since the current function began: only these branches matter to its own variables. */
  #ownDoubts = 0
  /** The branch that is being followed in the current function. */
  #way = new OwnWay()

  /** How many doubts there were when a function of Go made the value that it returned. */
  readonly #givenAt = new WeakMap<Value, number>()
  /** What the current function has returned so far. */
  returned: Value[] = []

  /** The whole of a function. */
  enter(body: readonly Statement[], scope: Scope, frame: Frame): boolean {
    const before = [this.#ownDoubts, this.#way, this.returned] as const
    this.#ownDoubts = 0
    this.#way = new OwnWay()
    this.returned = frame.returned
    try {
      return this.execute(body, scope, frame)
    } finally {
      ;[this.#ownDoubts, this.#way, this.returned] = before
    }
  }

  /** What a file does when it is loaded surely happens, even if the import stands in a branch that may not be taken. */
  certainly(follow: () => void): void {
    const before = [this.doubts, this.#ownDoubts] as const
    this.doubts = 0
    this.#ownDoubts = 0
    try {
      follow()
    } finally {
      ;[this.doubts, this.#ownDoubts] = before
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
    for (const [index, one] of body.entries()) {
      if (!this.tracer.goesOn()) {
        this.#skip(body.slice(index), scope)
        return true
      }
      try {
        const { language } = scope.module
        if (one.is === 'let' && one.value && language === 'javascript' && this.#isOfAnswer(scope)) {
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
        const isOver = this.#step(one, scope, frame)
        // What catches an error may be reached even if all of this returns.
        if (caught.length > 0) this.#catch(caught, errors)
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
        const holds = when ? this.holds(when, scope) : true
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
        this.doubts += doubt
        this.#ownDoubts += doubt
        const around = this.#way
        if (doubt > 0) this.#way = new OwnWay()
        const ends = this.execute(body, inner, frame)
        for (const [name, value] of narrowed) if (inner.names.get(name) === value) inner.names.delete(name)
        if (parted?.failing) others.set(parted.name, parted.failing)
        if (parted?.failing && ends) scope.set(parted.name, parted.failing)
        if (ends && when?.is === 'same') for (const [name, value] of otherwise) scope.set(name, value)
        if (doubt > 0 && !ends) left.push(this.#way)
        this.#way = around
        this.doubts -= doubt
        this.#ownDoubts -= doubt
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
        // `if … { w.WriteHeader(401); return }`: the code below does not answer with that status.
        if (ends && doubt > 0 && contract.status !== status) {
          contract.endStatus()
          contract.status = status
        }
        // `if isDown { w.WriteHeader(503) }; write(w, state)` answers with either.
        if (
          !ends &&
          doubt > 0 &&
          /^(?:go|java)$/.test(language) &&
          contract.status !== status &&
          contract.status
        )
          contract.doubtStatus(status)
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

  /** Whether an object may have members of any names: it has no type, or one such as `Record<string, User>`. */
  #isMap(typed: Typed | undefined): boolean {
    const meaning = typed && this.tracer.meanings.of(typed)
    return !meaning || (meaning.is === 'form' && meaning.type.is === 'map')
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

  /** Whether a test holds; undefined when only the running program knows. */
  holds(test: Expression, scope: Scope): boolean | undefined {
    if (test.is === 'choice' && test.holds) {
      if (scope.module.language === 'go' && this.tracer.isStarting && asksForPassword(test)) return false
      const enough = test.holds === 'any'
      const parts = test.of.map((part, at) => {
        // `name in query and query[name]`: the left side, which stands last here, decides whether the right one counts.
        const isBehind = scope.module.language === 'python' && (enough ? at > 0 : at === 0)
        this.doubts += Number(isBehind)
        const holds = this.holds(part, scope)
        this.doubts -= Number(isBehind)
        return holds
      })
      return parts.includes(enough) ? enough : parts.includes(undefined) ? undefined : !enough
    }
    if (scope.module.language === 'go' && this.tracer.contract.isAnswering && asksIfBegun(test)) return false
    const isThere = scope.module.language === 'php' ? this.#isHandedOver(test, scope) : undefined
    if (isThere !== undefined) return isThere
    if (scope.module.language === 'python' && test.is === 'same' && isNull(test.right)) {
      const isNone = this.#isNone(test.left, scope)
      if (isNone !== undefined) return isNone !== (test.not === true)
    }
    const value = this.tracer.evaluate(test, scope)
    const one = oneOf(value)
    this.tracer.contract.doubts(one)
    // `result.isFailed()`, where it may be one of several results
    if (value.is === 'either' && scope.module.language === 'javascript' && differ(value.of)) return undefined
    if (one.is === 'constant' && one.isSure) return Boolean(one.value)
    if (value.is === 'text' && value.isSure && scope.module.language === 'javascript')
      return value.text !== ''
    if (value.is === 'list' && value.isSure && scope.module.language === 'javascript') return true
    // `if (!handlers[request.method]) return response.status(405).end()`
    if (value.is === 'function' && scope.module.language === 'javascript' && this.tracer.contract.isAnswering)
      return true
    if (one.is === 'input' && scope.module.language === 'javascript' && this.#isOfAddress(test, one.input))
      return true
    if (one.is === 'input' && one.input.isAbsent) {
      this.tracer.contract.missedAt ??= this.tracer.contract.replies.length
      return false
    }
    if (scope.module.language === 'javascript' && value.is === 'text' && this.tracer.isSettled(test, scope))
      return hasHole(value.text) ? undefined : value.text !== ''
    if (scope.module.language === 'python' && this.tracer.isSettled(test, scope)) {
      // An argument that was not passed: `def register(name, prefix=None)`
      if (value.is === 'constant' && value.value === null) return false
      if (value.is === 'text' && value.text && !hasHole(value.text)) return true
      if (value.is === 'list' && value.items.length > 0 && !value.open) return true
    }
    if (scope.module.language === 'javascript' && test.is === 'member' && this.#isLeftOut(test, scope))
      return false
    // `if route.IsPublic`, where a table says that of some routes only
    if (this.tracer.isEmpty(test, scope)) return false
    // `if (!isset($this->settings[$name])) return false; return $this->settings[$name];` may be anything.
    const isChoice =
      value.is === 'constant' && typeof value.value === 'boolean' && !partlyKnown(this.tracer).has(value)
    return isChoice && this.tracer.isSettled(test, scope) ? value.value === true : undefined
  }

  /** Whatever is asked for at `/cars/:id`, there is an `id`: `if (id)`, but not `if (found)`, which may be the same. */
  #isOfAddress(test: Expression, input: Input): boolean {
    const { path, variables, isAnonymous } = this.tracer.contract
    const name = test.is === 'name' || test.is === 'member' ? test.name : ''
    return (
      input.schema === texts && !isAnonymous && variables.includes(name) && path.members.get(name) === input
    )
  }

  /** `data if data is not None else []`, where a helper was handed something, or nothing */
  #isNone(one: Expression, scope: Scope): boolean | undefined {
    const value = this.tracer.evaluate(one, scope)
    if (value.is === 'function' || value.is === 'type') return false
    if (value.is === 'list' && value.isSure) return false
    if (value.is === 'constant' && value.isSure) return value.value === null
    if (!this.tracer.isSettled(one, scope)) return undefined
    if (value.is === 'constant') return value.value === null
    return value.is === 'list' || value.is === 'text' || (value.is === 'object' && !value.type && !value.like)
      ? false
      : undefined
  }

  /** `if (! empty($errors))`, `$meta ? … : …`: a helper of PHP looks for what its caller has handed over. */
  #isHandedOver(test: Expression, scope: Scope): boolean | undefined {
    const asked = test.is === 'call' && test.to.is === 'name' ? test.to.name.replace(/^\\/, '') : ''
    const [only, another] = test.is === 'call' ? test.args : []
    if (/^(?:isset|filled)$/.test(asked) && only && !another) return this.#isHandedOver(only.value, scope)
    if (/^(?:is_null|empty|blank)$/.test(asked) && only && !another) {
      const isThere = this.#isHandedOver(only.value, scope)
      return isThere === undefined ? undefined : !isThere
    }
    if (test.is !== 'name' || !scope.isGiven(test.name)) return undefined
    const value = scope.find(test.name)!
    if (value.is === 'constant' && value.value === null) return value.isSure ? false : undefined
    if (value.is === 'text') return hasHole(value.text) || value.text === '' ? undefined : true
    return value.is === 'object' || (value.is === 'list' && !value.open) ? sizeOf(value) > 0 : undefined
  }

  /** What a script has found for a request, it may change before it answers. */
  #isOfAnswer({ module }: Scope): boolean {
    return /^(?:javascript|python)$/.test(module.language) && this.tracer.contract.isAnswering
  }

  /** `user.isNew = true`, `delete user.password`: from here on, that one has it, or has it no more. */
  #rowWith(row: Value, name: string, value: Value, scope: Scope): Value {
    const member = this.#ownDoubts > 0 ? this.#changedIn(row, name, value, scope) : value
    return { is: 'object', members: new Map([[name, member]]), like: [row] }
  }

  /** On a branch that may not be taken, it may keep what it had there. */
  #changedIn(row: Value, name: string, value: Value, { module }: Scope): Value {
    const before = this.tracer.member(row, name, module)
    if (value === unset) return maybeThere(before)
    return isUndefined(before) || !isKnown(before) ? maybeThere(value) : eitherOf([value, before])
  }

  /** Puts something else where a changed row came from: `files[i].url = …`, `folder.files[i].url = …` */
  #replace(place: Expression, value: Value, scope: Scope): void {
    if (place.is === 'typed') this.#replace(place.of, value, scope)
    else if (place.is === 'name' && place.name !== 'this') scope.set(place.name, value)
    else if (place.is === 'member') this.assign(place, value, scope)
    else if (place.is === 'item') {
      const before = oneOf(this.tracer.evaluate(place, scope))
      this.#replaceIn(place.of, new Map([[before, value]]), scope)
    }
  }

  #replaceIn(place: Expression, changed: ReadonlyMap<Value, Value>, scope: Scope): void {
    const all = oneOf(this.tracer.evaluate(place, scope))
    // Of a row's own list, only its schema is known: `for (const file of folder.files) delete file.password`
    const isOfRow = all.is === 'shaped' && all.schema.type === 'array'
    if (isOfRow) this.#replace(place, list([...changed.values()], true), scope)
    if (all.is === 'list' && all.items.some((one) => changed.has(one)))
      this.#replace(place, { ...all, items: all.items.map((one) => changed.get(one) ?? one) }, scope)
  }

  /** `route.isPublic`, where nothing of that was written for this one. */
  #isLeftOut(one: Extract<Expression, { is: 'member' }>, scope: Scope): boolean {
    if (!this.tracer.isStarting || !this.tracer.isSettled(one, scope)) return false
    const owner = oneOf(this.tracer.evaluate(one.of, scope))
    return owner.is === 'object' && !owner.type && owner.members.size > 0 && isLeftOut(owner, one.name)
  }

  #step(one: Statement, scope: Scope, frame: Frame): boolean {
    switch (one.is) {
      case 'let':
        this.#let(one, this.declared(one, scope), scope)
        if (one.value?.is === 'member' && typeof one.to === 'string') frame.fields.set(one.to, one.value)
        return false
      case 'set': {
        const value = this.tracer.evaluate(one.value, scope)
        if (isFresh(one.value) || value.is === 'outside') this.#way.made.add(value)
        if (one.to.is === 'name') frame.fields.delete(one.to.name)
        this.assign(one.to, value, scope)
        return false
      }
      case 'do':
        this.tracer.evaluate(one.value, scope)
        return false
      case 'return': {
        const value = this.#returned(one.value, scope, frame)
        if (scope.module.language === 'javascript') noteStatus(value, this.tracer.contract)
        frame.returned.push(value)
        return true
      }
      case 'give':
        frame.given.push(this.tracer.evaluate(one.value, scope))
        return false
      case 'throw':
        if (one.value) this.tracer.thrown.push(this.tracer.evaluate(one.value, scope))
        this.tracer.contract.isThrown ||=
          this.tracer.contract.isAnonymous && this.doubts === 0 && scope.module.language === 'javascript'
        return true
      case 'block': {
        const { fits } = one
        if (fits && !mayBeOf(this.tracer, this.tracer.evaluate(fits.of, scope), fits.types, scope))
          return false
        const inner = new Scope(scope.module, scope)
        // `catch { body = {} }`: what was there before may still be.
        const around = this.#way
        const doubt = one.catches === undefined ? 0 : 1
        if (doubt > 0) this.#way = new OwnWay()
        this.#ownDoubts += doubt
        this.catching += doubt
        // `const { error } = request.query; try { … } catch (error) { … }`: two things of one name.
        if (one.catches && scope.find(one.catches)) inner.names.set(one.catches, unknown)
        const error = one.catches && this.#caught(one.errors, scope.module)
        if (error) inner.names.set(one.catches!, error)
        const isKept = one.catches !== undefined && scope.module.language === 'javascript'
        const forget = isKept && this.tracer.contract.isAnswering && notedSoFar(this.tracer.contract)
        const isOver = this.execute(one.body, inner, frame)
        if (forget) forget()
        if (one.catches) inner.names.delete(one.catches)
        this.catching -= doubt
        this.#ownDoubts -= doubt
        this.#way = around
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
          this.bind(one.to, item, inner, (name, found) => {
            if (isWhole) inner.give(name, found)
            else inner.names.set(name, found)
          })
          this.execute(one.body, inner, frame)
          keepNames(this.tracer, scope, [inner])
          // `for (const user of users) delete user.password`
          const after = typeof one.to === 'string' ? inner.names.get(one.to) : undefined
          if (after?.is === 'object' && after !== item && after.like) changed.set(item, after)
        }
        if (changed.size > 0 && this.#isOfAnswer(scope)) this.#replaceIn(one.over, changed, scope)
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
    if (typeof one.to === 'string') this.#way.names.add(one.to)
    if (one.value && (isFresh(one.value) || value.is === 'outside')) this.#way.made.add(value)
    const isBegun = one.value?.is === 'object' && one.value.entries.length === 0 && !one.value.type
    if (isBegun && value.is === 'object' && scope.module.language === 'javascript') value.isBegun = true
    if (value.is === 'function' && typeof one.to === 'string' && !value.code.name) value.name ??= one.to
    // `const [method, path] = routes[name]` is as sure as what it was taken from.
    const isGiven =
      one.fixed &&
      one.value !== undefined &&
      (typeof one.to === 'string' || 'items' in one.to) &&
      this.tracer.isSettled(one.value, scope)
    this.bind(one.to, value, scope, (name, part) => {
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
  #catch(types: readonly Type[], since: number): void {
    const { thrown, meanings } = this.tracer
    const left = thrown.splice(since).filter((error) => !isCaught(meanings, error, types))
    thrown.push(...left)
  }

  #returned(given: Expression | undefined, scope: Scope, { returned }: Frame): Value {
    // `return undefined`, where a helper has found no token in an anonymous request
    const { contract } = this.tracer
    const isScript = scope.module.language === 'javascript' && contract.isAnonymous
    const isNone = isScript && given?.is === 'name' && given.name === 'undefined'
    const value = given && !isNone ? this.tracer.evaluate(given, scope) : constant(null)
    const isMade = given && (isFresh(given) || this.#way.made.has(value))
    if (isMade && scope.module.language === 'go') this.#givenAt.set(value, this.doubts)
    // A function that checks the requested address returns here for sure, if nothing before this line could return.
    const isOnly = contract.seen && returned.length === 0 && this.#ownDoubts === 0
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

  bind(to: Pattern, value: Value, scope: Scope, set: (name: string, value: Value) => void): void {
    if (typeof to === 'string') {
      // `_` discards a value, but in scripts it is a name like any other.
      if (to && (to !== '_' || scope.module.language === 'javascript')) set(to, value)
    } else if ('items' in to) {
      const lists = allOf(value).flatMap((one) => (one.is === 'list' ? [one.items] : []))
      const items =
        lists.length > 1
          ? to.items.map((_, index) => eitherOf(lists.map((one) => one[index])))
          : this.tracer.itemsOf(value)
      const isOpen = oneOf(value).is === 'list' && (oneOf(value) as Located<'list'>).open
      // `guard, err := jwt.New(options)`
      const isCall = scope.module.language === 'go' && oneOf(value).is === 'outside'
      to.items.forEach((part, index) => {
        // A call of unknown results, `user, err := find(id)`: the value is the first of them.
        const rest = isOpen ? items[0] : undefined
        const isLast = to.rest && index === to.items.length - 1
        const found = isLast
          ? list(this.tracer.itemsOf(value).slice(index), isOpen)
          : index === 0 && (isCall || items.length === 0)
            ? (rest ?? value)
            : (items[index] ?? rest ?? unknown)
        if (part !== null) this.bind(part, found, scope, set)
      })
    } else {
      for (const { key: written, to: inner, value: usual } of to.fields) {
        const holder = variableOf(written)
        const said = holder && plainTextOf(this.tracer.evaluate({ is: 'name', name: holder }, scope))
        const key = said || written
        let found = this.tracer.member(value, key, scope.module)
        if (usual) {
          const other = this.tracer.evaluate(usual, scope)
          // Its type may name properties that were not passed: `options: { method?: 'put' }`.
          if (isLeftOut(value, key) || isNowhere(found)) found = other
          else if (found.is === 'input') {
            // `{ id = null }` is no value to go on with.
            if (other.is !== 'constant' || other.value !== null) found.input.required ??= false
            found.input.resembles(other)
          }
          // `const { PREFIX = '/api' } = process.env`
          else if (found.is === 'outside' && found.data === undefined) found = eitherOf([found, other])
          else found = isKnown(found) ? found : other
        }
        this.bind(inner, found, scope, set)
      }
      if (to.rest)
        set(
          to.rest,
          withoutMembers(
            value,
            to.fields.map(({ key }) => key),
          ),
        )
    }
  }

  /**
   * PHP: `$days[$date] = 0`, where only the running program knows the keys: all hold the like. With a counter for its
   * key, it is a list.
   */
  #keyed(
    to: Extract<Expression, { is: 'item' }>,
    at: Value,
    owner: Value,
    value: Value,
    { isNew, isBegun }: { isNew: boolean; isBegun: boolean },
    scope: Scope,
  ): boolean {
    const isCounter = to.at.is === 'name' && /^(?:i|j|n|idx|index|count(?:er)?)$/i.test(to.at.name)
    // `$all[] = $one`
    if (to.at.is === 'other' || isCounter || at.is === 'constant') return false
    const isText = at.is === 'text' || (at.is === 'shaped' && at.schema.type === 'string')
    if (isNew) {
      const made: Value = { ...object([]), each: value }
      if (isBegun) this.#way.begun.add(made)
      this.#way.made.add(made)
      // `foreach ($rows as $key => $row) { $all[$key] = … }` may go through a list.
      const isMap = isText || to.at.is !== 'name'
      this.assign(to.of, isMap ? made : eitherOf([list([value], true), made]), scope)
      return true
    }
    // What isn't known of one of them isn't known of any.
    if (owner.is === 'list') return owner.items.some((one) => !isKnown(one))
    if (owner.is !== 'object' || owner.members.size > 0 || owner.like) return false
    if (!owner.each || isKnown(owner.each))
      owner.each = isKnown(value) ? eitherOf([owner.each, value]) : value
    return true
  }

  assign(to: Expression, value: Value, scope: Scope): void {
    if (to.is === 'typed') this.assign(to.of, value, scope)
    if (to.is === 'name') {
      const isLocal = scope.find(to.name) !== undefined
      const home = isLocal ? undefined : this.tracer.names.holding(scope.module, to.name)
      const owner = isLocal || !hasOwnNames(scope.module) ? undefined : scope.object
      if (home) home.scope.names.set(to.name, value)
      else if (owner?.is === 'object') owner.members.set(to.name, value)
      // On a branch that may not be taken, the variable may keep its value.
      else {
        const before = scope.find(to.name)
        // `query = result.data`: what was checked takes the place of what came.
        const isChecked = value.is === 'shaped' && before?.is === 'input' && before.input.isWhole
        const isSure = this.#ownDoubts === 0 || this.#way.names.has(to.name) || isChecked
        // `if name == "" { name = usual(user) }`: nobody needs to send it.
        if (!isSure && before?.is === 'input' && scope.module.language === 'go')
          before.input.required ??= false
        scope.set(to.name, isSure ? value : eitherOf([value, before]))
        this.#way.names.add(to.name)
      }
    }
    if (to.is !== 'member' && to.is !== 'item') return
    // `settings.mail = request.body`: the body will be read from there.
    if (scope.module.language === 'javascript' && !this.tracer.isStarting)
      for (const whole of wholesIn(value)) whole.isPassedOn ||= whole !== this.tracer.contract.header
    // `(file as Shown).url = …`
    const found = this.tracer.evaluate(to.of.is === 'typed' ? to.of.of : to.of, scope)
    const owner = oneOf(found)
    const at = to.is === 'member' ? text(to.name) : this.tracer.evaluate(to.at, scope)
    // `results[name] = result`, where only the running program knows the name
    const isAny = scope.module.language === 'javascript' && hasHole(textOf(at) ?? '')
    const isMapped = (scope.module.language === 'python' || isAny) && this.tracer.contract.isAnswering
    const name = isMapped ? plainTextOf(at) : (textOf(at) ?? (owner.is === 'object' ? keyOf(at) : undefined))
    // `$shop = []; $shop['name'] = 'Cars'`: lists and dictionaries of PHP begin alike.
    const isBegun = isFirst(to, scope)
    const isOwn = this.#ownDoubts === 0 || this.#way.made.has(owner)
    const isNew = isBegun || (owner.is === 'list' && owner.items.length === 0)
    if (isNew && scope.module.language === 'php' && name !== undefined && !/^\d+$/.test(name)) {
      const made = object([[name, value]])
      if (isBegun || isOwn) this.#way.made.add(made)
      else made.optional = new Set([name])
      if (isBegun) this.#way.begun.add(made)
      this.assign(to.of, made, scope)
      return
    }
    if (scope.module.language === 'php' && to.is === 'item' && name === undefined) {
      if (this.#keyed(to, oneOf(at), owner, value, { isNew, isBegun }, scope)) return
    }
    // `$order->count = $request->input('count')`: it is what the model has there.
    const kept =
      value.is === 'input' &&
      name !== undefined &&
      (owner.is === 'object' ? (owner.type ?? owner.like) : true)
    if (kept && scope.module.language === 'php') {
      const column = oneOf(this.tracer.member(owner, name, scope.module))
      if (column.is === 'shaped') value.input.becomes(column.schema)
    }
    const isPython = scope.module.language === 'python'
    // The code that puts a program together may be followed again: all stays there.
    if (isPython && value === unset && !this.tracer.contract.isAnswering) return
    if (isPython && to.is === 'item' && !(name && owner.is === 'shaped' && this.#isOfAnswer(scope)))
      addsTo(this.tracer, owner, name)
    // `order.name = data['name']`
    const held = owner.is === 'instance' ? owner.typed : owner.is === 'object' ? owner.type : undefined
    if (name && to.is === 'member' && scope.module.language === 'python')
      storedIn(this.tracer, held, name, value)
    // `request.body.owner = request.user.id`, but not `request.body.name = trimmed(request.body.name)`
    const isOwnPart = owner.is === 'input' && name !== undefined && to.is === (isPython ? 'item' : 'member')
    const isScript = scope.module.language === 'javascript'
    // `ctx.params.article = await find(ctx.params.slug)` is always one more.
    const isApart = isOwnPart && owner.input === this.tracer.contract.path
    const isWritten = (isScript || isPython) && (this.#ownDoubts === 0 || isApart)
    if (isOwnPart && isWritten && !owner.input.members.has(name))
      owner.input.written.set(name, this.#ownDoubts === 0 ? value : unknown)
    if (isScript && owner.is === 'input' && name !== undefined && owner.input.members.has(name))
      owner.input.renewed.add(name)
    // `data = order_schema.dump(order); data['notes'] = notes`
    const written = isPython && to.is === 'item' && to.at.is === 'text' ? Shape.in(owner)?.schema : undefined
    if (written && name && this.#isOfAnswer(scope)) {
      this.#replace(to.of, this.#rowWith({ is: 'shaped', schema: written }, name, value, scope), scope)
      return
    }
    if (owner.is === 'object') {
      if (name !== undefined && textOf(at) === undefined) {
        owner.keys ??= new Map()
        owner.keys.set(name, at)
      }
      if (name === undefined) notePut(owner, at, value)
      if (this.doubts > 0) this.members.doubt(owner, name)
      const isChange =
        owner.like !== undefined && name !== undefined && !owner.members.has(name) && this.#isOfAnswer(scope)
      if (name !== undefined && !isOwn && !owner.members.has(name) && !isChange) {
        owner.optional ??= new Set()
        owner.optional.add(name)
      } else if (name !== undefined && owner.optional?.delete(name) && !isOwn)
        this.#way.repeated.push([owner.optional, name])
      const [whole] = allOf(value).flatMap((one) => (one.is === 'input' ? (one.input.holder ?? []) : []))
      if (name === undefined && whole)
        owner.like = [...(owner.like ?? []), { is: 'input', input: whole.copied() }]
      // `by_owner[car.owner_id] = car`
      else if (name === undefined && isMapped && owner.members.size === 0 && this.#isMap(owner.type))
        owner.each = eitherOf([value, owner.each])
      else if (name === undefined) owner.open = true
      else if (isChange && !isOwn) owner.members.set(name, this.#changedIn(owner, name, value, scope))
      else {
        if (isMapped && owner.each && owner.members.size === 0) owner.open = true
        // `New(w).WithStatus(201)`: both ways of saying so are as sure as each other.
        const isAlike = this.doubts <= (this.#givenAt.get(owner) ?? -1)
        const isSure = this.doubts === 0 || this.#way.made.has(owner) || isAlike
        owner.members.set(name, isSure ? value : eitherOf([value, owner.members.get(name)]))
        // The object may come from several branches: each possible one gets the member.
        for (const one of allOf(found))
          if (one.is === 'object' && !one.members.has(name)) one.members.set(name, value)
      }
    } else if (name && owner.is === 'instance' && scope.module.language === 'php' && to.is === 'member') {
      // `$order->total = …` of a model that has no such column; the class of the thing itself has a field for it.
      const before = this.tracer.member(owner, name, scope.module)
      const isHeld = isKnown(before) && before.is !== 'outside'
      if (!isHeld && this.tracer.contract.isAnswering)
        this.#replace(to.of, this.#rowWith(owner, name, value, scope), scope)
    } else if (
      name &&
      (isPython ? /^shaped$/ : /^(?:shaped|instance)$/).test(owner.is) &&
      // `$shown = $order->toArray(); $shown['total'] = 3;`
      (this.#isOfAnswer(scope) || (to.is === 'item' && scope.module.language === 'php'))
    ) {
      // `for (const name in row) row[name] = Number(row[name])` says nothing of a single one.
      if (to.is === 'member' || to.at.is === 'text') {
        const row = this.#rowWith(owner, name, value, scope)
        const isOfEach = isScript && to.of.is === 'name' && scope.isGiven(to.of.name)
        if (isOfEach) this.tracer.contract.changed.set(owner, row)
        this.#replace(to.of, row, scope)
      }
    } else if (owner.is === 'type' && name) owner.statics.set(name, value)
    else if (owner.is === 'module' && name) {
      const home = owner.modules[0]?.scope.names
      // `if config.IsOpen { store.Clients = store.NewOpen() } else { store.Clients = store.NewGuarded() }`
      const isChosen = scope.module.language === 'go' && this.#ownDoubts > 0
      home?.set(name, isChosen ? eitherOf([value, home.get(name)]) : value)
    } else if (owner.is === 'list' && to.is === 'item') {
      // `guards := make([]Guard, len(all))` has nothing in it that says what it does.
      const isPlace = (one: Value) => one.is === 'instance' || (one.is === 'outside' && !one.args)
      if (value.is === 'function' && owner.open && owner.items.every(isPlace)) owner.items.length = 0
      // `handlers[handlers.length - 1] = caught(last)`
      if (isLast(to.at) && !owner.open) owner.items.pop()
      owner.items.push(value)
    } else if (name && /^(?:outside|function|list)$/.test(owner.is)) {
      if (owner.is === 'outside') {
        // `if is_new: response.status_code = 201` changes one that others may get as it was.
        const call = { ...this.tracer.callOf([value], scope.module), self: owner, data: { isSure: isOwn } }
        this.tracer.native(`${owner.path}.${name}=`, call)
        // `express.response.problem = function (error) { … }`
        this.tracer.native(`${owner.path}.*=`, { ...call, args: [value, text(name)] })
      }
      this.members.put(owner, name, value)
    }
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

/** `const { password, ...rest } = user` */
function withoutMembers(value: Value, names: readonly string[]): Value {
  const one = oneOf(value)
  if (!/^(?:object|instance|shaped)$/.test(one.is)) return value
  return { is: 'object', members: new Map(names.map((name) => [name, unset])), like: [one] }
}

const isNull = (one: Expression): boolean => one.is === 'constant' && one.value === null

const isFresh = ({ is }: Expression): boolean => is === 'object' || is === 'list' || is === 'joined'

/** `$answer['status'] = 'ok'`, where nothing has been put into `$answer` before. */
const isFirst = (to: Expression, scope: Scope): boolean =>
  to.is === 'item' &&
  to.of.is === 'name' &&
  !/^(?:_|this$|GLOBALS$)/.test(to.of.name) &&
  scope.find(to.of.name) === undefined

/** A value that is surely missing. */
const isNowhere = (value: Value): boolean =>
  value.is === 'constant' && value.value === null && value.isSure === true

const isLeftOut = (value: Value, name: string): boolean =>
  value.is === 'object' && !value.open && !value.like && !value.each && !value.members.has(name)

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

/** `if settings.User != "" && settings.Password != "" { … }`: a whole program has no password of its own unless it is set. */
const asksForPassword = ({ of, holds }: Extract<Expression, { is: 'choice' }>): boolean =>
  holds === 'all' &&
  of.every((one) => one.is === 'same' && one.not && one.right.is === 'text' && one.right.value === '') &&
  /user.*pass|pass.*user/i.test(JSON.stringify(of))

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

/** `if err != nil` */
const asksForError = (test: Expression): boolean => errorsIn(test).length > 0

/** The errors that are surely there where a test holds: `err != nil && !isRetry`. */
function errorsIn(test: Expression): string[] {
  if (test.is === 'choice' && test.holds === 'all') return test.of.flatMap(errorsIn)
  if (test.is !== 'same' || !test.not || test.left.is !== 'name') return []
  return /^err|err(?:or)?$/i.test(test.left.name) ? [test.left.name] : []
}

/** `return {'error': 'Which?'}, 400`, `return Response(status=400)` */
function saysRefusal(returned: Value): boolean {
  const one = oneOf(returned)
  const [, second] = one.is === 'list' ? one.items : []
  const status =
    second?.is === 'constant' ? second.value : one.is === 'outside' && recordOf(one.data as JsonObject).status
  return /^4\d\d$/.test(`${status}`)
}

/** `'name' in data` asks for a part, `data.get('name')` for what is in it. */
function partAskedBy(one: Expression, evaluate: (one: Expression) => Value): Value | undefined {
  const call = one.is === 'other' && one.gives === 'boolean' ? one.parts[0] : one
  if (call?.is !== 'call' || call.to.is !== 'member') return undefined
  if (call.to.name === 'get') return oneOf(evaluate(call))
  const [key] = call.args
  const owner = call.to.name === 'has' ? inputIn(oneOf(evaluate(call.to.of))) : undefined
  const name = key?.value.is === 'text' ? key.value.value : undefined
  if (!owner || !name) return undefined
  const input = owner.get(name)
  // The question itself has made it optional.
  input.required = true
  return { is: 'input', input }
}

/** `role not in ('owner', 'guest')` */
const isAmongTexts = (one: Expression): Expression | undefined =>
  one.is === 'choice' &&
  one.holds === 'any' &&
  one.of.every((part) => part.is === 'same' && part.right.is === 'text')
    ? (one.of[0] as Extract<Expression, { is: 'same' }>).left
    : undefined

/** `validator.isEmail(who)`, `kinds.includes(kind)`, `/^[a-z]+$/.test(name)`: none of these holds for what is missing. */
const checkedBy = (one: Expression): Expression | undefined =>
  one.is === 'call' &&
  one.to.is === 'member' &&
  (/^(?:includes|test)$/.test(one.to.name) ||
    (/^is[A-Z]/.test(one.to.name) &&
      one.to.of.is === 'name' &&
      /^(?:validator|Number)$/.test(one.to.of.name)))
    ? one.args[0]?.value
    : typeTested(one, /^(?!undefined$)/)

/** `typeof age === 'number'`, if the type is one of these */
function typeTested(one: Expression, types: RegExp): Expression | undefined {
  if (one.is !== 'call' || one.to.is !== 'name' || one.to.name !== 'typeof') return undefined
  const [asked, type] = one.args
  return type?.value.is === 'text' && types.test(type.value.value) ? asked?.value : undefined
}

/** `!isFilled(name)`, `isBlank(name)`: a function of the program itself says what holds for something that is missing. */
function judgedMissing(test: Expression, evaluate: (one: Expression) => Value): Expression | undefined {
  const call = test.is === 'not' ? test.of : test
  if (call.is !== 'call' || call.to.is !== 'name' || call.args.length !== 1) return undefined
  const [asked] = call.args
  if (!/^(?:name|member)$/.test(asked!.value.is) || evaluate(call.to).is !== 'function') return undefined
  const said = evaluate({ ...call, args: [{ ...asked!, value: { is: 'constant', value: null } }] })
  const isFound = said.is === 'constant' && said.value === (test.is !== 'not')
  return isFound ? asked!.value : undefined
}

/** What a request has to bring for a test of a script not to hold: `!name || typeof age !== 'number'`. */
function inputsMissedIn(test: Expression, evaluate: (one: Expression) => Value): Input[] {
  if (test.is === 'choice' && test.holds === 'any')
    return test.of.flatMap((one) => inputsMissedIn(one, evaluate))
  const part = test.is === 'not' ? partAskedBy(test.of, evaluate) : undefined
  if (part) return partIn(part)
  const lacking = lackedIn(test) ?? judgedMissing(test, evaluate)
  if (lacking) return partIn(oneOf(evaluate(lacking)))
  const asked =
    test.is === 'not'
      ? (isAmongTexts(test.of) ?? checkedBy(test.of) ?? test.of)
      : test.is === 'same' && !test.not && test.right.is === 'constant' && test.right.value === null
        ? test.left
        : typeTested(test, /^undefined$/)
  const value = asked && /^(?:name|member)$/.test(asked.is) ? oneOf(evaluate(asked)) : undefined
  return partIn(value)
}

/** PHP: `empty($name)`, `! isset($kinds[$kind])`, `! in_array($kind, $kinds)` hold for what is missing. */
function lackedIn(test: Expression): Expression | undefined {
  const call = test.is === 'not' ? test.of : test
  if (call.is !== 'call' || call.to.is !== 'name') return undefined
  const asks =
    test.is === 'not' ? /^\\?(?:isset|filled|in_array|array_key_exists)$/ : /^\\?(?:empty|blank|is_null)$/
  const asked = asks.test(call.to.name) ? call.args[0]?.value : undefined
  const key = asked?.is === 'item' && asked.at.is !== 'text' ? asked.at : asked
  return key && /^(?:name|member|item)$/.test(key.is) ? key : undefined
}

/** The part of a request that this is, or that an uploaded file came as. */
function partIn(value: Value | undefined): Input[] {
  const input = inputIn(value)
  return input?.isPart ? [input] : []
}
const inputIn = (value: Value | undefined): Input | undefined => {
  if (value?.is === 'input') return value.input
  return value?.is === 'outside' && value.data instanceof Input ? value.data : undefined
}

/** What a test finds empty: `order.Name == "" || len(order.Items) == 0`; or the error that it finds: `err != nil`. */
function missedIn(test: Expression): Expression[] {
  if (test.is === 'choice' && test.holds === 'any') return test.of.flatMap(missedIn)
  // `id, ok := c.GetQuery("id"); if !ok { … }`
  if (test.is === 'not' && test.of.is === 'name') return [test.of]
  // `order.Number.IsZero()`, `order.Amount <= 0`
  if (test.is === 'call' && test.args.length === 0 && test.to.is === 'member')
    return /^Is(?:Zero|Nil|Empty)$/.test(test.to.name) && test.to.of.is === 'member' ? [test.to.of] : []
  if (test.is === 'other' && refusesNothing(test)) return [test.parts[0]!]
  if (test.is !== 'same') return []
  const { left, right } = test
  if (test.not) return left.is === 'name' && right.is === 'constant' && right.value === null ? [left] : []
  const isNothing = (right.is === 'text' && !right.value) || (right.is === 'constant' && !right.value)
  const isAround =
    left.is === 'call' &&
    ((left.to.is === 'name' && left.to.name === 'len') ||
      (left.to.is === 'member' && left.to.name === 'TrimSpace'))
  const inner = isAround ? left.args[0]?.value : left
  return isNothing && inner && (/^(?:name|member)$/.test(inner.is) || isRead(inner)) ? [inner] : []
}

const refusesNothing = ({ compares, parts: [left, right] }: Extract<Expression, { is: 'other' }>): boolean =>
  left?.is === 'member' &&
  right?.is === 'constant' &&
  ((compares === '<=' && right.value === 0) || (compares === '<' && Number(right.value) > 0))

/** The member of which each case of a switch names a text. */
function chosenIn(ways: readonly Way[]): Extract<Expression, { is: 'member' }> | undefined {
  const tests = ways.flatMap(({ when }) =>
    when?.is === 'choice' && when.holds === 'any' ? when.of : (when ?? []),
  )
  const [first] = tests
  const asked = first?.is === 'same' ? first.left : undefined
  const isAlike = tests.every(
    (one) =>
      one.is === 'same' &&
      !one.not &&
      !(one.right.is === 'text' && !one.right.value) &&
      one.right.is !== 'constant' &&
      JSON.stringify(one.left) === JSON.stringify(asked),
  )
  return isAlike && asked?.is === 'member' ? asked : undefined
}

/** `c.Query("name")` */
const isRead = (one: Expression): boolean =>
  one.is === 'call' && one.to.is === 'member' && one.args.length === 1 && one.args[0]!.value.is === 'text'

/** Whether some of these say yes, and others no. */
const differ = (values: readonly Value[]): boolean =>
  new Set(values.map((one) => (one.is === 'constant' && one.isSure ? Boolean(one.value) : undefined))).size >
  1
