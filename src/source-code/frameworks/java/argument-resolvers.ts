import type { Parameter, TypeCode } from '../../code'
import type { Tracing } from '../../program/natives'
import { type Located, type Module, outside, unknown, type Value } from '../../program/values'
import { isTestFile } from '../../test-files'
import { methodOf } from '../marks'
import { withOwnNames } from './filters'
import { goTogether, onceAround } from './modules'

// `class CallerResolver implements HandlerMethodArgumentResolver` fills in parameters of controllers.

interface Resolver {
  /** The annotations of the parameters that it fills in, or their types. */
  names: ReadonlySet<string>
  /** What it gives is the signed-in user. */
  isOfUser: boolean
  method: Located<'function'>
}

/** `parameter.hasParameterAnnotation(Caller.class) && …`, or a type alone: `parameter.getParameterType() == User.class` */
function namesIn(source: string): string[] {
  const at = source.indexOf('supportsParameter')
  const [own = ''] = source.slice(Math.max(at, 0)).split('resolveArgument', 1)
  const marks = [...own.matchAll(/Annotation\w*\(\s*(\w+)\.class/g)]
  return (marks.length > 0 ? marks : [...own.matchAll(/\b(\w+)\.class\b/g)]).map(([, name]) => name!)
}

/** The parts of a name are tokens as well, and each file has an author. */
const speaksOfUsers = /token(?!s\b)|session|login|auth(?!or(?!i[sz]))|user/i
/** What it may know them by: a parameter that names a shop is none. */
const readsCredentials =
  /\bget(?:Header|Attribute|Session|RemoteUser|Cookie)\w*\(|Principal\b|SecurityContext|\bStpUtil\b|\bjwt|token(?!s\b)|\b(?:\w*(?:[cC]ontext|[hH]older|[uU]tils?|[sS]ession)\.get|get\w*(?:User|Login|Account|Member))\w*\(\s*\)/

const resolversOf = onceAround((tracer, file): readonly Resolver[] => {
  const { program } = tracer
  const modules = new Set(
    withOwnNames(tracer, ['HandlerMethodArgumentResolver']).flatMap((name) => program.building('java', name)),
  )
  const resolverIn = (code: TypeCode, module: Module): Resolver[] => {
    const method = code.methods.find(({ name }) => name === 'resolveArgument')
    const source = program.excerpt(module.path, code.line, code.lastLine)
    const names = new Set(namesIn(source))
    const isOfUser = speaksOfUsers.test(source) && readsCredentials.test(source)
    return method ? [{ names, isOfUser, method: methodOf(method, code, module) }] : []
  }
  return [...modules].flatMap((module) =>
    isTestFile(module.path) || !goTogether(program, module.path, file)
      ? []
      : [...module.types.values()].flatMap(({ code }) => resolverIn(code, module)),
  )
})

/** What fills in a parameter of a controller in this file: `@Caller User user`, `Language language` */
export function resolverFor(tracer: Tracing, file: string, { marks, type }: Parameter): Resolver | undefined {
  const names = [...marks.map(({ name }) => name), ...(type?.is === 'named' ? [type.name] : [])]
  const found = resolversOf(tracer, file).filter((one) => names.some((name) => one.names.has(name)))
  return found.find(({ isOfUser }) => isOfUser) ?? found[0]
}

/** What it gives, which notes all that it reads of the request. */
export const resolved = (tracer: Tracing, { method }: Resolver): Value =>
  tracer.call(method, [unknown, unknown, outside('NativeWebRequest'), unknown], method.scope.module)
