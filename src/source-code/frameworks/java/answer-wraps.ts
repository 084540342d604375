import type { FunctionCode, Mark, Type, TypeCode } from '../../code'
import { jsonText } from '../../libraries/java-json'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { once } from '../../program/once'
import {
  allOf,
  constant,
  decided,
  eitherOf,
  isFalse,
  type Located,
  type Module,
  oneOf,
  outside,
  unknown,
  unset,
  type Value,
} from '../../program/values'
import { isTestFile } from '../../test-files'
import { each } from '../../types/basics'
import { methodOf } from '../marks'
import { goTogether, onceAround } from './modules'

// What a program puts around all answers of its controllers before they are sent.

const packagesOf = once((): Set<string> => new Set())

/** `@EnableGlobalResponse class Shop`: a package puts its own thing around each answer. */
export function noteWraps(tracer: Tracing, type: TypeCode, module: Module): void {
  if (type.marks.some(({ name }) => /^Enable\w*Response$/.test(name))) packagesOf(tracer).add(module.path)
}

/** Whether a package does, so that nobody can tell what is sent. */
export const areWrapped = onceAround((tracer, file): boolean =>
  [...packagesOf(tracer)].some((path) => !isTestFile(path) && goTogether(tracer.program, path, file)),
)

interface Advice {
  supports: Located<'function'> | undefined
  write: Located<'function'>
}

/** `class Wrapping implements ResponseBodyAdvice<Object>` */
const advicesOf = onceAround((tracer, file): readonly Advice[] =>
  tracer.program.building('java', 'ResponseBodyAdvice').flatMap((module) =>
    isTestFile(module.path) || !goTogether(tracer.program, module.path, file)
      ? []
      : [...module.types.values()].flatMap(({ code }): Advice[] => {
          const find = (name: string) => {
            const method = code.methods.find((one) => one.name === name)
            return method && methodOf(method, code, module)
          }
          const write = find('beforeBodyWrite')
          return write ? [{ write, supports: find('supports') }] : []
        }),
  ),
)

interface Returned {
  marks: readonly Mark[]
  type: Type | undefined
}

/** What an answer becomes of what a method of a controller returns; undefined if that can't be told. */
export function adviceGives(
  tracer: Tracing,
  module: Module,
  code: FunctionCode,
  body: Value,
): Value | undefined {
  const returned = outside('spring.returned', {
    data: { marks: code.marks, type: code.returns } satisfies Returned,
  })
  return advicesOf(tracer, module.path).reduce<Value | undefined>((value, { supports, write }) => {
    if (!value || (supports && isFalse(tracer.call(supports, [returned, unknown], module)))) return value
    if (changesOthers(tracer, write, value)) return value
    const made = allOf(tracer.call(write, [value, returned, unknown, unknown, unknown, unknown], module))
    const others = made.filter((one) => contained(one) !== value && !allOf(value).includes(one))
    // A wrapper of a package is nothing beside the body itself.
    if (others.length === 0) return made.some(isContainer) || !changes(tracer, write) ? value : undefined
    // `if (body instanceof Result) return body; return new Result(body)`
    const wrappers = others.filter((one) => one.is === 'object' && one.type)
    const type = typeNameOf(value)
    if (type !== undefined && wrappers.some((one) => typeNameOf(one) === type)) return value
    // `if (body instanceof String) return json.writeValueAsString(new Result(body))`
    const isText = code.returns?.is === 'named' && code.returns.name === 'String'
    const texts = isText ? others.filter((one) => one.is === 'outside' && one.path === jsonText) : []
    const found = texts.length > 0 ? texts : wrappers
    return found.length > 0 ? eitherOf(found) : undefined
  }, body)
}

/** `beforeBodyWrite(Object body, …) { return Result.ok(body) }`, unless it gives back what it is handed. */
function changes({ program }: Tracing, { code, scope }: Located<'function'>): boolean {
  const source = program.excerpt(scope.module.path, code.line, code.lastLine)
  return [...source.matchAll(/\breturn\s+([^;]+);/g)].some(([, given]) => given !== code.parameters[0]?.name)
}

/** `if (body instanceof Report report) return report.told(); return body`: what is no report is sent as it is. */
function changesOthers({ program }: Tracing, { code, scope }: Located<'function'>, value: Value): boolean {
  const name = code.parameters[0]?.name
  const source = program.excerpt(scope.module.path, code.line, code.lastLine)
  const body = source.slice(source.indexOf('{') + 1)
  const conditions = [...body.matchAll(/\bif\s*\(\s*(\w+)(?:\s+instanceof\s+(?:final\s+)?(\w+))?/g)]
  const isGivenBack =
    new RegExp(`\\breturn\\s+${name};\\s*\\}\\s*$`).test(body) &&
    !new RegExp(`\\b${name}\\s*=[^=]`).test(body)
  return (
    isGivenBack &&
    conditions.length > 0 &&
    conditions.length === body.match(/\bif\b|\bswitch\b|\?/g)?.length &&
    conditions.every(([, asked, type]) => asked === name && type && type !== typeNameOf(value))
  )
}

/** `new MappingJacksonValue(body)` is sent as that. */
const contained = (value: Value): Value => (isContainer(value) ? (value.data as Value) : value)
const isContainer = (value: Value): value is Located<'outside'> =>
  value.is === 'outside' && value.path === 'MappingJacksonValue'

function typeNameOf(value: Value): string | undefined {
  const one = oneOf(value)
  const type = one.is === 'object' ? one.type?.type : one.is === 'instance' ? one.typed.type : undefined
  return type?.is === 'named' ? type.name : undefined
}

const returnedIn = ({ self }: Call): Returned | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' ? (one.data as Returned | undefined) : undefined
}

const markNamed = (call: Call): Mark | undefined => {
  const [type] = call.args.map(oneOf)
  const name =
    type?.is === 'type' ? type.code.name : type?.is === 'outside' ? type.types?.[0]?.type : undefined
  const wanted = typeof name === 'string' ? name : name?.is === 'named' ? name.name : undefined
  return returnedIn(call)?.marks.find((one) => one.name === wanted)
}

const hasMark: Native = (call) => decided(markNamed(call) !== undefined)
const itself: Native = ({ self }) => self

export const answerAdvice: Record<string, Native> = {
  MappingJacksonValue: ({ args }) => outside('MappingJacksonValue', { data: args[0] ?? constant(null) }),
  ...methodsOf(['MappingJacksonValue'], { getValue: (call) => contained(oneOf(call.self)) }),
  ...methodsOf(['spring.returned'], {
    ...each('hasMethodAnnotation isAnnotationPresent', hasMark),
    ...each('getMethodAnnotation getAnnotation', (call: Call) =>
      markNamed(call) ? outside('spring.mark') : unset,
    ),
    ...each('getMethod getAnnotatedElement', itself),
  }),
}
