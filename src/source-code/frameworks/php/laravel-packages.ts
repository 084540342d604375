import type { Call, Native } from '../../program/natives'
import { isFalse, membersOf, outside, plainTextOf, text, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { joinPaths } from '../routes'
import { typeAt } from './laravel-middleware'

// Packages add routes of their own where a program asks for them with one call.

/** Method, path and action; the controllers are the program's own. */
const signIn: Record<string, string> = {
  login: 'GET login Login@showLoginForm|POST login Login@login|POST logout Login@logout',
  register: 'GET register Register@showRegistrationForm|POST register Register@register',
  reset:
    'GET password/reset ForgotPassword@showLinkRequestForm|POST password/email ForgotPassword@sendResetLinkEmail|GET password/reset/{token} ResetPassword@showResetForm|POST password/reset ResetPassword@reset',
  confirm:
    'GET password/confirm ConfirmPassword@showConfirmForm|POST password/confirm ConfirmPassword@confirm',
  verify:
    'GET email/verify Verification@show|GET email/verify/{id}/{hash} Verification@verify|POST email/resend Verification@resend',
}

const tokens =
  'POST oauth/token|GET oauth/authorize|POST oauth/authorize|DELETE oauth/authorize|POST oauth/token/refresh'

/** @param add adds a route as the program itself would */
export function packageCalls(
  add: (call: Call, method: string, path: Value, handler: Value) => void,
): Record<string, Native> {
  const addAll = (call: Call, listed: string) => {
    for (const one of listed.split('|')) {
      const [method = '', path = '', action] = one.split(' ')
      add(call, method, text(path), action ? text(`Auth\\${action.replace('@', 'Controller@')}`) : unknown)
    }
    return unknown
  }
  return {
    // `Auth::routes(['register' => false, 'verify' => true])`, and `Route::auth()`, which it calls
    ...each('Auth.routes Route.auth', ((call) => {
      const said = membersOf(call.args[0])
      // Those for passwords that are confirmed are there if somebody answers them.
      const isUsual = (name: string) =>
        name === 'confirm'
          ? typeAt(call.tracer, 'ConfirmPasswordController') !== undefined
          : name !== 'verify'
      const isIn = (name: string) => (said.has(name) ? !isFalse(said.get(name)) : isUsual(name))
      return addAll(
        call,
        Object.keys(signIn)
          .filter(isIn)
          .map((name) => signIn[name])
          .join('|'),
      )
    }) as Native),
    // `Route::feeds()`: the settings name them.
    'Route.feeds': (call) => {
      const said = call.tracer.invoke(outside('config'), { ...call, args: [text('feed.feeds')] })
      for (const one of membersOf(said).values()) {
        const url = plainTextOf(membersOf(one).get('url'))
        if (url) add(call, 'GET', text(joinPaths(plainTextOf(call.args[0]) ?? '', url)), unknown)
      }
      return unknown
    },
    // `Route::prefix(LaravelLocalization::setLocale())`
    'LaravelLocalization.setLocale': () => text('{locale}'),
    'Passport.routes': (call) => addAll(call, tokens),
  }
}
