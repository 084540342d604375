import type { Expression, FunctionCode, Parameter, Statement } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Located, Module } from '../../program/values'

// Whether a handler, or what it hands a parameter to, throws where a request comes without that parameter.

type Outcome = 'throws' | 'returns' | 'goes on'

interface Sight {
  tracer: Tracing
  module: Module
  /** The methods of the class that the code stands in. */
  own: readonly FunctionCode[]
  /** What the parameter is called here. */
  name: string
  /** Other parameters of which the value is known: `validateLength(name, 1, 50, true)` */
  known: ReadonlyMap<string, boolean>
  depth: number
}

const isNull = (one: Expression) => one.is === 'constant' && one.value === null
const isIt = (one: Expression | undefined, { name }: Sight) => one?.is === 'name' && one.name === name

const asksIfMissing = /^is(?:Null|Empty|Blank|NullOrEmpty|NullOrBlank)$/
const asksIfThere = /^(?:isNot(?:Null|Empty|Blank)|nonNull|hasText|hasLength)$/
/** What these make of null is null. */
const keepsNull = /^(?:strip|trim|trimToNull|stripToNull)$/

const nameOf = (to: Expression): string => (to.is === 'name' || to.is === 'member' ? to.name : '')

/** Whether a test holds without the parameter, as far as that can be told. */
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

/** `ValidationUtil.validateLength(…)`, or a method of the same class */
function methodCalled(
  to: Expression,
  count: number,
  sight: Sight,
): (Pick<Sight, 'module' | 'own'> & { code: FunctionCode }) | undefined {
  const owner =
    to.is === 'member' && to.of.is === 'name'
      ? sight.tracer.names.find(sight.module, to.of.name, 'type')
      : undefined
  const there =
    owner?.is === 'type'
      ? { module: owner.module, own: owner.code.methods }
      : to.is === 'name'
        ? { module: sight.module, own: sight.own }
        : undefined
  const fitting = there?.own.filter(
    ({ name, parameters }) => name === nameOf(to) && parameters.length === count,
  )
  return there && fitting?.length === 1 ? { ...there, code: fitting[0]! } : undefined
}

function isRefusedBy(call: Expression | undefined, sight: Sight): boolean {
  if (call?.is !== 'call' || sight.depth > 4) return false
  const at = call.args.findIndex(({ value }) => isIt(value, sight))
  const found = at < 0 ? undefined : methodCalled(call.to, call.args.length, sight)
  const parameter = found?.code.parameters[at]
  if (!found || !parameter) return false
  const known = found.code.parameters.flatMap(({ name }, index): [string, boolean][] => {
    const said = holds(call.args[index]!.value, sight)
    return said === undefined || index === at ? [] : [[name, said]]
  })
  const inner = { ...sight, ...found, name: parameter.name, known: new Map(known), depth: sight.depth + 1 }
  return outcomeOf(found.code.body, inner) === 'throws'
}

function outcomeOf(body: readonly Statement[], sight: Sight): Outcome {
  for (const [index, one] of body.entries()) {
    const next = body[index + 1]
    const isCaught = next?.is === 'block' && next.catches !== undefined
    const found = outcomeAt(one, sight)
    // What is caught there may be answered in another way.
    if (found === 'throws' && isCaught) return outcomeOf(next.body, sight)
    if (found !== 'goes on') return found
  }
  return 'goes on'
}

function outcomeAt(one: Statement, sight: Sight): Outcome {
  switch (one.is) {
    case 'throw':
      return one.value ? 'throws' : 'returns'
    case 'return':
      return isRefusedBy(one.value, sight) ? 'throws' : 'returns'
    case 'do':
      return isRefusedBy(one.value, sight) ? 'throws' : 'goes on'
    case 'let':
      return isRefusedBy(one.value, sight) ? 'throws' : 'goes on'
    case 'set': {
      if (isRefusedBy(one.value, sight)) return 'throws'
      const isKept = one.value.is === 'call' && keepsNull.test(nameOf(one.value.to))
      return isIt(one.to, sight) && !isKept ? 'returns' : 'goes on'
    }
    case 'block':
      return one.maybe || one.catches !== undefined ? 'goes on' : outcomeOf(one.body, sight)
    case 'ways':
      return outcomeOfWays(one.ways, sight)
    default:
      return 'goes on'
  }
}

function outcomeOfWays(ways: Extract<Statement, { is: 'ways' }>['ways'], sight: Sight): Outcome {
  let isTold = true
  for (const { when, body } of ways) {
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

/** `@RequestParam(defaultValue = "1")`, `@DefaultValue("1")`, `boolean whole` */
const hasDefault = ({ marks, type }: Parameter): boolean =>
  (type?.is === 'named' && /^[a-z]+$/.test(type.name)) ||
  marks.some(({ name, args }) => name === 'DefaultValue' || args.some((one) => one.name === 'defaultValue'))

export function isRefusedWithout(
  tracer: Tracing,
  { code, scope, self }: Located<'function'>,
  parameter: Parameter,
): boolean {
  if (hasDefault(parameter)) return false
  const meaning = self?.is === 'instance' ? tracer.meanings.of(self.typed) : undefined
  const own = meaning?.is === 'defined' ? meaning.code.methods : []
  const sight = { tracer, module: scope.module, own, name: parameter.name, known: new Map(), depth: 0 }
  return outcomeOf(code.body, sight) === 'throws'
}
