import type { Expression, Statement } from '../../code'

// How programs in Python speak of people, and of refusing them.

/** What is looked up by such a name shows who sends a request. */
const isCredential =
  /auth(?!or(?!i[sz]))|token|jwt|(?<!(?:db|async|sql|orm)_?)session|\bsid\b|user|\buid|claims|account|identity|principal|member|admin|role|remote-|log(?:ged)?_?in|api[-_]?key|secret|signature|\bkey\b|[-_]key$|bearer/i
/** A token of a form is for that, and these belong to a sign-in that has only begun. */
export const isForOthers = /[cx]srf|state|nonce|next|redirect|lang|locale|agent|idempotency|cache|flash/i
export const showsWho = (name: string): boolean => isCredential.test(name) && !isForOthers.test(name)
/** `?api_key=…`; other names of an address may mean something else. */
export const isKey = /^(?:(?:api|access|auth)[-_]?)?(?:key|token)$|^client_?secret$|^(?:jwt|bearer|auth)$/i

/** A form with a password is there to sign in. */
export const isFormKey = /^(?:(?:access|auth)_?token|api_?key|secret)$/i

/** Headers that any request may have, even an anonymous one. */
const isUsual =
  /^(?:accept|content|user-agent|host|origin|referer|if-|range|connection|x-forwarded-(?!user|email|preferred)|x-real-ip|x-request|remote-(?!user)|server-|forwarded|upgrade|date|cache|pragma|dnt|sec-|x-requested|x-pjax|x-inertia|hx-|turbo-|x-http-method|via|cf-|x-github|x-gitlab|x-hub)/i
export const isOwnHeader = (name: string): boolean => !isUsual.test(name) && !isForOthers.test(name)

/** Whether a form is one of ours is another question than who sends it. */
export const isAside = /[cx]srf|nonce|origin|referr?er|content_?type|captcha/i

/** Words of a refusal, as they stand in the form of our code: a sign-in or a permission is missing. */
export const saysRefusal =
  /"value":40[13]\b|HTTP_40[13]|unauthori[sz]ed|not_?auth(?:enticated|ori[sz]ed)|authentication_?(?:failed|error|required)|forbidden|permission_?(?:denied|error)|access_?denied|not_?permitted|(?:invalid|missing|no|bad)_?(?:credentials?|auth\w*)(?:_?(?:error|exception))?"|credentials?_?(?:error|exception)|(?:not_?logged_?in|log_?in_?required)/i

/** Of these, some can only mean a sign-in. */
export const saysUnauthorized = /"value":401\b|HTTP_401|unauthori[sz]ed|not_?authenticated|not_?logged_?in/i

/** `return error('Invalid form')`, `return JsonResponse(why, status=400)` */
export const saysError =
  /"value":[45]\d\d\b|HTTP_[45]\d\d|"name":"\w*(?:error|bad_?request|invalid|not_?found|abort)\w*"/i

/** `return redirect(url_for('auth.login'))` */
export const leadsToSignIn =
  /"name":"\w*redirect\w*"[^\n]*"(?:value|name)":"[^"]*(?:(?:log|sign)[-_]?in\b|login_url|authenticate|sso)|redirect_?to_?log_?in/i

/** What a user who has not signed in has of these is true; all else is nothing. */
export const saysAnonymous = /^is_?anonymous$|^is_?guest$/i

/** What a request holds, as the frameworks call it. */
export const ofRequest = {
  headers: /^(?:headers|META|environ)$/,
  cookies: /^(?:cookies|COOKIES)$/,
  session: /^session$/,
  /** Flask's `values` are those of the address and of a form. */
  query: /^(?:args|query_params|GET|query|values)$/,
  form: /^(?:POST|form)$/,
  sent: /^(?:json|data|files|FILES)$/,
  /** Whatever middleware has put there. */
  state: /^(?:state|g|ctx)$/,
  user: /^(?:user|current_user)$/,
  none: /^(?:authorization|auth)$/,
} as const

const settings = /^(?:[A-Z][A-Z0-9_]{2,}|settings|config\w*|conf|app_config|environ|getenv)$/

/** `settings.AUTH_DISABLED`, `app.config['LOGIN_REQUIRED']`, `os.getenv('DEV')` */
export function isSetting(one: Expression): boolean {
  if (one.is === 'name' || one.is === 'member')
    return settings.test(one.name) || (one.is === 'member' && isSetting(one.of))
  if (one.is === 'item') return isSetting(one.of)
  return one.is === 'call' && isSetting(one.to)
}

const isLoose =
  /disable|(?:no|skip|without|bypass)_?(?:auth|log_?in)|allow|anonymous|anon_?(?:browse|access)|reverse_?proxy|guest|public|dev_?mode|debug|test/i

/** `API_KEY`, `settings.admin_token`, `self.password` */
export const secrets = /(?:^|_)(?:api_?)?(?:keys?|tokens?|secrets?|passwords?)$/i

/** Whether a setting is on by default, judged by its name: `REQUIRE_AUTH` is. */
export function isSwitchedOn(one: Expression): boolean | undefined {
  const said = JSON.stringify(one)
  if (isLoose.test(said)) return false
  return /auth|log_?in/i.test(said) && /require|enable|use_/i.test(said) ? true : undefined
}

/** Whether nothing that follows these lines is reached. */
export function leaves(body: readonly Statement[]): boolean {
  const last = body.at(-1)
  if (last?.is === 'ways') return last.ways.every((way) => leaves(way.body))
  return last?.is === 'return' || last?.is === 'throw'
}

/** These packages don't check credentials. */
export const servesAll =
  /^(?:fastapi|starlette|flask|quart|django|werkzeug|logging|structlog|json|re|os|time|datetime|uuid|contextvars|str|dict|list|len|print|setattr|delattr|type|any|all|sorted|super|text|object)\b/
