import type { Call, Native, Tracing } from '../../program/natives'
import { allOf, keyOf, membersOf, oneOf, outside, type Value } from '../../program/values'
import { noteHandlerOf } from '../replies'

// What a program answers where its code has thrown: `@app.exception_handler(NotHere)`

/** How a framework calls such a function, and how it takes what that gives back. */
interface Way {
  given: readonly Value[]
  answer(tracer: Tracing, value: Value): void
}

const handles = 'python.handles'

function note({ tracer, module }: Call, key: string | undefined, to: Value, { given, answer }: Way): void {
  if (key === undefined) return
  noteHandlerOf(tracer, key, (error) => {
    for (const one of allOf(tracer.call(to, [...given, error], module))) answer(tracer, one)
  })
}

const keyIn = (type: Value | undefined): string | undefined => {
  const one = oneOf(type)
  return one.is === 'type' ? keyOf(one) : undefined
}

/** `exception_handlers={NotHere: not_here}` */
export function noteListed(call: Call, way: Way): void {
  for (const [key, to] of membersOf(call.named.get('exception_handlers'))) note(call, key, to, way)
}

/** `app.add_exception_handler(NotHere, not_here)` */
export const adds =
  (way: Way): Native =>
  (call) => {
    const [type, to] = call.args
    if (to) note(call, keyIn(type), to, way)
  }

/** `@app.errorhandler(NotHere)` waits for the function that it stands above. */
export const marks =
  (way: Way): Native =>
  (call) =>
    outside(handles, { data: { call, way } })

export const errorHandling: Record<string, Native> = {
  [handles]: ({ args: [to], data }) => {
    const { call, way } = data as { call: Call; way: Way }
    if (to) note(call, keyIn(call.args[0]), to, way)
    return to
  },
}
