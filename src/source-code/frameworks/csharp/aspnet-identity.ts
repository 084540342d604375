/*
 * Adds the fixed set of routes that MapIdentityApi brings, for which the program has no handlers
 * to follow. The operations are kept as a table of methods, paths and schemas; addIdentity makes a
 * route of each row, and its read callback writes the contract straight from that row.
 */
import type { JsonObject } from '../../../base/record'
import type { Call } from '../../program/natives'
import { unknown } from '../../program/values'
import { boolean, each, int32, int64, string } from '../../types/basics'
import type { Router } from '../routes'
import { bare, waysOf } from './aspnet-schemes'

// `app.MapIdentityApi<User>()` adds what people sign up and sign in with.

/** Names with a question mark may be left out. */
function typed(properties: Record<string, JsonObject>): JsonObject {
  // The mark is cut from the property's name and keeps it out of required: `email twoFactorCode?`
  // gives two properties, of which just email is required.
  const all = Object.entries(properties)
  return {
    type: 'object',
    properties: Object.fromEntries(all.map(([name, schema]) => [name.replace('?', ''), schema])),
    required: all.flatMap(([name]) => (name.endsWith('?') ? [] : name)),
  }
}
const texts = (names: string): JsonObject => typed(each(names, string))

const tokens = typed({ ...each('tokenType accessToken', string), expiresIn: int64, refreshToken: string })

interface Operation {
  method: string
  path: string
  body?: JsonObject
  /** What is asked for in the address. */
  query?: Record<string, JsonObject>
  answer?: JsonObject
  /**
   * The status of a failure, noted without a body; left out where the table names none.
   */
  refusal?: string
}
/**
 * The path decides about the sign-in: rows that begin with `/manage` ask for one, the others
 * answer anybody.
 */
const operations: Operation[] = [
  { method: 'POST', path: '/register', body: texts('email password'), refusal: '400' },
  {
    method: 'POST',
    path: '/login',
    query: each('useCookies? useSessionCookies?', boolean),
    body: texts('email password twoFactorCode? twoFactorRecoveryCode?'),
    answer: tokens,
    refusal: '401',
  },
  { method: 'POST', path: '/refresh', body: texts('refreshToken'), answer: tokens, refusal: '401' },
  {
    method: 'GET',
    path: '/confirmEmail',
    query: each('userId code changedEmail?', string),
    answer: string,
    refusal: '401',
  },
  { method: 'POST', path: '/resendConfirmationEmail', body: texts('email') },
  { method: 'POST', path: '/forgotPassword', body: texts('email'), refusal: '400' },
  { method: 'POST', path: '/resetPassword', body: texts('email resetCode newPassword'), refusal: '400' },
  {
    method: 'POST',
    path: '/manage/2fa',
    body: typed({
      'twoFactorCode?': string,
      ...each('enable? resetSharedKey? resetRecoveryCodes? forgetMachine?', boolean),
    }),
    answer: typed({
      sharedKey: string,
      recoveryCodesLeft: int32,
      recoveryCodes: { type: ['array', 'null'], items: string },
      ...each('isTwoFactorEnabled isMachineRemembered', boolean),
    }),
    refusal: '400',
  },
  { method: 'GET', path: '/manage/info', answer: typed({ email: string, isEmailConfirmed: boolean }) },
  {
    method: 'POST',
    path: '/manage/info',
    body: texts('newEmail? newPassword? oldPassword?'),
    answer: typed({ email: string, isEmailConfirmed: boolean }),
    refusal: '400',
  },
]

/**
 * The routes take module and line from the call, as they have no code of their own.
 */
export function addIdentity(router: Router, { module, line }: Call): void {
  for (const { method, path, body, query = {}, answer, refusal } of operations) {
    router.add({
      is: 'route',
      route: {
        method,
        path,
        module,
        line,
        handlers: [unknown],
        read: ({ contract, tracer }) => {
          // A new row under `/manage` gets its guard from this test, without saying so in the
          // table.
          const isAsked = path.startsWith('/manage')
          contract.guards.push(
            isAsked ? { does: 'asks', ...waysOf(tracer, module, [bare]) } : { does: 'answers' },
          )
          if (body) contract.bodyAs('application/json').schema = body
          for (const [name, schema] of Object.entries(query)) {
            // The query is asked for by the name without its mark, while the mark decides whether
            // it is required: `changedEmail?` becomes an optional changedEmail.
            const input = contract.query.get(name.replace('?', ''))
            input.schema = schema
            input.required = !name.endsWith('?')
          }
          // A bare string is sent as text, as for `/confirmEmail`; objects go as JSON. Without an
          // answer the media type isn't used, and the 200 has no content.
          const mediaType = answer?.type === 'string' ? 'text/plain' : 'application/json'
          contract.reply({ status: '200', ...(answer && { schema: answer, mediaType }) })
          if (refusal) contract.reply({ status: refusal })
          contract.isFollowed = true
        },
      },
    })
  }
}
