import { type Mark, named } from '../../code'
import { type Call, type Knowledge, methodsOf, type Native } from '../../program/natives'
import { Noted } from '../../program/once'
import {
  allOf,
  constant,
  decided,
  Input,
  object,
  oneOf,
  outside,
  plainTextOf,
  shaped,
  sure,
  type Typed,
  textOf,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each } from '../../types/basics'

// What filters and interceptors find in an anonymous request: its address, and the handler that it is for.

export const request = 'java.request'
const session = 'java.session'

const seen: Native = ({ tracer }) => tracer.contract.addressSeen('whole')

/** A token, a cookie or a user, which the request lacks. */
function absent(): Value {
  const input = new Input()
  input.isAbsent = true
  return { is: 'input', input }
}

const header: Native = ({ args }) => {
  const name = plainTextOf(args[0]) ?? ''
  // Every browser sends these.
  return /^(?:origin|referer|user-agent|accept|host|content|x-forwarded|x-real-ip|x-requested)/i.test(name)
    ? unknown
    : absent()
}

const isNothing = (value: Value) =>
  (value.is === 'input' && value.input.isAbsent) ||
  (value.is === 'constant' && value.value === null && value.isSure === true)

/** `StringUtils.isBlank(token)` */
const asksForText =
  (wanted: boolean): Native =>
  ({ args }) => {
    const [one] = args.map(oneOf)
    if (one && isNothing(one)) return decided(!wanted)
    const said = textOf(one)
    return one?.is === 'text' && one.isSure && said !== undefined
      ? decided((said !== '') === wanted)
      : shaped(boolean)
  }

const utilities = 'StringUtils StrUtil StringUtil ObjectUtils ObjectUtil Strings CharSequenceUtil'.split(' ')

/** The annotations of the method that a request is for, and of its class. */
export interface Asked {
  method: readonly Mark[]
  type: readonly Mark[]
}
export const asked = new Noted<Asked>()

const ofClass = /(?:BeanType|DeclaringClass|getClass|getBean)\(\)$/

/** The annotation of the handler that a call asks for; undefined where the call doesn't say which. */
function markSought({ tracer, self, args }: Call): { mark: Mark | undefined; type: Typed } | undefined {
  const marks = asked.in(tracer)
  const sought = args
    .map(oneOf)
    .flatMap((one): Typed[] =>
      one.is === 'type'
        ? [{ type: named(one.code.name), module: one.module }]
        : one.is === 'outside'
          ? [...(one.types ?? [])]
          : [],
    )
  const [type] = sought
  if (!marks || type?.type.is !== 'named') return undefined
  const { name } = type.type
  const isOnClass = [self, ...args].map(oneOf).some((one) => one.is === 'outside' && ofClass.test(one.path))
  return { mark: (isOnClass ? marks.type : marks.method).find((one) => one.name === name), type }
}

/** `method.isAnnotationPresent(Open.class)` */
const hasMark: Native = (call) => {
  const found = markSought(call)
  return found ? decided(found.mark !== undefined) : shaped(boolean)
}

/** `method.getAnnotation(Open.class)` is there with what it was given, or null. */
const getMark: Native = (call) => {
  const { mark, type } = markSought(call) ?? {}
  if (!type) return unknown
  if (!mark) return { ...constant(null), isSure: true }
  const given = mark.args.map(
    ({ name = 'value', value }) => [name, call.tracer.evaluate(value, type.module.scope)] as const,
  )
  return { ...object(given), type, isWhole: true }
}

/** `/users/**` also means `/users` itself, and `/api/**` + `/login` what stands just below `/api`. */
export function fits(pattern: string, path: string): boolean {
  const source = pattern
    .replace(/[.+^$()|[\]\\]/g, '\\$&')
    .replace(/\/\*\*$/, '(?:/.@)?')
    .replace(/\/\*\*(?=\/)/g, '(?:/.@)?')
    .replace(/\*\*/g, '.@')
    .replace(/\{[^}]*\}/g, '[^/]+')
    .replace(/\*/g, '[^/]@')
    .replaceAll('@', '*')
  return new RegExp(`^${source}$`).test(path)
}

/** `pathMatcher.match("/open/**", request.getRequestURI())` */
const match: Native = ({ args }) => {
  const [pattern, path] = args.map((one) => allOf(one)[0] ?? unknown)
  const [said, address] = [plainTextOf(pattern), plainTextOf(path)]
  const isAsked = path?.is === 'text' && path.isSure === true
  return isAsked && said !== undefined && address !== undefined
    ? decided(fits(said, address))
    : shaped(boolean)
}

/** `uri.substring(1)` is known if the address is. */
const part: Native = ({ self, args }) => {
  const one = oneOf(self)
  const [start, end] = args.map((arg) => {
    const at = oneOf(arg)
    return at.is === 'constant' && typeof at.value === 'number' ? at.value : undefined
  })
  return one.is === 'text' && one.isSure && start !== undefined && (args.length < 2 || end !== undefined)
    ? sure(one.text.slice(start, end))
    : shaped({ type: 'string' })
}

const length: Native = ({ self }) => {
  const one = oneOf(self)
  return one.is === 'text' && one.isSure
    ? { ...constant(one.text.length), isSure: true }
    : shaped({ type: 'integer' })
}

export const anonymousRequests: Knowledge['calls'] = {
  ...methodsOf([request], {
    ...each('getRequestURI getServletPath getPathInfo getRequestURL', seen),
    getContextPath: () => sure(''),
    getMethod: ({ tracer }: Call) => tracer.contract.methodAsked,
    getHeader: header,
    ...each('getCookies getUserPrincipal getRemoteUser getAuthType', absent),
    getParameter: ({ args }: Call) =>
      /token|key|secret|sign/i.test(plainTextOf(args[0]) ?? '') ? absent() : unknown,
    getSession: () => outside(session),
  }),
  ...methodsOf([session], { getAttribute: absent }),
  ...methodsOf(utilities, {
    ...each('isEmpty isBlank isNullOrEmpty isNull', asksForText(false)),
    ...each('isNotEmpty isNotBlank hasText hasLength isNotNull', asksForText(true)),
  }),
  ...each('any.isAnnotationPresent any.hasMethodAnnotation any.hasAnnotation', hasMark),
  ...each(
    'any.getAnnotation any.getMethodAnnotation any.getDeclaredAnnotation any.findAnnotation any.getMergedAnnotation any.findMergedAnnotation',
    getMark,
  ),
  ...each('any.match any.matchStart', match),
  ...methodsOf(['text'], { substring: part, length }),
}
