import { type Call, methodsOf, type Native } from '../../program/natives'
import { instanceOf, membersOf, oneOf, plainTextOf, shaped, texts, unknown } from '../../program/values'
import { each, string } from '../../types/basics'
import { classOf } from '../marks'
import { configured } from './laravel-guards'

// Who has signed in is one of the models that `config/auth.php` names.

const guardOf = ({ self }: Call): string | undefined => {
  const one = oneOf(self)
  return one.is === 'outside' ? plainTextOf(one.args?.[0]) : undefined
}

/** `$request->user()`, `auth()->user()`, `Auth::guard('admin')->user()` */
const user: Native = (call) => {
  const { tracer, args } = call
  // An anonymous request has no user whose model could be described.
  if (tracer.contract.isAnonymous || tracer.isStarting) return unknown
  const said = (name: string) => configured(tracer, name)
  const guard = plainTextOf(args[0]) ?? guardOf(call) ?? plainTextOf(said('auth.defaults.guard')) ?? 'web'
  const provider =
    plainTextOf(membersOf(membersOf(said('auth.guards')).get(guard)).get('provider')) ?? 'users'
  const model = membersOf(membersOf(said('auth.providers')).get(provider)).get('model')
  const type = classOf(tracer, model)
  return type ? instanceOf(type) : unknown
}

/** `Auth::validate(['email' => $user->email, 'password' => $request->password])`: nobody is known by nothing. */
const recognise: Native = ({ tracer, args: [shown] }) => {
  for (const one of tracer.isCertain ? membersOf(shown).values() : [])
    if (one.is === 'input' && one.input.isPart) one.input.required ??= true
  return undefined
}

/** A guard that hands out tokens gives one to whoever signs in. */
const signIn: Native = (call) => {
  const { tracer } = call
  recognise(call)
  const said = (name: string) => configured(tracer, name)
  const guard = guardOf(call) ?? plainTextOf(said('auth.defaults.guard')) ?? 'web'
  const driver = plainTextOf(membersOf(membersOf(said('auth.guards')).get(guard)).get('driver'))
  return /jwt/i.test(driver ?? '') ? shaped(string) : unknown
}

/** `Socialite::driver('github')->user()`: whoever has signed in elsewhere comes back with these. */
const signedInElsewhere: Native = ({ tracer: { contract } }) => {
  for (const name of ['code', 'state']) contract.query.get(name).schema ??= texts
  return undefined
}

export const userCalls: Record<string, Native> = {
  ...each(
    'Socialite.driver().user Socialite.driver().stateless().user Socialite.with().user',
    signedInElsewhere,
  ),
  ...methodsOf(['Auth', 'auth()', 'auth().guard()', 'Auth.guard()'], {
    ...each('login attempt refresh', signIn),
    ...each('validate once', recognise),
  }),
  ...methodsOf(['laravel.Request', 'Auth', 'auth()', 'auth().guard()', 'Auth.guard()'], { user }),
  // Guards are injected, too.
  ...methodsOf(['Guard', 'StatefulGuard', 'AuthManager', 'Factory', 'Factory.guard()'], { user }),
  ...each('request().user backpack_user backpack_auth().user', user),
}
