import { isRecord, listOf } from '../../base/record'
import type { Argument, Expression, Field, FunctionCode, Parameter, Type, TypeCode } from '../code'
import type { Contract } from '../program/contract'
import type { Meaning } from '../program/meanings'
import { type Call, type Knowledge, methodsOf, type Native, type Tracing } from '../program/natives'
import { Noted, once } from '../program/once'
import { type Located, type Module, oneOf, outside, type Typed, unknown, type Value } from '../program/values'
import { each } from '../types/basics'
import { isReference } from '../types/csharp-references'

// `class CarValidator : AbstractValidator<Car> { CarValidator() { RuleFor(car => car.Name).NotEmpty(); } }`, as the
// package FluentValidation has it: what a request has to bring.

/** What a rule says of one property; `within` are those of what it holds. */
interface Rule {
  path: readonly string[]
  isNeeded: boolean
  /** It isn't null. */
  isSome?: boolean
  /** It isn't 0, but may be null. */
  isOver?: boolean
  /** It is later than something, if it is a date. */
  isLater?: boolean
  within: readonly Rule[]
  /** It speaks of each item of a list, and not of that. */
  isForEach?: boolean
}

const rulesOf = once((): Map<Value, Rule[]> => new Map())
const noted = (tracer: Tracing, validator: Value): Rule[] => {
  const all = rulesOf(tracer)
  const own = all.get(validator) ?? []
  all.set(validator, own)
  return own
}

const rule = 'FluentRule'
const ruleIn = ({ self }: Call): Rule | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' && one.path === rule ? (one.data as Rule) : undefined
}

/** `car => car.Owner.Name` */
function pathIn({ body, parameters }: FunctionCode): string[] | undefined {
  const [last] = body
  let one: Expression | undefined = last?.is === 'return' ? last.value : undefined
  const path: string[] = []
  while (one?.is === 'member') {
    path.unshift(one.name)
    one = one.of
  }
  return one?.is === 'name' && one.name === parameters[0]?.name ? path : undefined
}

const ruleFor =
  (isForEach = false): Native =>
  (call) => {
    const { tracer, self, args, scope, module, line } = call
    const to = oneOf(args[0])
    const path = to.is === 'function' ? pathIn(to.code) : undefined
    const validator = self ? oneOf(self) : scope?.object
    const made: Rule = { path: path ?? [], isNeeded: false, within: [], isForEach }
    if (validator && path) noted(tracer, validator).push(made)
    if (self && path) {
      const [, name = ''] = /(\w+)\.RuleFor\(/.exec(tracer.program.excerpt(module.path, line, line)) ?? []
      outer.in(tracer)?.push([name, made])
    }
    return outside(rule, { data: made })
  }

const needing: Native = (call) => {
  const own = ruleIn(call)
  if (own) own.isNeeded = true
  return call.self
}

/** `GreaterThan(0)`, `InclusiveBetween(1, 5)`: a number that is left out is 0. */
const over =
  (least: number): Native =>
  (call) => {
    const from = oneOf(call.args[0])
    const own = ruleIn(call)
    const isNumber = from.is === 'constant' && typeof from.value === 'number'
    if (own && isNumber && Number(from.value) >= least) own.isOver = true
    if (own && !isNumber) own.isLater = true
    return call.self
  }

const allowsNull = /\bnull\b|NullOr|HasValue|\?\./

/** `start > DateTime.UtcNow` */
const isAfterNow = />=?\s*[\w.]*\b(?:(?:Utc)?Now|Today)\b/
/** One that is left out lies far back. */
const isDate = /^(?:DateTime(?:Offset)?|DateOnly|Instant|LocalDate(?:Time)?)$/

/** `Must(Currencies.Has)`, `Must(name => name.Length > 2)`: what doesn't speak of null wants something. */
const must: Native = (call) => {
  const own = ruleIn(call)
  const test = oneOf(call.args[0])
  // `Must((car, name) => …)` compares it with others.
  if (!own || test.is !== 'function' || test.code.parameters.length > 1) return call.self
  const { code, scope } = test
  const source = call.tracer.program.excerpt(scope.module.path, code.line, code.lastLine)
  if (!allowsNull.test(source)) own.isSome = true
  if (isAfterNow.test(source)) own.isLater = true
  return call.self
}

/** `.NotEmpty().When(car => car.IsSold)` says it for some requests alone. */
const sometimes: Native = (call) => {
  const own = ruleIn(call)
  if (own) Object.assign(own, { isNeeded: false, isSome: false, isOver: false, isLater: false, within: [] })
  return call.self
}

const withValidator: Native = (call) => {
  const own = ruleIn(call)
  const given = oneOf(call.args[0])
  // `SetValidator(new NotNullValidator())`
  const [, known = ''] =
    given.is === 'outside' ? (/^(NotNull|NotEmpty|GreaterThan)Validator\b/.exec(given.path) ?? []) : []
  if (known)
    return known === 'GreaterThan' && given.is === 'outside'
      ? over(0)({ ...call, args: [...(given.args ?? [])] })
      : needing(call)
  if (own && call.args[0]) own.within = [...own.within, ...rulesBy(call.tracer, oneOf(call.args[0]))]
  return call.self
}

/** A method that the program adds for its own rules: `RuleFor(car => car.Id).ValidId()`. */
const ownRule: Native = (call) => {
  const { tracer, module, self, args } = call
  const own = tracer.names.methods.extensions(module, String(call.data))[0]
  if (own && self) tracer.invoke(own, { ...call, self: undefined, args: [self, ...args] })
  return self
}

/** Those of a validator, also of one that is injected. */
function rulesBy(tracer: Tracing, validator: Value): readonly Rule[] {
  const own = rulesOf(tracer).get(validator)
  if (own || validator.is !== 'instance') return own ?? []
  const meaning = tracer.meanings.of(validator.typed)
  return meaning.is === 'defined' ? rulesIn(tracer, meaning) : []
}

const made = once((): Map<TypeCode, readonly Rule[]> => new Map())

function rulesIn(
  tracer: Tracing,
  { code, module }: Pick<Located<'type'>, 'code' | 'module'>,
): readonly Rule[] {
  const known = made(tracer).get(code)
  if (known) return known
  made(tracer).set(code, [])
  const validator = tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
  const found = rulesOf(tracer).get(oneOf(validator)) ?? []
  made(tracer).set(code, found)
  return found
}

/** The validators of a program, by the types that they are for. */
const validators = once((tracer: Tracing): Map<TypeCode, Located<'type'>[]> => {
  const all = new Map<TypeCode, Located<'type'>[]>()
  const look = (code: TypeCode, module: Module, around: readonly TypeCode[]): void => {
    for (const base of code.bases) {
      const [of] = base.is === 'named' && /(?:^|\.)(?:Abstract)?Validator$/.test(base.name) ? base.of : []
      if (of?.is !== 'named') continue
      // A type beside it comes before all others of its name.
      const beside = around.flatMap(({ inner }) => inner).find((one) => one.name === of.name)
      const meaning = tracer.meanings.of({ type: of, module })
      const meant = beside ?? (meaning.is === 'defined' ? meaning.code : undefined)
      if (meant) all.set(meant, [...(all.get(meant) ?? []), { is: 'type', code, module, statics: new Map() }])
    }
    for (const inner of code.inner) look(inner, module, [code, ...around])
  }
  const files = new Set(
    ['AbstractValidator', 'Validator'].flatMap((name) => tracer.program.building('csharp', name)),
  )
  for (const module of files) for (const { code } of module.types.values()) look(code, module, [])
  return all
})

/** What the code hands to a mediator while it answers a request, which has it checked. */
const handed = new WeakMap<Contract, Set<TypeCode>>()

export function noteSent({ contract, meanings }: Tracing, typed: Typed | undefined): void {
  const meaning = typed && meanings.of(typed)
  if (meaning?.is === 'defined') handed.set(contract, (handed.get(contract) ?? new Set()).add(meaning.code))
}

type Defined = Meaning & { is: 'defined' }

/** What a list holds, or the type itself. */
function itemOf(tracer: Tracing, typed: Typed): Defined | undefined {
  const meaning = tracer.meanings.of(typed)
  if (meaning.is === 'defined') return meaning
  if (meaning.is === 'foreign') return meaning.of[0] && itemOf(tracer, meaning.of[0])
  return meaning.type.is === 'list' ? itemOf(tracer, { ...meaning.typed, type: meaning.type.of }) : undefined
}

function applyRule(tracer: Tracing, rule: Rule, to: Defined, depth: number): void {
  const { path, isNeeded, isSome, isOver, isLater, within, isForEach } = rule
  let owner: Defined | undefined = to
  for (const [at, name] of path.entries()) {
    const [holder, field]: [Defined, Field] | [] = (owner && fieldOf(tracer, owner, name)) ?? []
    if (!holder || !field) return
    const type = field.type?.is === 'nullable' ? field.type.of : field.type
    const typed: Typed | undefined = type && { type, module: holder.module, bound: holder.bound }
    // `order.Owner.Name` fails without an owner.
    const isAround = at < path.length - 1
    const isAsked =
      isNeeded ||
      (isOver && field.type?.is !== 'nullable') ||
      (isLater && field.type?.is === 'named' && isDate.test(field.type.name)) ||
      (isSome && typed && isReference(tracer, typed))
    if (isAround || (isAsked && !isForEach)) needField(tracer, holder, field)
    owner = typed && itemOf(tracer, typed)
  }
  if (owner && depth < 5) applyRules(tracer, within, owner, depth + 1)
}

const applyRules = (tracer: Tracing, rules: readonly Rule[], to: Defined, depth = 0): void => {
  for (const rule of rules) applyRule(tracer, rule, to, depth)
}

/** A field, also of a type that this one builds on, and the type that has it. */
function fieldOf(tracer: Tracing, owner: Defined, name: string, depth = 0): [Defined, Field] | undefined {
  const own = owner.code.fields.find((one) => one.name === name)
  if (own) return [owner, own]
  for (const base of depth < 10 ? tracer.meanings.bases(owner) : []) {
    const above = tracer.meanings.of(base)
    const found = above.is === 'defined' ? fieldOf(tracer, above, name, depth + 1) : undefined
    if (found) return found
  }
  return undefined
}

/** Notes the fields that the rules for a type ask for, and those of what it holds. */
export function noteChecked(tracer: Tracing, meaning: Defined): void {
  for (const one of validators(tracer).get(meaning.code) ?? [])
    applyRules(tracer, rulesIn(tracer, one), meaning)
  for (const command of handed.get(tracer.contract) ?? [])
    for (const one of validators(tracer).get(command) ?? [])
      for (const {
        path: [first, ...path],
        ...rest
      } of rulesIn(tracer, one)) {
        const field = command.fields.find(({ name }) => name === first)
        const held = field?.type && tracer.meanings.of({ type: field.type, module: one.module })
        if (held?.is === 'defined' && held.code === meaning.code && path.length > 0)
          applyRules(tracer, [{ ...rest, path }], meaning)
      }
}

/** Rules that code adds to validators from outside, by what it calls these. */
type Outer = [string, Rule][]
const outer = new Noted<Outer>()
const heldBy = once((): Map<TypeCode, Outer> => new Map())

function outerIn(tracer: Tracing, { code, module }: Defined): Outer {
  const known = heldBy(tracer).get(code)
  if (known) return known
  const found: Outer = []
  heldBy(tracer).set(code, found)
  if (!tracer.program.excerpt(module.path, code.line, code.lastLine).includes('.RuleFor(')) return found
  outer.set(tracer, found)
  tracer.call({ is: 'type', code, module, statics: new Map() }, [], module)
  outer.set(tracer, undefined)
  return found
}

/**
 * A controller may have a validator of its own: `CarsController() { SharedValidator.RuleFor(car => car.Name).NotEmpty(); }`.
 * One called `PostValidator` is for that method alone.
 */
export function noteOwnChecks(tracer: Tracing, self: Value | undefined, body: Defined, path: string): void {
  const owner = self?.is === 'instance' ? tracer.meanings.of(self.typed) : undefined
  if (owner?.is !== 'defined') return
  const { method } = tracer.contract
  for (const [name, rule] of outerIn(tracer, owner)) {
    const [only] = /^(?:Post|Put|Patch)(?=[A-Z])/.exec(name) ?? []
    // What the address says is not asked for again.
    const isSaid = path.toLowerCase().includes(`{${rule.path[0]?.toLowerCase()}}`)
    if (!isSaid && (!only || only.toUpperCase() === method)) applyRules(tracer, [rule], body)
  }
}

/** `new CreateCar(request.Name, request.Color)`: what a request is taken apart for. */
function* madeIn(code: unknown): Generator<{ name: string; args: readonly Argument[] }> {
  if (Array.isArray(code)) for (const part of code) yield* madeIn(part)
  if (!isRecord(code)) return
  const { is, makes, to, args } = code
  if (is === 'call' && makes && isRecord(to) && typeof to.name === 'string')
    yield { name: to.name, args: listOf(args) as Argument[] }
  for (const part of Object.values(code)) yield* madeIn(part)
}

/** `mapper.Map<CreateCar>(request)`, `request.Adapt<CreateCar>()`: fields keep their names. */
function* mappedIn(code: unknown, whole: readonly string[]): Generator<Type> {
  if (Array.isArray(code)) for (const part of code) yield* mappedIn(part, whole)
  if (!isRecord(code)) return
  const { is, to, args, types } = code
  const [type] = listOf(types) as Type[]
  const isMapper = is === 'call' && isRecord(to) && /^(?:Map|Adapt)$/.test(`${to.name}`)
  const from =
    isMapper && isRecord(to) ? [to.of, ...(listOf(args) as Argument[]).map(({ value }) => value)] : []
  if (type && from.some((one) => isRecord(one) && one.is === 'name' && whole.includes(`${one.name}`)))
    yield type
  for (const part of Object.values(code)) yield* mappedIn(part, whole)
}

/** Notes the fields that a command wants to have which the handler fills with them, one by one. */
export function noteHandedOn(tracer: Tracing, { code, scope }: Located<'function'>, body: Defined): void {
  const { module } = scope
  const isBody = ({ type }: Parameter) => {
    const of = type && tracer.meanings.of({ type, module })
    return of?.is === 'defined' && of.code === body.code
  }
  const whole = code.parameters.filter(isBody).map(({ name }) => name)
  if (whole.length === 0) return
  for (const type of mappedIn(code.body, whole)) {
    const made = tracer.meanings.of({ type, module })
    for (const one of (made.is === 'defined' && validators(tracer).get(made.code)) || [])
      applyRules(tracer, rulesIn(tracer, one), body)
  }
  for (const { name, args } of madeIn(code.body)) {
    const made = tracer.meanings.of({ type: { is: 'named', name, of: [] }, module })
    const checks = made.is === 'defined' ? validators(tracer).get(made.code) : undefined
    if (made.is !== 'defined' || !checks) continue
    const maker = made.code.methods.find(
      (one) => one.name === 'constructor' && one.parameters.length >= args.length,
    )
    const places = (maker?.parameters ?? made.code.fields).map((one) => one.name.toLowerCase())
    const from = new Map(
      args.flatMap(({ name, value }, at): [string, string][] => {
        // `request.Start.UtcDateTime`
        const isOther = value.is === 'member' && /^(?:Value|UtcDateTime|DateTime|Date)$/.test(value.name)
        const part = isOther && value.of.is === 'member' ? value.of : value
        const isPart = part.is === 'member' && part.of.is === 'name' && whole.includes(part.of.name)
        return isPart ? [[name?.toLowerCase() ?? places[at] ?? '', part.name]] : []
      }),
    )
    for (const rule of checks.flatMap((one) => rulesIn(tracer, one))) {
      const field = rule.path.length === 1 ? from.get(rule.path[0]!.toLowerCase()) : undefined
      if (field) applyRules(tracer, [{ ...rule, path: [field] }], body)
    }
  }
}

function needField({ contract: { needed } }: Tracing, { code: { fields } }: Defined, { name }: Field): void {
  needed.set(fields, (needed.get(fields) ?? new Set()).add(name))
}

export const csharpValidation: Knowledge = {
  calls: {
    ...each('RuleFor any.RuleFor', ruleFor()),
    ...each('RuleForEach any.RuleForEach', ruleFor(true)),
    Include: ({ tracer, args, scope }) => {
      const validator = scope?.object
      if (validator && args[0]) noted(tracer, validator).push(...rulesBy(tracer, oneOf(args[0])))
      return undefined
    },
    // What stands in there holds for some requests alone.
    ...each('When WhenAsync Unless UnlessAsync RuleSet', () => unknown),
    ...methodsOf<Native>([rule], {
      ...each('NotEmpty NotNull', needing),
      GreaterThan: over(0),
      ...each('GreaterThanOrEqualTo InclusiveBetween', over(1)),
      ...each('When WhenAsync Unless UnlessAsync', sometimes),
      Must: must,
      SetValidator: withValidator,
      '*': ownRule,
    }),
  },
}
