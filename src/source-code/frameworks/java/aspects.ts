/*
 * Gathers the advice methods of a program's aspects and tells what those that may run around a
 * handler do with an anonymous request. Their pointcuts are taken apart recursively and held
 * against the annotations noted for the handler and against its qualified name. An answer is true,
 * false, or undefined where the expression can't be decided; the third weakens what an advice is
 * said to do instead of dropping it.
 */
import type { TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'
import { type Located, type Module, oneOf } from '../../program/values'
import { Marks, methodOf } from '../marks'
import type { Reading } from '../routes'
import { partsOf } from './access-expressions'
import { annotated, type Met, metFrom } from './filter-outcomes'
import { filesSaying } from './packages'
import { allHold, negated, type Perhaps, someHold } from './perhaps'

// Aspects run around the handlers that they name: `@Around("@annotation(shop.LoginNeeded) && within(shop.web..*)")`.

interface Advice {
  pointcut: string
  method: Located<'function'>
  type: TypeCode
}

const advices = once((tracer: Tracing): Advice[] =>
  filesSaying(tracer, /@Aspect\b/).flatMap((path) => {
    const module = tracer.program.module(path)
    return [...(module?.types.values() ?? [])].flatMap(({ code }) => advicesIn(tracer, code, module!))
  }),
)

const advicesIn = (tracer: Tracing, type: TypeCode, module: Module): Advice[] => {
  const marks = new Marks(tracer, module, type)
  return marks.find(type, 'Aspect')
    ? type.methods.flatMap((code) => {
        const pointcut = marks.text(marks.find(code, 'Around', 'Before'), 'value', 'pointcut')
        return pointcut === undefined ? [] : [{ pointcut, method: methodOf(code, type, module), type }]
      })
    : []
}

/**
 * What those that mean a handler do with an anonymous request.
 * @param mark an annotation, if only those are meant that look for it
 */
export function advisedAt(reading: Reading, mark?: string): Met[] {
  // The whole source of the aspect is searched, not just the advice, since its pointcut may only
  // name another method that holds the annotation.
  const { program } = reading.tracer
  // `@Pointcut("@annotation(shop.LoginNeeded)")` may stand above another method.
  const seeks = ({ method, type }: Advice) =>
    mark === undefined ||
    new RegExp(`\\b${mark}\\b`).test(program.excerpt(method.scope.module.path, type.line, type.lastLine))
  return advices(reading.tracer)
    .filter(seeks)
    .flatMap(({ pointcut, method, type }): Met[] => {
      const means = isMeant(reading, pointcut, method, type)
      const met = means === false ? [] : metFrom(method.scope.module.path, reading, method)
      // Passing stays true whether or not an undecided advice runs; any other outcome would hold
      // only if it does, so it becomes unknown.
      return means ? met : met.map((one) => (one.does === 'passes' ? one : { does: 'unknown' }))
    })
}

/**
 * Splits at the loosest operator first: `a || b && !c` becomes a choice between `a` and `b && !c`.
 * Splitting at `&&` first would group it wrongly. `method` stays the advice itself throughout,
 * even inside a named pointcut, because bound names are looked up among its parameters.
 */
function isMeant(
  reading: Reading,
  pointcut: string,
  method: Located<'function'>,
  type: TypeCode,
  depth = 0,
): Perhaps {
  const said = pointcut.trim()
  const part = (one: string) => isMeant(reading, one, method, type, depth + 1)
  const choices = partsOf(said, /^(?:\|\||or)$/i)
  if (choices.length > 1) return someHold(choices.map(part))
  const needs = partsOf(said, /^(?:&&|and)$/i)
  if (needs.length > 1) return allHold(needs.map(part))
  if (said.startsWith('!')) return negated(part(said.slice(1)))
  if (said.startsWith('(')) return part(said.slice(1, -1))
  // Named pointcuts are followed only while the depth is below 5, which ends those that refer to
  // each other. Operators and brackets count towards that depth too.
  const [, kind = '', inner = ''] = /^(@?\w+)\s*\((.*)\)$/s.exec(said) ?? []
  // `@Pointcut("@annotation(shop.LoginNeeded)") public void needed() {}`
  const named = depth < 5 ? type.methods.find((one) => one.name === kind) : undefined
  const [mark] = named?.marks.filter(({ name }) => name === 'Pointcut') ?? []
  if (mark) return part(new Marks(reading.tracer, method.scope.module, type).text(mark, 'value') ?? '')
  const above = annotated.in(reading.tracer) ?? { method: [], type: [] }
  // `@annotation(needed)` names a parameter of that type.
  const bound = method.code.parameters.find(({ name }) => name === inner.trim())?.type
  // Only the last part of a name is compared: `shop.LoginNeeded` becomes `LoginNeeded`.
  const name = (bound?.is === 'named' ? bound.name : inner).trim().split('.').at(-1)
  if (kind === '@annotation') return above.method.some((one) => one.name === name)
  if (kind === '@within' || kind === '@target') return above.type.some((one) => one.name === name)
  // Other kinds, such as `args` or `bean`, stay undecided.
  return kind === 'within' || kind === 'execution' ? standsIn(reading, kind, inner) : undefined
}

/** `within(shop.web..*)`, `execution(public * shop..*Controller.*(..))` */
function standsIn({ route }: Reading, kind: string, inner: string): Perhaps {
  const handler = oneOf(route.handlers.at(-1))
  if (handler.is !== 'function' || inner.includes('@')) return undefined
  const type = handler.self?.is === 'instance' ? handler.self.typed.type : undefined
  const own = `${handler.scope.module.code.space}.${type?.is === 'named' ? type.name : ''}`
  const [, method = inner.trim()] = /([\w.*]+)\s*\([^()]*\)\s*$/.exec(inner) ?? []
  const whole = kind === 'within' ? own : `${own}.${handler.code.name}`
  // `execution(* list(..))` names no type.
  if (kind === 'execution' && !method.includes('.')) return undefined
  // `shop..*Controller.*` matches `shop.web.CarController.list`: a star stays within one part of
  // the name, two dots span any number of packages. They are parked as `\0` because their
  // replacement has dots and a star of its own, which the steps between would rewrite.
  const pattern = method
    .replace(/\.\./g, '\0')
    .replaceAll('.', '\\.')
    .replaceAll('*', '[^.]*')
    .replaceAll('\0', '\\.(?:.*\\.)?')
  return new RegExp(`^${pattern}$`).test(whole)
}
