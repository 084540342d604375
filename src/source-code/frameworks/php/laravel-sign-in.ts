import { type JsonObject, recordOf } from '../../../base/record'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import {
  eitherOf,
  isKnown,
  type Outside,
  oneOf,
  outside,
  plainTextOf,
  text,
  texts,
  unknown,
  type Value,
} from '../../program/values'
import { boolean, each, format, string } from '../../types/basics'
import { classOf } from '../marks'
import { checkedBy, noteChecked } from './laravel-checks'
import { made, page, redirect } from './laravel-responses'

// Controllers for signing in have most of their actions from traits of the framework.

/** A page goes on to another one, and a script that asks for JSON gets this status. */
const done = (status: string) => eitherOf([made({ status }), redirect()])

const email = format('email')

/** What a method of the controller gives, where it has one of its own: `username()`. */
const own = (
  { tracer, self = unknown, module }: Call,
  name: string,
  args: Value[] = [],
): Value | undefined => {
  const method = oneOf(tracer.member(self, name, module))
  return method.is === 'function' ? tracer.call(method, args, module) : undefined
}

const isAnswer = (value: Value | undefined): value is Value =>
  value !== undefined && isKnown(value) && !(value.is === 'constant' && value.value === null)

interface Action {
  /** The method of the trait that checks what was sent, which the controller may have itself. */
  check?: string
  body?: (call: Call) => JsonObject
  /** What may be sent as well. */
  more?: JsonObject
  /** Those that answer, where the controller has them. */
  ends: readonly string[]
  usual: () => Value
}

const action =
  ({ check, body, more, ends, usual }: Action): Native =>
  (call) => {
    const request = outside('laravel.Request')
    if (body && !(check && own(call, check, [request]))) {
      const properties = body(call)
      noteChecked(call.tracer, { type: 'object', properties, required: Object.keys(properties) })
    }
    for (const [name, schema] of Object.entries(more ?? {}))
      call.tracer.contract.body.get(name).schema = recordOf(schema)
    return ends.map((name) => own(call, name, [request, unknown])).find(isAnswer) ?? usual()
  }

/** Steps of these actions that controllers call themselves: what they read of a request is known. */
const steps =
  'validateLogin attemptLogin hasTooManyLoginAttempts incrementLoginAttempts clearLoginAttempts throttleKey fireLockoutEvent sendLockoutResponse sendFailedLoginResponse validateEmail registered authenticated loggedOut sendResetResponse sendResetFailedResponse sendResetLinkResponse sendResetLinkFailedResponse'

export const signInCalls: Record<string, Native> = {
  ...each(steps, () => unknown),
  ...methodsOf(['AuthenticatesUsers'], {
    username: () => text('email'),
    showLoginForm: () => page,
    login: action({
      check: 'validateLogin',
      body: (call) => ({ [plainTextOf(own(call, 'username')) ?? 'email']: string, password: string }),
      more: { remember: boolean },
      ends: ['sendLoginResponse', 'authenticated'],
      usual: () => done('204'),
    }),
    logout: action({ ends: ['loggedOut'], usual: () => done('204') }),
  }),
  ...methodsOf(['RegistersUsers'], {
    showRegistrationForm: () => page,
    register: (call) => {
      const { contract } = call.tracer
      const input = contract.bodyAs('application/json')
      const validator = own(call, 'validator', [{ is: 'input', input }])
      if (!validator) contract.gaps.add('body-unknown')
      // `if (isset($data['newsletter'])) …`, which no rule speaks of
      input.takesMore = true
      own(call, 'create', [{ is: 'input', input }])
      return action({ ends: ['registered'], usual: () => done('201') })(call)
    },
  }),
  ...methodsOf(['SendsPasswordResetEmails'], {
    showLinkRequestForm: () => page,
    sendResetLinkEmail: action({
      check: 'validateEmail',
      body: () => ({ email }),
      ends: ['sendResetLinkResponse'],
      usual: redirect,
    }),
  }),
  ...methodsOf(['ResetsPasswords'], {
    showResetForm: ({ tracer }) => {
      tracer.contract.query.get('email').schema = texts
      return page
    },
    reset: (call) => {
      const rules = own(call, 'rules')
      if (rules) checkedBy(call.tracer, rules)
      const body = () => ({ token: string, email, password: string, password_confirmation: string })
      return action({ ...(!rules && { body }), ends: ['sendResetResponse'], usual: redirect })(call)
    },
  }),
  ...methodsOf(['ConfirmsPasswords'], {
    showConfirmForm: () => page,
    confirm: action({ body: () => ({ password: string }), ends: [], usual: () => done('204') }),
  }),
  ...methodsOf(['VerifiesEmails'], {
    show: () => eitherOf([page, redirect()]),
    verify: (call) => {
      call.tracer.contract.path.get('id').schema = string
      return action({ ends: ['verified'], usual: () => done('204') })(call)
    },
    resend: () => done('202'),
  }),
}

/** A method that a controller has from one of these traits, as if it stood there. */
export function fromTrait(tracer: Tracing, { path }: Outside, self: Value): Value | undefined {
  const type = Object.hasOwn(signInCalls, path) ? classOf(tracer, self) : undefined
  if (!type) return undefined
  const { line } = type.code
  const to = { is: 'member', of: { is: 'name', name: 'this' }, name: path.split('.')[1]! } as const
  return {
    is: 'function',
    self,
    scope: type.module.scope,
    code: {
      name: to.name,
      parameters: [],
      body: [{ is: 'return', value: { is: 'call', to, args: [], line } }],
      marks: [],
      line,
      lastLine: line,
    },
  }
}
