import type { Mark, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { type Located, type Module, membersOf, type Outside, oneOf, type Value } from '../../program/values'
import { checks } from '../../types/javascript'
import type { Marks } from '../marks'
import type { Reading } from '../routes'
import { statusOf, statusOfError } from '../status'
import { partsOf } from './nest-apps'
import { followed } from './nest-refusals'

// Pipes refuse what a handler shouldn't get: `@Param('id', ParseIntPipe)`, `app.useGlobalPipes(new ValidationPipe())`.

/** With which statuses pipes answer instead of a handler. */
export function refusedByPipes(
  reading: Reading,
  marks: Marks,
  type: TypeCode,
  { code, scope: { module } }: Located<'function'>,
): string[] {
  const { tracer } = reading
  const pipesOf = (all: readonly Mark[]) =>
    all.flatMap(({ args }) => args.map(({ value }) => oneOf(tracer.evaluate(value, marks.scope))))
  const forAll = [
    ...(partsOf(tracer).around.get(type)?.pipes ?? []),
    ...pipesOf([type, code].flatMap((one) => marks.all(one, 'UsePipes'))),
  ]
  return code.parameters.flatMap((parameter) => {
    const sent = marks.all(parameter, 'Body', 'Query', 'Param', 'UploadedFile', 'UploadedFiles')
    const isChecked = parameter.type !== undefined && hasChecks(tracer, parameter.type, module)
    return (sent.length > 0 ? [...forAll, ...pipesOf(sent)] : []).flatMap((pipe) =>
      pipe.is === 'outside'
        ? isChecked || parses.test(pipe.path)
          ? statusBy(reading, pipe)
          : []
        : statusesOfOwn(reading, pipe),
    )
  })
}

const parses = /\.Parse\w+Pipe(?:\(\))?$/

/** `new ValidationPipe({ errorHttpStatusCode: 422 })`, `{ exceptionFactory: (errors) => new Invalid(errors) }` */
function statusBy({ tracer, route }: Reading, { path, args }: Outside): string[] {
  if (!/(?:Validation|Parse\w+)Pipe(?:\(\))?$/.test(path)) return []
  const said = membersOf(args?.find((one) => one.is === 'object'))
  const makes = said.get('exceptionFactory')
  // A factory goes before `errorHttpStatusCode`, and 400 holds only when neither is given. If the
  // status of the error it makes can't be read, the pipe adds none.
  const status = makes
    ? statusOfError(tracer.call(makes, [], route.module))
    : (statusOf(said.get('errorHttpStatusCode')) ?? '400')
  return status ? [status] : []
}

/** `class ParseDayPipe implements PipeTransform { transform(value) { … throw new BadRequestException() } }` */
function statusesOfOwn(reading: Reading, pipe: Value): string[] {
  const { tracer, route } = reading
  const made = pipe.is === 'type' ? tracer.call(pipe, [], pipe.module) : pipe
  const transforms = oneOf(tracer.member(made, 'transform', route.module))
  return transforms.is === 'function' ? followed(reading, transforms, ['nest.Sent']).statuses : []
}

/** Whether class-validator has something to check there, also in `PartialType(NewOrder)`. */
function hasChecks(tracer: Tracing, type: TypeCode['bases'][number], module: Module): boolean {
  const meaning = tracer.meanings.of({ type, module })
  return meaning.is === 'defined' && isChecked(tracer, meaning.code, meaning.module)
}

/**
 * One checked field is enough, in the class or in a base at any depth. Where a base is a call, the
 * classes among its arguments are walked, each in the module that declares it.
 */
const isChecked = (tracer: Tracing, { fields, bases }: TypeCode, module: Module): boolean =>
  fields.some(({ marks }) => marks.some(({ name }) => checks.test(name))) ||
  bases.some((base) =>
    base.is === 'of-value' && base.value.is === 'call'
      ? base.value.args.some(({ value }) => {
          const one = oneOf(tracer.evaluate(value, module.scope))
          return one.is === 'type' && isChecked(tracer, one.code, one.module)
        })
      : hasChecks(tracer, base, module),
  )
