import type { JsonObject } from '../../../base/record'
import { type Call, methodsOf, type Native, type Tracing } from '../../program/natives'
import { eitherOf, type Outside, oneOf, plainTextOf, unknown, type Value } from '../../program/values'
import { format, string } from '../../types/basics'
import { classOf } from '../marks'
import { made, noteChecked, page, redirect } from './laravel-handlers'

// Controllers for signing in have most of their actions from traits of the framework.

/** A page goes on to another one, and a script that asks for JSON gets this status. */
const done = (status: string, value?: Value) =>
  eitherOf([made({ status, ...(value && { value }) }), redirect()])

const asking =
  (properties: JsonObject, answer: () => Value): Native =>
  ({ tracer }) => {
    noteChecked(tracer, { type: 'object', properties, required: Object.keys(properties) })
    return answer()
  }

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

export const signInCalls: Record<string, Native> = {
  ...methodsOf(['AuthenticatesUsers'], {
    showLoginForm: () => page,
    login: (call) => {
      const name = plainTextOf(own(call, 'username')) ?? 'email'
      return asking({ [name]: string, password: string }, () => done('204'))(call)
    },
    logout: () => done('204'),
  }),
  ...methodsOf(['RegistersUsers'], {
    showRegistrationForm: () => page,
    register: (call) => {
      const { contract } = call.tracer
      const validator = own(call, 'validator', [{ is: 'input', input: contract.bodyAs('application/json') }])
      if (!validator) contract.gaps.add('body-unknown')
      return done('201')
    },
  }),
  ...methodsOf(['SendsPasswordResetEmails'], {
    showLinkRequestForm: () => page,
    sendResetLinkEmail: asking({ email }, () => redirect()),
  }),
  ...methodsOf(['ResetsPasswords'], {
    showResetForm: () => page,
    reset: asking({ token: string, email, password: string, password_confirmation: string }, () =>
      redirect(),
    ),
  }),
  ...methodsOf(['ConfirmsPasswords'], {
    showConfirmForm: () => page,
    confirm: asking({ password: string }, () => done('204')),
  }),
  ...methodsOf(['VerifiesEmails'], {
    show: () => eitherOf([page, redirect()]),
    verify: ({ tracer }) => {
      tracer.contract.path.get('id').schema = string
      return done('204')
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
