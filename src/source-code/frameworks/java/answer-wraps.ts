import { type JsonObject, recordOf } from '../../../base/record'
import { named, type TypeCode } from '../../code'
import { jsonText } from '../../libraries/java-json'
import type { Reply } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  constant,
  isKnown,
  type Located,
  type Module,
  shaped,
  unknown,
  type Value,
} from '../../program/values'
import { schemasOf } from '../../types/schemas'
import type { Reading } from '../routes'
import { goTogether, onceAround } from './modules'

// What a program wraps around all responses of its controllers.

const packagesOf = once((): Set<string> => new Set())

/** `@EnableGlobalResponse class Shop`: a package puts its own thing around each answer. */
export function noteWraps(tracer: Tracing, type: TypeCode, module: Module): void {
  if (type.marks.some(({ name }) => /^Enable\w*Response$/.test(name))) packagesOf(tracer).add(module.path)
}

/** `beforeBodyWrite(Object body, …) { return Result.ok(body) }`, unless it gives back what it is handed. */
function changes(source: string): boolean {
  const [, own = ''] = source.split(/\bbeforeBodyWrite\s*\(/, 2)
  const body = /^\s*(?:final\s+|@\w+\s+)*[\w<>?]+\s+(\w+)/.exec(own)?.[1]
  return [...own.matchAll(/\breturn\s+([^;]+);/g)].some(([, given]) => given !== body)
}

const container = 'MappingJacksonValue'
const pathOf = (one: Value) => (one.is === 'outside' ? one.path : '')

const advicesAround = onceAround((tracer, file): readonly Located<'type'>[] => {
  const { program } = tracer
  return program.building('java', 'ResponseBodyAdvice').flatMap((module) => {
    const isThere =
      !/(?:^|\/)tests?\//i.test(module.path) &&
      changes(program.excerpt(module.path, 1, Number.POSITIVE_INFINITY)) &&
      goTogether(program, module.path, file)
    return isThere ? [...module.types.values()].filter(advises) : []
  })
})

const advises = ({ code }: Located<'type'>) => code.methods.some(({ name }) => name === 'beforeBodyWrite')

const arePackaged = onceAround((tracer, file): boolean =>
  [...packagesOf(tracer)].some((path) => goTogether(tracer.program, path, file)),
)

/** Writes the answers of a controller as they are sent, once the program's advices have had them. */
export function wrapAnswers({ tracer, contract }: Reading, module: Module): void {
  if (arePackaged(tracer, module.path)) contract.gaps.add('response-schema-unknown')
  const schemas = schemasOf(tracer)
  const schemaOf = ({ schema, typed, value }: Reply) =>
    schema ?? (typed ? schemas.ofType(typed) : schemas.ofValue(value))
  const fieldsOf = (schema: JsonObject) => Object.keys(recordOf(schemas.resolved(schema).properties)).join()
  for (const type of advicesAround(tracer, module.path)) {
    const self = tracer.instance({ type: named(type.code.name), module: type.module })
    const method = tracer.member(self, 'beforeBodyWrite', type.module)
    for (const reply of contract.replies) {
      if (!reply.status.startsWith('2') || (reply.mediaType && !reply.mediaType.includes('json'))) continue
      const said = schemaOf(reply)
      const given = reply.mediaType ? shaped(said) : constant(null)
      const sent = allOf(tracer.call(method, [given], type.module)).filter((one) => one !== given)
      // `return new MappingJacksonValue(body)` says more of how the same is written.
      if (sent.length > 0 && sent.every((one) => pathOf(one) === container)) continue
      // A text is wrapped like everything else, and then written as one.
      const [wrapped = unknown] = sent.filter((one) => pathOf(one) !== jsonText)
      // `Result<Car>` is wrapped already, and goes on as it is.
      if (isKnown(wrapped) && fieldsOf(schemas.ofValue(wrapped)) === fieldsOf(said)) continue
      if (isKnown(wrapped)) {
        const mediaType = 'application/json'
        Object.assign(reply, { mediaType, schema: undefined, typed: undefined, value: wrapped })
      } else contract.gaps.add('response-schema-unknown')
    }
  }
}
