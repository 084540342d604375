import { type JsonObject, recordOf } from '../../base/record'
import { named, type TypeCode } from '../code'
import type { Knowledge, Native, Tracing } from '../program/natives'
import {
  isTrue,
  type Located,
  list,
  type Module,
  membersOf,
  oneOf,
  shaped,
  type Typed,
  unknown,
} from '../program/values'
import { each } from '../types/basics'
import { exposedName } from '../types/javascript'
import { schemasOf } from '../types/schemas'

// `plainToInstance(UserDto, user)` makes whatever it is given an object of a class of the program.

const made: Native = ({ tracer, args: [type, data = unknown, options] }) => {
  const one = oneOf(type)
  if (one.is !== 'type') return data
  const typed = { type: named(one.code.name), module: one.module }
  // `plainToInstance(NewOrder, request.body)` says what a body holds.
  const sent = oneOf(data)
  if (sent.is === 'input') return tracer.typed(sent, typed)
  const isStrict = isTrue(membersOf(options).get('excludeExtraneousValues'))
  const value = isStrict ? shaped(exposedOf(tracer, one, typed)) : tracer.instance(typed)
  return oneOf(data).is === 'list' ? list([value], true) : value
}

/** What the fields with `@Expose()` hold, as far as they are given: the others are left out. */
function exposedOf(tracer: Tracing, type: Located<'type'>, typed: Typed): JsonObject {
  const schemas = schemasOf(tracer)
  const whole = schemas.resolved(schemas.ofType(typed))
  const names = new Set(exposedIn(tracer, type))
  const { required: _, ...rest } = whole
  const properties = Object.entries(recordOf(whole.properties)).filter(([name]) => names.has(name))
  return { ...rest, properties: Object.fromEntries(properties) }
}

function exposedIn(
  tracer: Tracing,
  { code, module }: { code: TypeCode; module: Module },
  depth = 0,
): string[] {
  const isExposed = ({ marks }: { marks: readonly { name: string }[] }) =>
    marks.some(({ name }) => name === 'Expose')
  const own = code.fields
    .filter((field) => isExposed(code) || isExposed(field))
    .map((field) => exposedName(field) ?? field.name)
  const computed = code.methods.filter(isExposed).map((one) => exposedName(one) ?? one.name)
  const above = code.bases.flatMap((base) => {
    const of = tracer.meanings.of({ type: base, module })
    return of.is === 'defined' && depth < 10 ? exposedIn(tracer, of, depth + 1) : []
  })
  return [...own, ...computed, ...above]
}

export const classTransformer: Knowledge = {
  calls: {
    ...each('class-transformer.plainToClass class-transformer.plainToInstance', made),
    ...each(
      'class-transformer.instanceToPlain class-transformer.classToPlain',
      (({ args }) => args[0]) as Native,
    ),
  },
}
