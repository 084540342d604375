import type { FunctionCode, Mark, Parameter } from '../../code'
import type { Contract } from '../../program/contract'
import { fieldsIn } from '../../program/meanings'
import type { Located, Module } from '../../program/values'
import { Thrown } from '../../sign-in/anonymous/ends'
import { errorOf } from '../../sign-in/anonymous/foreign'
import {
  decided,
  isMissing,
  native,
  type Of,
  objectOf,
  plain,
  something,
  type Thing,
  textIn,
  unknown,
} from '../../sign-in/anonymous/things'
import type { Way } from '../../sign-in/anonymous/way'
import { callsIn, markOf, namedArgument, plain as said } from '../../types/basics'
import { isFulfilledWithout, isPrimitive } from '../../types/java-inclusion'
import { methodOf } from '../marks'

// What is wrong with a parameter: constraints of its type say that, and validators of the program. Spring refuses such a
// request, unless it tells the handler of it: `add(@Valid Car car, BindingResult errors)`.

const typeName = ({ type }: Parameter) => (type?.is === 'named' ? type.name : '')

/** `BindingResult errors` tells of the parameter before it. */
export const takesErrors = (parameter: Parameter): boolean =>
  /^(?:BindingResult|Errors)$/.test(typeName(parameter))

/** Whether a handler is told what is wrong with this parameter, in place of Spring refusing the request. */
export const isToldErrors = ({ parameters }: FunctionCode, parameter: Parameter): boolean => {
  const next = parameters[parameters.indexOf(parameter) + 1]
  return next !== undefined && takesErrors(next)
}

/**
 * Whether a handler does its work in spite of what is wrong with this parameter. `if (errors.hasErrors()) return "form"`
 * changes nothing, but a search may show all then.
 */
export const toleratesErrors = ({ method }: Contract, code: FunctionCode, parameter: Parameter): boolean =>
  isToldErrors(code, parameter) &&
  (method === 'GET' || ![...callsIn(code.body)].some(({ name }) => /^has(?:Field)?Errors$/.test(name)))

/** What `binder.setValidator(new CarValidator())` has validated, as a controller says it of a type, or of all that it takes. */
function validatorsFor(way: Way, { self }: Located<'function'>, parameter: Parameter): Thing[] {
  const typed = self?.is === 'instance' ? self.typed : self?.is === 'object' ? self.type : undefined
  const owner = typed && way.tracer.meanings.of(typed)
  if (owner?.is !== 'defined' || !markOf(parameter, 'Valid', 'Validated')) return []
  const found: Thing[] = []
  const note = native((all) => {
    found.push(...all.map((one) => way.member(one, 'validate')).filter(({ is }) => is === 'function'))
    return unknown
  })
  const binder = objectOf({
    setValidator: note,
    addValidators: note,
    replaceValidators: note,
    '...': unknown,
  })
  const type = typeName(parameter)
  const names = [parameter.name, type.charAt(0).toLowerCase() + type.slice(1)]
  for (const code of owner.code.methods) {
    const mark = markOf(code, 'InitBinder')
    const wanted = mark?.args.map(({ value }) => said(value)) ?? []
    if (!mark || (wanted.length > 0 && !names.some((name) => wanted.includes(name)))) continue
    way.call(way.started(methodOf(code, owner.code, owner.module), true), [binder])
  }
  return found
}

/** `@NotNull(groups = Update.class)` holds for some requests alone. */
const refusesNull = ({ name, args }: Mark): boolean =>
  /^Not(?:Null|Blank|Empty)$/.test(name) && !namedArgument(args, 'groups')

/** What a handler is told of `about`, which the request brings for a parameter. */
function errorsOf(way: Way, about: Thing, parameter: Parameter, module: Module): Of<'object'> {
  const { type } = parameter
  const needed = (type && fieldsIn(way.tracer.meanings.of({ type, module })))?.filter(
    (field) =>
      field.marks.some((mark) => refusesNull(mark) && !isFulfilledWithout(field, mark)) &&
      !isPrimitive(field.type),
  )
  const valueAt = (name: string) => way.member(about, name)
  let rejected: Thing | undefined
  const isWrong = (): Thing => {
    if (!way.incomplete) return plain(false)
    return rejected ?? (needed?.some(({ name }) => isMissing(valueAt(name))) ? decided(true) : plain(false))
  }
  const reject = native(() => {
    rejected ??= way.isForWho ? decided(true) : plain(true)
    return unknown
  })
  const count = native(() => {
    const found = isWrong()
    return found.is === 'plain' ? { ...found, value: Number(found.value) } : unknown
  })
  return objectOf({
    hasErrors: native(isWrong),
    hasFieldErrors: native(isWrong),
    ...Object.fromEntries(
      ['reject', 'rejectValue', 'addError', 'addAllErrors'].map((name) => [name, reject]),
    ),
    ...Object.fromEntries(['getErrorCount', 'getFieldErrorCount'].map((name) => [name, count])),
    getFieldValue: native(([name]) => valueAt(textIn(name) ?? '')),
    '...': unknown,
  })
}

/** Has the validators of the program look at a parameter; gives what `BindingResult` says of it. */
export function checked(way: Way, about: Thing, handler: Located<'function'>, parameter: Parameter): Thing {
  const errors = errorsOf(way, about, parameter, handler.scope.module)
  const validators = way.incomplete ? validatorsFor(way, handler, parameter) : []
  for (const one of validators) way.call(one, [about, errors])
  const isTold = isToldErrors(handler.code, parameter)
  if (validators.length > 0 && !isTold && way.decide(way.call(errors.members.get('hasErrors')!, [])))
    throw new Thrown(errorOf('invalid', [plain(400)]))
  return isTold ? errors : something
}
