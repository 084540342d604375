import type { FunctionCode } from '../../code'
import { insideOf } from '../../libraries/rust'
import { Contract } from '../../program/contract'
import type { Meaning } from '../../program/meanings'
import type { Knowledge, Native, Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { allOf, type Located, type Typed, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import type { Reading } from '../routes'
import { statusNamed } from '../status'
import { type Reply, repliesFrom, senderOf } from './answers'
import { sentByType } from './results'
import { shortName, textOfCode } from './words'

// What errors of Rust are answered with: `?` and `into()` make one of them that the handler names, and its type says how
// it is sent.

type Defined = Meaning & { is: 'defined' }

/** What a handler answers where it fails. */
export function noteErrors({ tracer, contract }: Reading, handler: Located<'function'>): void {
  addMissing(contract, errorsOf(tracer, handler))
}

/** What those get whom a layer keeps out. */
export function noteRefusals(tracer: Tracing, layer: Located<'function'>): void {
  const { contract } = tracer
  const before = refusals(tracer).get(layer.code)
  const found = before ?? refusalsOf(tracer, layer)
  refusals(tracer).set(layer.code, found)
  addMissing(contract, found)
}

const refusals = once(() => new Map<FunctionCode, readonly Answered[]>())
const layerSteps = 2000

function refusalsOf(tracer: Tracing, layer: Located<'function'>): Answered[] {
  const { contract, thrown } = tracer
  const { module } = layer.scope
  // Whatever it looks at is no input of a route.
  Object.assign(tracer, { contract: new Contract(), thrown: [] })
  try {
    const value = tracer.limited(layerSteps, () => tracer.call(layer, [], module))
    const own = allOf(value).flatMap((one) => repliesFrom(tracer, one, module))
    return [...own, ...errorsOf(tracer, layer)].flatMap(({ status = '', ...one }) =>
      /^[45]/.test(status) ? { status, ...one } : [],
    )
  } finally {
    Object.assign(tracer, { contract, thrown })
  }
}

type Answered = Reply & { status: string }

function addMissing({ replies }: Contract, errors: readonly Answered[]): void {
  for (const { status, value, mediaType = 'application/json' } of errors)
    if (!replies.some((reply) => reply.status === status))
      replies.push({ status, ...(value && { value, mediaType }) })
}

/** The answers to all that was thrown in a function. */
function errorsOf(tracer: Tracing, { code, scope }: Located<'function'>): Answered[] {
  const { module } = scope
  const result = code.returns && tracer.meanings.of({ type: code.returns, module })
  const named = result?.is === 'foreign' && result.of[1] && tracer.meanings.of(result.of[1])
  const thrown = tracer.thrown.flatMap(allOf)
  tracer.thrown = []
  const found = thrown.flatMap((error) => {
    const own = definedAs(tracer, error)
    const turned = named && named.is === 'defined' && own ? turnedInto(tracer, error, own, named) : undefined
    const made = allOf(turned ?? error).flatMap((one) => repliesFrom(tracer, one, module))
    const sent: Reply[] = made.length > 0 ? made : [{}]
    return sent.flatMap(({ status = statusNamed(nameOf(error)), ...one }) =>
      status && !status.startsWith('2') ? { status, ...one } : [],
    )
  })
  tracer.thrown = []
  return [...found, ...usualError(tracer, result?.is === 'foreign' ? result.of[1] : undefined)]
}

/** `struct Failure(anyhow::Error)` is answered in the same way, whatever went wrong. */
function usualError(tracer: Tracing, type: Typed | undefined): Answered[] {
  const sender = type && senderOf(tracer, type.module, shortName(type.type))
  const isChosen = !sender || /\b(?:match|if)\b|\bself\.\w*status/.test(textOfCode(tracer, sender))
  const [only, another] = isChosen ? [] : sentByType(tracer, type)
  const { status, value, mediaType } = only ?? {}
  return status && status >= '400' && !another
    ? [{ status, ...(value && { value }), ...(mediaType && { mediaType }) }]
    : []
}

/** `Error::NotFound`, `NotFound { id }` */
function nameOf(error: Value): string {
  if (error.is === 'instance') return error.variant ?? ''
  const path = error.is === 'outside' ? error.path.replace(/\(\)$/, '') : ''
  const type = error.is === 'object' ? error.type?.type : undefined
  return (type?.is === 'named' ? type.name : path).split(/\.|::/).at(-1) ?? ''
}

function definedAs(tracer: Tracing, value: Value): Defined | undefined {
  const typed = value.is === 'instance' ? value.typed : value.is === 'object' ? value.type : undefined
  const meaning = typed && tracer.meanings.of(typed)
  return meaning?.is === 'defined' ? meaning : undefined
}

/** A kind of error that another one can be made of. */
interface Step {
  from: Defined
  make: Value
}

const mostSteps = 3

/** An error as one of another type, which may be made of it through others. */
function turnedInto(
  tracer: Tracing,
  error: Value,
  own: Defined,
  into: Defined,
  depth = 0,
): Value | undefined {
  if (own.code === into.code) return error
  const steps = stepsInto(tracer, into)
  const direct = steps.find(({ from }) => from.code === own.code)
  if (direct) return tracer.call(direct.make, [error], into.module)
  if (depth === mostSteps) return undefined
  for (const { from, make } of steps) {
    const inner = turnedInto(tracer, error, own, from, depth + 1)
    if (inner) return tracer.call(make, [inner], into.module)
  }
  return undefined
}

const known = once(() => new Map<Defined['code'], Step[]>())

/** `impl From<StoreError> for AppError`, and choices that hold one: `enum AppError { Store(#[from] StoreError) }` */
function stepsInto(tracer: Tracing, into: Defined): readonly Step[] {
  const { code, module } = into
  const before = known(tracer).get(code)
  if (before) return before
  const steps: Step[] = []
  const add = (typed: Typed | undefined, make: Value) => {
    const from = typed && tracer.meanings.of(typed)
    if (from?.is === 'defined' && from.code !== code) steps.push({ from, make })
  }
  for (const home of tracer.program.definingBoth(code.name, 'from'))
    for (const { code: source, scope } of [home, ...home.inner.values()])
      for (const part of source.body) {
        if (part.is !== 'function' || part.code.name !== 'from' || part.code.receiver?.type !== code.name)
          continue
        const type = part.code.parameters[0]?.type
        add(type && { type, module: scope.module }, { is: 'function', code: part.code, scope })
      }
  const self: Value = { is: 'type', code, module, statics: new Map() }
  for (const { name, type } of code.sort === 'enum' ? code.fields : [])
    add(type && { type, module }, tracer.member(self, name, module))
  known(tracer).set(code, steps)
  return steps
}

/** `find(id).ok_or(Error::NotFound)?` and `load().map_err(|_| Error::Broken)?` */
const orError: Native = ({ tracer, args, self, module }) => {
  const [first = unknown] = args
  const error = first.is === 'function' ? tracer.call(first, [unknown], module) : first
  if (error.is !== 'unknown') tracer.thrown.push(error)
  return insideOf(tracer, self)
}

const error: Native = ({ tracer, args }) => {
  if (args[0]) tracer.thrown.push(args[0])
  return unknown
}

export const rustErrors: NonNullable<Knowledge['calls']> = {
  Err: error,
  ...each('any.ok_or any.ok_or_else any.map_err', orError),
}
