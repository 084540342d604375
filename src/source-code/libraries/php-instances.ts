import type { Native, Tracing } from '../program/natives'
import { allOf, decided, type Module, oneOf, shaped, type Value } from '../program/values'
import { boolean } from '../types/basics'

// `$data instanceof Collection` chooses what a handler answers with.

type Defined = Extract<ReturnType<Tracing['meanings']['of']>, { is: 'defined' }>

const lastOf = (name: string) => name.split(/[\\.]/).at(-1)!

/** Packages have nothing that is of two of these kinds. */
const kinds = /(?:Collection|Paginator|Response|Request|Exception|Closure|Builder)$/
const models = /^(?:Model|Authenticatable|Pivot|User)$/
const kindOf = (name: string) => (models.test(name) ? 'Model' : kinds.exec(name)?.[0])

/** Whatever has these may be anything else. */
const abilities =
  /^(?:Arrayable|Jsonable|JsonSerializable|Countable|IteratorAggregate|ArrayAccess|Stringable|Serializable|Responsable|\w+Interface)$/

/** `LengthAwarePaginator` is a `Paginator`. */
function isForeign(name: string, wanted: string): boolean | undefined {
  if (name === wanted) return true
  if (abilities.test(name)) return false
  const [kind, other] = [kindOf(name), kindOf(wanted)]
  if (kind && other && kind !== other) return false
  return /^(?:Paginator|Model)$/.test(wanted) && kind === wanted ? true : undefined
}

/** Whether a class is another one or builds on it; undefined where a package would have to say that. */
function builds(tracer: Tracing, type: Defined, wanted: string, depth = 0): boolean | undefined {
  if (type.code.name === wanted) return true
  if (depth > 8) return undefined
  const above = tracer.meanings.bases(type).map((base) => {
    const of = tracer.meanings.of(base)
    if (of.is === 'defined') return builds(tracer, of, wanted, depth + 1)
    return of.is === 'foreign' ? isForeign(lastOf(of.name), wanted) : undefined
  })
  return above.includes(true) ? true : above.includes(undefined) ? undefined : false
}

/** A class has one class above it: no `Model` is a `Collection`, whatever else it can do. */
function isOther(tracer: Tracing, type: Defined, wanted: string, depth = 0): boolean {
  const kind = kindOf(wanted)
  if (!kind || depth > 8) return false
  return tracer.meanings.bases(type).some((base) => {
    const of = tracer.meanings.of(base)
    if (of.is === 'defined') return isOther(tracer, of, wanted, depth + 1)
    const own = of.is === 'foreign' && !abilities.test(lastOf(of.name)) ? kindOf(lastOf(of.name)) : undefined
    return own !== undefined && own !== kind
  })
}

function isOne(tracer: Tracing, value: Value, wanted: string, target: Defined | undefined) {
  if (value.is === 'shaped') return undefined
  // What a query has found is a collection; what was written as an array is none.
  if (value.is === 'list') return wanted === 'Collection' && value.open ? true : undefined
  if (value.is === 'outside')
    return /^\w+$/.test(value.path) ? isForeign(value.path, wanted) || undefined : undefined
  const typed = value.is === 'object' ? value.type : value.is === 'instance' ? value.typed : undefined
  const type = typed && tracer.meanings.of(typed)
  if (type?.is !== 'defined') return undefined
  if (isOther(tracer, type, wanted)) return false
  const found = builds(tracer, type, wanted)
  // Where an interface or a class above is declared, any of those below may come.
  const isBelow = target && builds(tracer, target, type.code.name) !== false
  const mayBeMore = value.is === 'instance' && (type.code.sort === 'interface' || isBelow)
  return found === false && mayBeMore ? undefined : found
}

const nameIn = (value: Value): string | undefined => {
  if (value.is === 'type') return value.code.name
  const type = value.is === 'outside' ? value.types?.[0]?.type : undefined
  return type?.is === 'named' ? lastOf(type.name) : undefined
}

export const isInstance: Native = ({ tracer, args: [value, type] }) => {
  const asked = oneOf(type)
  const wanted = nameIn(asked)
  if (wanted === undefined) return shaped(boolean)
  const target: Defined | undefined =
    asked.is === 'type'
      ? { is: 'defined', code: asked.code, module: asked.module as Module, bound: new Map() }
      : undefined
  const [first, ...others] = allOf(value).map((one) => isOne(tracer, one, wanted, target))
  return first !== undefined && others.every((one) => one === first) ? decided(first) : shaped(boolean)
}
