import type { Expression, FunctionCode, Parameter, Statement, Type, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Located, Module, Value } from '../../program/values'

// Whether a handler, or what it hands a request's part to, refuses requests without that part.

/** It `fails` if what it gives back says so: `return Result.error("Which car?")`. */
type Outcome = 'throws' | 'fails' | 'returns' | 'goes on'

interface Sight {
  tracer: Tracing
  module: Module
  /** The methods of the class that the code stands in, and an object of it. */
  own: readonly FunctionCode[]
  self?: Value | undefined
  /** What the parameter is called here. */
  name: string
  /** Where only a part of it may be missing: the names by which code asks for that. */
  getters?: readonly string[] | undefined
  /** Variables that hold it. */
  aliases: ReadonlySet<string>
  /** Other parameters of which the value is known: `validateLength(name, 1, 50, true)` */
  known: ReadonlyMap<string, boolean>
  depth: number
}

const deepest = 4

const isNull = (one: Expression) => one.is === 'constant' && one.value === null
const isNamed = (one: Expression | undefined, name: string) => one?.is === 'name' && one.name === name

/** `name`, or `car.getName()` where that is sought */
function isIt(one: Expression | undefined, { name, getters, aliases }: Sight): boolean {
  if (one?.is === 'name' && aliases.has(one.name)) return true
  if (!getters) return isNamed(one, name)
  const asked = one?.is === 'call' && one.args.length === 0 ? one.to : one
  return asked?.is === 'member' && isNamed(asked.of, name) && getters.includes(asked.name)
}

const asksIfMissing = /^is(?:Null|Empty|Blank|NullOrEmpty|NullOrBlank)$/
const asksIfThere = /^(?:isNot(?:Null|Empty|Blank)|nonNull|hasText|hasLength)$/
/** What these make of null is null. */
const keepsNull = /^(?:strip|trim|trimToNull|stripToNull)$/

const nameOf = (to: Expression): string => (to.is === 'name' || to.is === 'member' ? to.name : '')

/** Whether a test holds without it, as far as that can be told. */
function holds(test: Expression, sight: Sight): boolean | undefined {
  switch (test.is) {
    case 'constant':
      return typeof test.value === 'boolean' ? test.value : undefined
    case 'name':
      return sight.known.get(test.name)
    case 'not': {
      const inner = holds(test.of, sight)
      return inner === undefined ? undefined : !inner
    }
    case 'same': {
      const isOfIt =
        (isIt(test.left, sight) && isNull(test.right)) || (isIt(test.right, sight) && isNull(test.left))
      return isOfIt ? test.not !== true : undefined
    }
    case 'choice': {
      if (!test.holds) return undefined
      const all = test.of.map((one) => holds(one, sight))
      const decisive = test.holds === 'any'
      if (all.includes(decisive)) return decisive
      return all.includes(undefined) ? undefined : !decisive
    }
    case 'call': {
      if (!test.args.some(({ value }) => isIt(value, sight))) return undefined
      const name = nameOf(test.to)
      return asksIfMissing.test(name) ? true : asksIfThere.test(name) ? false : undefined
    }
    default:
      return undefined
  }
}

type Found = Pick<Sight, 'module' | 'own' | 'self'> & { code: FunctionCode }

/** `ValidationUtil.validateLength(…)`, `carService.add(…)`, or a method of the same class */
function methodCalled(to: Expression, count: number, sight: Sight): Found | undefined {
  const { tracer, module, own, self } = sight
  const fits = ({ name, parameters }: FunctionCode) => name === nameOf(to) && parameters.length === count
  const among = (there: Omit<Found, 'code'>): Found | undefined => {
    const fitting = there.own.filter(fits)
    return fitting.length === 1 ? { ...there, code: fitting[0]! } : undefined
  }
  if (to.is === 'name') return among({ module, own, self })
  if (to.is !== 'member') return undefined
  const owner = to.of.is === 'name' ? tracer.names.find(module, to.of.name, 'type') : undefined
  if (owner?.is === 'type') return among({ module: owner.module, own: owner.code.methods })
  // `this.cars.add(…)`: a service that the class has.
  const field = to.of.is === 'member' && isNamed(to.of.of, 'this') ? to.of.name : nameOf(to.of)
  const service = self && field ? tracer.member(self, field, module) : undefined
  const method = service && tracer.member(service, to.name, module)
  if (method?.is !== 'function' || !fits(method.code)) return undefined
  const typed = method.self?.is === 'instance' ? tracer.meanings.of(method.self.typed) : undefined
  const methods = typed?.is === 'defined' ? typed.code.methods : []
  if (methods.filter(fits).length > 1) return undefined
  return { code: method.code, module: method.scope.module, own: methods, self: method.self }
}

/** What becomes of a call that gets it; undefined where it doesn't, or where that can't be told. */
function outcomeOfCall(call: Expression | undefined, sight: Sight): Outcome | undefined {
  if (call?.is !== 'call') return undefined
  const at = call.args.findIndex(({ value }) => isIt(value, sight))
  const whole = sight.getters ? call.args.findIndex(({ value }) => isNamed(value, sight.name)) : -1
  if (at < 0 && whole < 0) return undefined
  const found = sight.depth < deepest ? methodCalled(call.to, call.args.length, sight) : undefined
  const parameter = found?.code.parameters[at < 0 ? whole : at]
  // What gets all of it may fill in what is missing: `store.save(car)`
  if (!found || !parameter) return at < 0 ? 'returns' : undefined
  const known = found.code.parameters.flatMap(({ name }, index): [string, boolean][] => {
    const said = holds(call.args[index]!.value, sight)
    return said === undefined || index === at ? [] : [[name, said]]
  })
  const inner: Sight = {
    ...sight,
    ...found,
    name: parameter.name,
    getters: at < 0 ? sight.getters : undefined,
    known: new Map(known),
    aliases: new Set(),
    depth: sight.depth + 1,
  }
  return outcomeOf(found.code.body, inner)
}

const saysFailure =
  /^(?:fail|error|bad_?request|not_?found|unprocessable|invalid)|(?:fail(?:ed|ure)?|error)$/i
const isFailing = (one: Expression): boolean =>
  one.is === 'constant'
    ? typeof one.value === 'number' && one.value >= 400 && one.value < 600
    : saysFailure.test(nameOf(one))

/** `Result.error("Which car?")`, `ResponseEntity.badRequest().build()`, `new Answer<>(500, "Which car?")`, `Answer.FAIL` */
function tellsFailure(one: Expression | undefined): boolean {
  if (one?.is === 'member') return isFailing(one)
  if (one?.is !== 'call') return false
  if (one.makes || nameOf(one.to) === 'status') return one.args.some(({ value }) => isFailing(value))
  return isFailing(one.to) || (one.to.is === 'member' && one.to.of.is === 'call' && tellsFailure(one.to.of))
}

/** Whether this surely asks null for something: `name.trim()`, `cars.find(name.length())` */
function stumbles(one: Expression | undefined, sight: Sight): boolean {
  const some = (parts: readonly (Expression | undefined)[]) => parts.some((part) => stumbles(part, sight))
  switch (one?.is) {
    case 'call': {
      const of = one.to.is === 'member' ? one.to.of : undefined
      return isIt(of, sight) || some([of, ...one.args.map(({ value }) => value)])
    }
    case 'choice':
      // `a && b` has them the other way round.
      return stumbles(one.when ?? (one.holds && one.of.at(one.holds === 'all' ? -1 : 0)), sight)
    case 'same':
      return some([one.left, one.right])
    case 'not':
    case 'typed':
      return stumbles(one.of, sight)
    case 'joined':
    case 'other':
      return some(one.parts)
    default:
      return false
  }
}

function outcomeOf(body: readonly Statement[], around: Sight): Outcome {
  let sight = around
  for (const [index, one] of body.entries()) {
    const next = body[index + 1]
    const isCaught = next?.is === 'block' && next.catches !== undefined
    const found = outcomeAt(one, sight)
    // What is caught there may be answered in another way.
    if (found === 'throws' && isCaught) return outcomeOf(next.body, sight)
    if (found !== 'goes on') return found
    // `String name = car.getName();`
    if (one.is === 'let' && typeof one.to === 'string' && isIt(one.value, sight))
      sight = { ...sight, aliases: new Set([...sight.aliases, one.to]) }
  }
  return 'goes on'
}

function outcomeAt(one: Statement, sight: Sight): Outcome {
  switch (one.is) {
    case 'throw':
      return one.value ? 'throws' : 'returns'
    case 'return': {
      if (stumbles(one.value, sight)) return 'throws'
      const found = outcomeOfCall(one.value, sight)
      return found === 'throws' || found === 'fails' ? found : tellsFailure(one.value) ? 'fails' : 'returns'
    }
    case 'let':
      // `int age = car.getAge()`
      if (isPrimitive(one.type) && isIt(one.value, sight)) return 'throws'
      return afterCall(one.value, sight)
    case 'do':
      return afterCall(one.value, sight)
    case 'each':
      return isIt(one.over, sight) || stumbles(one.over, sight) ? 'throws' : 'goes on'
    case 'set': {
      const found = afterCall(one.value, sight)
      const isKept = one.value.is === 'call' && keepsNull.test(nameOf(one.value.to))
      return found === 'goes on' && isIt(one.to, sight) && !isKept ? 'returns' : found
    }
    case 'block':
      return one.maybe || one.catches !== undefined ? 'goes on' : outcomeOf(one.body, sight)
    case 'ways':
      return outcomeOfWays(one.ways, sight)
    default:
      return 'goes on'
  }
}

/** What a method gives back doesn't end the one that called it. */
function afterCall(call: Expression | undefined, sight: Sight): Outcome {
  if (setsIt(call, sight)) return 'returns'
  if (stumbles(call, sight)) return 'throws'
  const found = outcomeOfCall(call, sight)
  return found === 'throws' || (found === 'returns' && sight.getters) ? found : 'goes on'
}

/** `car.setName("new")` */
const setsIt = (call: Expression | undefined, { name, getters = [] }: Sight): boolean =>
  call?.is === 'call' &&
  call.to.is === 'member' &&
  isNamed(call.to.of, name) &&
  getters.includes(call.to.name.replace(/^set/, 'get'))

function outcomeOfWays(ways: Extract<Statement, { is: 'ways' }>['ways'], sight: Sight): Outcome {
  let isTold = true
  for (const { when, body } of ways) {
    if (isTold && stumbles(when, sight)) return 'throws'
    const isTaken = when ? holds(when, sight) : true
    if (isTaken === false) continue
    isTold &&= isTaken === true
    const found = outcomeOf(body, sight)
    // It may return before anything asks for the parameter.
    if (isTold || found === 'returns') return found
    if (isTaken) return 'goes on'
  }
  return 'goes on'
}

const isPrimitive = (type: Type | undefined): boolean => type?.is === 'named' && /^[a-z]+$/.test(type.name)

/** `@RequestParam(defaultValue = "1")`, `@DefaultValue("1")`, `boolean whole` */
export const hasDefault = ({ marks, type }: Pick<Parameter, 'marks' | 'type'>): boolean =>
  isPrimitive(type) ||
  marks.some(({ name, args }) => name === 'DefaultValue' || args.some((one) => one.name === 'defaultValue'))

function sightOf(tracer: Tracing, { scope, self }: Located<'function'>, name: string): Sight {
  const meaning = self?.is === 'instance' ? tracer.meanings.of(self.typed) : undefined
  const own = meaning?.is === 'defined' ? meaning.code.methods : []
  return { tracer, module: scope.module, own, self, name, known: new Map(), aliases: new Set(), depth: 0 }
}

const refuses = (method: Located<'function'>, sight: Sight): boolean =>
  /^(?:throws|fails)$/.test(outcomeOf(method.code.body, sight))

/** Where nothing comes, these aren't null. */
const isNeverNull = /^(?:Optional\w*|List|Set|SortedSet|Collection|Map|MultiValueMap)$/

export const isRefusedWithout = (
  tracer: Tracing,
  method: Located<'function'>,
  parameter: Parameter,
): boolean =>
  !hasDefault(parameter) &&
  !(parameter.type?.is === 'named' && isNeverNull.test(parameter.type.name)) &&
  refuses(method, sightOf(tracer, method, parameter.name))

/** `String getName() { return name == null ? "new" : name; }` */
const isFilledIn = ({ methods }: TypeCode, getters: readonly string[]): boolean =>
  methods.some(
    ({ name, body }) =>
      getters.includes(name) &&
      !(body.length === 1 && body[0]!.is === 'return' && /^(?:name|member)$/.test(body[0]!.value?.is ?? '')),
  )

/** The fields of a parameter without which a handler refuses requests, whatever their annotations say. */
export function fieldsNeeded(
  tracer: Tracing,
  method: Located<'function'>,
  parameter: Parameter,
  type: TypeCode,
): string[] {
  const whole = sightOf(tracer, method, parameter.name)
  return type.fields.flatMap((field) => {
    const capital = field.name.charAt(0).toUpperCase() + field.name.slice(1)
    const getters = [field.name, `get${capital}`, `is${capital}`]
    const mayMiss = hasDefault(field) || field.value || field.fixed || isFilledIn(type, getters)
    return !mayMiss && refuses(method, { ...whole, getters }) ? [field.name] : []
  })
}
