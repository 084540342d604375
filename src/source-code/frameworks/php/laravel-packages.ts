import type { Call, Native } from '../../program/natives'
import { isFalse, membersOf, outside, plainTextOf, text, unknown, type Value } from '../../program/values'
import { each } from '../../types/basics'
import { joinPaths } from '../routes'

// Packages add routes of their own where a program asks for them with one call.

const signIn: Record<string, string> = {
  login: 'GET login|POST login|POST logout',
  register: 'GET register|POST register',
  reset: 'GET password/reset|POST password/email|GET password/reset/{token}|POST password/reset',
  confirm: 'GET password/confirm|POST password/confirm',
  verify: 'GET email/verify|GET email/verify/{id}/{hash}|POST email/resend',
}

const tokens =
  'POST oauth/token|GET oauth/authorize|POST oauth/authorize|DELETE oauth/authorize|POST oauth/token/refresh'

/** @param add adds a route as the program itself would */
export function packageCalls(add: (call: Call, method: string, path: Value) => void): Record<string, Native> {
  const addAll = (call: Call, listed: string) => {
    for (const one of listed.split('|')) {
      const [method = '', path = ''] = one.split(' ')
      add(call, method, text(path))
    }
    return unknown
  }
  return {
    // `Auth::routes(['register' => false, 'verify' => true])`, and `Route::auth()`, which it calls
    ...each('Auth.routes Route.auth', ((call) => {
      const said = membersOf(call.args[0])
      const isIn = (name: string) => (name === 'verify' ? said.has(name) : true) && !isFalse(said.get(name))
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
        if (url) add(call, 'GET', text(joinPaths(plainTextOf(call.args[0]) ?? '', url)))
      }
      return unknown
    },
    // `Route::prefix(LaravelLocalization::setLocale())`
    'LaravelLocalization.setLocale': () => text('{locale}'),
    'Passport.routes': (call) => addAll(call, tokens),
  }
}
