import type { JsonObject } from '../../../base/record'
import type { Call } from '../../program/natives'
import { unknown } from '../../program/values'
import { signInBy } from '../../sign-in/sign-ins'
import type { Router } from '../routes'

// `app.MapIdentityApi<User>()` adds what people sign up and sign in with.

const text: JsonObject = { type: 'string' }
const texts = (...names: string[]): JsonObject => ({
  type: 'object',
  properties: Object.fromEntries(names.map((name) => [name, text])),
  required: names.filter((name) => !name.startsWith('twoFactor') && !name.startsWith('new')),
})

const account = texts('email', 'password')
const yesOrNo: JsonObject = { type: 'boolean' }
const twoFactor: JsonObject = {
  type: 'object',
  properties: {
    enable: yesOrNo,
    twoFactorCode: text,
    resetSharedKey: yesOrNo,
    resetRecoveryCodes: yesOrNo,
    forgetMachine: yesOrNo,
  },
}
const operations: { method: string; path: string; body?: JsonObject; query?: string[] }[] = [
  { method: 'POST', path: '/register', body: account },
  {
    method: 'POST',
    path: '/login',
    body: texts('email', 'password', 'twoFactorCode', 'twoFactorRecoveryCode'),
  },
  { method: 'POST', path: '/refresh', body: texts('refreshToken') },
  { method: 'GET', path: '/confirmEmail', query: ['userId', 'code'] },
  { method: 'POST', path: '/resendConfirmationEmail', body: texts('email') },
  { method: 'POST', path: '/forgotPassword', body: texts('email') },
  { method: 'POST', path: '/resetPassword', body: texts('email', 'resetCode', 'newPassword') },
  { method: 'POST', path: '/manage/2fa', body: twoFactor },
  { method: 'GET', path: '/manage/info' },
  { method: 'POST', path: '/manage/info', body: texts('newEmail', 'newPassword') },
]

export function addIdentity(router: Router, { module, line }: Call): void {
  for (const { method, path, body, query = [] } of operations) {
    router.add({
      is: 'route',
      route: {
        method,
        path,
        module,
        line,
        handlers: [unknown],
        read: ({ contract }) => {
          const by = signInBy('bearerAuth')
          contract.guards.push(path.startsWith('/manage') ? { does: 'asks', by } : { does: 'answers' })
          if (body) contract.bodyAs('application/json').schema = body
          for (const name of query) contract.query.get(name).required = true
          contract.reply({ status: '200' })
          contract.isFollowed = true
        },
      },
    })
  }
}
