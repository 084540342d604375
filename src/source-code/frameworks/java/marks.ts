import type { FunctionCode, Mark } from '../../code'
import type { Tracing } from '../../program/natives'
import type { Located, Module } from '../../program/values'

const deepest = 3

/** What a member of an annotation is called by the one that stands above it: `@AliasFor(attribute = "path")`. */
function aliasOf({ name, marks }: FunctionCode): { name: string; of?: string } | undefined {
  const mark = marks.find((one) => one.name === 'AliasFor')
  if (!mark) return undefined
  const said = (...names: string[]) => mark.args.find((one) => names.includes(one.name ?? 'value'))?.value
  const [attribute, annotation] = [said('attribute', 'value'), said('annotation')]
  const of = annotation?.is === 'type' && annotation.type.is === 'named' ? annotation.type.name : undefined
  return { name: attribute?.is === 'text' ? attribute.value : name, ...(of && { of }) }
}

/** Annotations of the program's own mean those above them: `@RequestMapping(method = GET) @interface Read`. */
export function withMeanings(
  tracer: Tracing,
  module: Module,
  marks: readonly Mark[],
  depth = 0,
): readonly Mark[] {
  const found = marks.flatMap((mark): Mark[] => {
    const type = depth < deepest ? tracer.names.find(module, mark.name, 'type') : undefined
    if (type?.is !== 'type' || type.code.marks.length === 0) return [mark]
    const aliases = type.code.methods.flatMap((method) => {
      const given = mark.args.find((one) => (one.name ?? 'value') === method.name)
      const alias = given && aliasOf(method)
      return alias ? [{ ...alias, value: given.value }] : []
    })
    const above = withMeanings(tracer, type.module, type.code.marks, depth + 1)
    const handed = above.map(({ name, args }): Mark => {
      const own = aliases.filter(({ of }) => !of || of === name)
      const rest = args.filter((one) => !own.some((alias) => alias.name === (one.name ?? 'value')))
      return {
        name,
        args: [...rest, ...own.map((one) => ({ name: one.name, value: one.value }))],
        line: mark.line,
      }
    })
    return [mark, ...handed]
  })
  return found.length === marks.length ? marks : found
}

/** The same for a method and its parameters: `@AuthenticationPrincipal @interface CurrentUser` */
export function withMeaningsOf(tracer: Tracing, method: Located<'function'>): Located<'function'> {
  const { code, scope } = method
  const marks = withMeanings(tracer, scope.module, code.marks)
  const parameters = code.parameters.map((one) => {
    const all = withMeanings(tracer, scope.module, one.marks)
    return all === one.marks ? one : { ...one, marks: [...all] }
  })
  const isSame = marks === code.marks && parameters.every((one, at) => one === code.parameters[at])
  return isSame ? method : { ...method, code: { ...code, marks: [...marks], parameters } }
}

const asks =
  /secured|^protected|auth(?!or(?!i[sz]))|authorit(?:y|ies)|permission|requires?(?:role|login|user|admin)|^sacheck|checklogin|rolesallowed|denyall|admin_?only|login_?required|sso$/i
/** `@Sso(login = false)` */
export const saysNo = (args: Mark['args']): boolean =>
  args.some(({ value }) => value.is === 'constant' && value.value === false)

const opens =
  /anon|public|ignore|skip|permitall|without|^no|not_?(?:required|needed)|pass|unauth|^unprotected|optional/i

/** Whether an annotation, of any library, requires a signed-in user. */
export const asksForSignIn = ({ name }: Mark): boolean => asks.test(name) && !opens.test(name)
/** `@PassToken`, unless it says `required = false` */
export const opensToAll = ({ name, args }: Mark): boolean =>
  !saysNo(args) &&
  opens.test(name) &&
  /anon|auth|login|sign_?in|permit|protected|public|token|^SaIgnore$/i.test(name)

const asksForMark =
  /\b(?:getMethodAnnotation|hasMethodAnnotation|getAnnotation|isAnnotationPresent|findAnnotation)\(\s*(?:\w+,\s*)?(\w+)\.class/g

/** `for (Annotation one : method.getParameterAnnotations()[0]) if (one instanceof Auth) …` */
const goesThroughMarks = /\bget\w*Annotations\(/
const isMark = /\binstanceof\s+(\w+)/g

/** The annotations of methods that a guard looks for, as far as its code names them. */
export const marksSought = (source: string): Mark[] =>
  [...source.matchAll(asksForMark), ...(goesThroughMarks.test(source) ? source.matchAll(isMark) : [])].map(
    ([, name]) => ({ name: name!, args: [], line: 0 }),
  )
