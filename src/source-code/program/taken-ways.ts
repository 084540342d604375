import { type Expression, type Field, returnedIn, type Statement, type Way } from '../code'
import { askedBeside } from './asked-beside'
import { type Branches, OwnWay } from './branches'
import type { Contract } from './contract'
import { fill, filledIf } from './filled'
import type { Following, Frame } from './following'
import { keepNames } from './kept-names'
import { fieldsIn } from './meanings'
import { asksForError, chosenIn, errorsIn, inputsMissedIn, missedIn } from './missed'
import { type Parted, partedBy } from './parted'
import { hasStatus, isRefusal, isTurnedDown, saysRefusal } from './refusals'
import { besideError } from './together'
import { eitherOf, errorFound, oneOf, Scope, unknown, type Value } from './values'

/** How things stood before a branch. */
interface Before {
  /** How many answers there were, and which status the next one had. */
  before: number
  status: Contract['status']
  /** How many errors had been thrown, and how many values returned. */
  errors: number
  given: number
}

/** Follows the ways that a program may take, and notes what it refuses to go on without. */
export class TakenWays {
  constructor(
    private readonly tracer: Following,
    private readonly branches: Branches,
  ) {}

  /** The ways that may be taken; whether all of them end here. */
  choose(ways: readonly Way[], scope: Scope, frame: Frame): boolean {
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
        const ends = this.tracer.execute(body, inner, frame)
        for (const [name, value] of narrowed) if (inner.names.get(name) === value) inner.names.delete(name)
        if (parted?.failing) others.set(parted.name, parted.failing)
        if (parted?.failing && ends) scope.set(parted.name, parted.failing)
        if (ends && when?.is === 'same') for (const [name, value] of otherwise) scope.set(name, value)
        if (doubt > 0 && !ends) left.push(this.branches.way)
        this.branches.way = around
        this.branches.doubts -= doubt
        this.branches.ownDoubts -= doubt
        if (isAsked && ends) this.#noteRefusedInGo(when, body, { before, status }, scope, frame)
        // `switch order.Kind { case "now": … default: fail(w, 422); return }`
        if (chosenBy && ends && !frame.isSplit) {
          const said = contract.repliesFrom(before, status)
          if (isRefusal(said, frame.returned.at(-1))) this.#need(chosenBy, scope)
        }
        if (when) this.#noteRefusedInScript(when, ends, { before, status, errors, given }, scope, frame)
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
      if (isAny) OwnWay.join(left, this.branches.way)
      else for (const one of left) one.leave()
      keepNames(this.tracer, scope, taken, isAny)
      if (narrows) fill(scope, behind)
    }
  }

  /** What a branch of Go refuses for want of something, requests have to bring. */
  #noteRefusedInGo(
    when: Expression,
    body: readonly Statement[],
    { before, status }: Pick<Before, 'before' | 'status'>,
    scope: Scope,
    frame: Frame,
  ): void {
    const { contract } = this.tracer
    const said = contract.repliesFrom(before, status)
    const isRefused = isRefusal(said, frame.returned.at(-1)) || isTurnedDown(contract.replies.slice(before))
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

  /** The same in scripts, Python and PHP. */
  #noteRefusedInScript(
    when: Expression,
    ends: boolean,
    { before, status, errors, given }: Before,
    scope: Scope,
    frame: Frame,
  ): void {
    const { contract, isCertain } = this.tracer
    const { language } = scope.module
    const isScript = language === 'javascript' || (/^(?:python|php)$/.test(language) && !contract.isAnonymous)
    // `if (!$shop) abort(400)` goes no further, either.
    const isAborted = language === 'php' && contract.replies.length > before
    const isAnswer = contract.isAnswering && (isCertain || language === 'javascript')
    if (!(ends || isAborted) || !isScript || !isAnswer) return
    const said = contract.repliesFrom(before, status)
    const isRefused =
      said.length > 0
        ? said.every((one) => one.startsWith('4'))
        : // What gives something back hasn't failed, whatever may be thrown on the way.
          (this.tracer.thrown.length > errors && !(language === 'python' && frame.returned.length > given)) ||
          frame.returned.slice(given).some(saysRefusal)
    if (isRefused && !frame.isSplit)
      // On a way that may not be taken, whether a request succeeds without it is tried later.
      for (const one of inputsMissedIn(when, (part) => this.tracer.evaluate(part, scope)))
        if (isCertain) one.required ??= true
        else one.isTested = true
    if (isCertain) frame.isSplit ||= !isRefused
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
}

/** `if (actor instanceof NextResponse) return actor`: that was answered where it was made. */
function answeredIn(test: Expression): string | undefined {
  const [left, right] = test.is === 'other' && test.isThing ? test.parts : []
  const isAnswer = right?.is === 'name' && /^(?:Next)?Response$/.test(right.name)
  return isAnswer && left?.is === 'name' ? left.name : undefined
}
