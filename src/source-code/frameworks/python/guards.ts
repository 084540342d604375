import type { FunctionCode, Mark } from '../../code'
import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { allOf, type Located, type Module, oneOf, type Value } from '../../program/values'
import { signInBy, signInIn, signInWithCookie, signInWithHeader } from '../../sign-in/sign-ins'

// What a handler depends on, or what a decorator puts around it, may refuse anonymous requests.

export const wordsAside = /"""[\s\S]*?"""|'''[\s\S]*?'''|#.*$/gm
/** It answers 401 to whoever shows nothing, or leads to where people sign in. */
const requiresUser =
  /\b401\b|HTTP_401|\braise \w*credentials?|unauthori[sz]ed|not_?authenticated|redirect\([^\n]{0,200}(?:log_?in|sign_?in)|\bnot (?:\w+\.)*user\.is_(?:authenticated|staff|superuser|admin)\b|\bnot is_(?:\w+_)?(?:authenticated|logged_?in|signed_?in)\b/i
/** `@jwt_required()`, `@jwt.requires_auth` */
export const asksForToken = /(?:jwt|token)_required|token_auth|jwt\w{0,20}\.(?:requires?|has)_\w+/i
const asksInside = new RegExp(
  `^[ \\t]*@[\\w.]{0,60}(?:${asksForToken.source})\\b(?!\\([^)]*optional=True)`,
  'im',
)
/** `return user_passes_test(is_editor)` makes a decorator, unless it looks for those who have not signed in. */
const isPageTest =
  /(?:\breturn|=)\s*(?:\w+\.)*user_passes_test\((?![\s\S]*(?:\bnot \w+\.is_authenticated|\.is_anonymous))/
const isAboutPeople = /auth|user|log_?in|logged|signed|token|jwt|bearer|api_?key|admin|permission|role|scope/i
/** These look who is there, and let others pass, too; or they ask only for some requests. */
const isLenient =
  /\breturn(?:[ \t]+None)?[ \t]*$|\breturn[ \t]+\w*Anonymous|->(?![ \t]*None[ \t]*:)[^\n]{0,200}(?:Optional|None|Anonymous)|\bif\b[^\n]{0,200}\breq(?:uest)?\.(?:method|path|url|endpoint|blueprint)\b/im
const soundsLenient = /optional|maybe|anonymous|or_none|guest|public|required_if|^try_|^is_|^has_/i
const isChoice = /^(?:optional|required|mandatory|auto_error|allow_\w+|anonymous\w*)$/i

/**
 * How people have to sign in to pass this function, if all of them have to. One that asks a session means the cookie of
 * this name.
 */
export function signInOf(
  tracer: Tracing,
  { code, scope }: Located<'function'>,
  cookie?: string,
  depth = 0,
): SignIn | undefined {
  const { program } = tracer
  const { path } = scope.module
  const source = program.excerpt(path, code.line, code.lastLine).replace(wordsAside, '')
  // What it puts around a handler may be wrapped itself.
  if (asksInside.test(source)) return signInBy('bearerAuth')
  if (cookie && isPageTest.test(source) && !soundsLenient.test(code.name)) return signInWithCookie(cookie)
  if (cookie && handsToSignIn(source)) return signInWithCookie(cookie)
  const first = firstCalled(tracer, { code, scope })
  const before = first && depth < 3 ? signInOf(tracer, first, cookie, depth + 1) : undefined
  if (before) return before
  const way = wayToRefusal(source)
  if (way === undefined || !isAboutPeople.test(source)) return undefined
  if (isLenient.test(way) || soundsLenient.test(code.name)) return undefined
  if (code.parameters.some(({ name }) => isChoice.test(name))) return undefined
  const own = keyIn(code) ?? signInIn(source)
  if (own) return own
  if (cookie && /\bsession\b|current_user|\bg\.user\b|is_authenticated|log_?in/i.test(source))
    return signInWithCookie(cookie)
  return signInIn(program.excerpt(path, 1, Number.POSITIVE_INFINITY).replace(wordsAside, ''))
}

/** `return login_required(view)(*args)`, which only a signed-in user reaches: `if user: return view(*args)` */
function handsToSignIn(source: string): boolean {
  const [whole, view] = /^[ \t]*return (?:\w+\.)*login_required\((\w+)\)\(/m.exec(source) ?? []
  if (!whole) return false
  const before = source.slice(0, source.indexOf(whole)).split('\n')
  return before.every((line, at) => {
    if (!line.trimStart().startsWith(`return ${view}(`)) return true
    const depth = line.search(/\S/)
    const test = before.slice(0, at).findLast((one) => one.trim() !== '' && one.search(/\S/) < depth)
    return /^\s*if (?:\w+\.)*(?:\w*user|session|token)(?:\.is_authenticated)?:/.test(test ?? '')
  })
}

/**
 * What an anonymous request passes, up to where it is refused; undefined if it is not. What stands below
 * `if token:` refuses a wrong one, and below `if mode == PRIVATE:` only some.
 */
function wayToRefusal(source: string): string | undefined {
  const around: { depth: number; isOther: boolean; line: string }[] = []
  let others = 0
  const lines = source.split('\n')
  for (const [at, line] of lines.entries()) {
    const depth = line.search(/\S/)
    // Where a condition ends that takes several lines, we are still within it.
    if (depth < 0 || line[depth] === ')') continue
    while (around.length > 0 && around.at(-1)!.depth >= depth) if (around.pop()!.isOther) others--
    // An error that is only made here may be thrown elsewhere: `wrong = HTTPException(status_code=401)`
    const isOther =
      (/^\s*(?:el)?if\b/.test(line) && !isMissing.test(line) && !isSwitch.test(line)) ||
      /^\s*\w+ = \w*(?:Exception|Error)\(/.test(line)
    const isRefusal =
      requiresUser.test(line) || (forbids.test(line) && asksWho.test(around.at(-1)?.line ?? ''))
    around.push({ depth, isOther, line })
    if (isOther) others++
    if (others > 0 || !isRefusal) continue
    // What comes later is for others, unless it catches him.
    const isCaught = lines.slice(at + 1).some((one) => /^\s*except\b/.test(one))
    const isPlain = !isCaught && !around.some((one) => /^\s*el(?:se|if)\b/.test(one.line))
    return isPlain ? withoutChecks(lines.slice(0, endOfBlock(lines, at))) : source
  }
  return undefined
}

/** Where what stands below a line ends. */
function endOfBlock(lines: readonly string[], at: number): number {
  const depth = lines[at]!.search(/\S/)
  const end = lines.findIndex((one, index) => index > at && one.trim() !== '' && one.search(/\S/) <= depth)
  return end < 0 ? lines.length : end
}

/** Where the ways end that begin with this `if`. */
function endOfWays(lines: readonly string[], at: number): number {
  let end = endOfBlock(lines, at)
  while (end < lines.length && /^\s*el(?:se|if)\b/.test(lines[end]!)) end = endOfBlock(lines, end)
  return end
}

const asksMethod = /^\s*if\b[^\n]{0,200}\breq(?:uest)?\.method\b/i
const refuses =
  /^\s*(?:if\b.*:\s*)?(?:raise|return)\b.*(?:error|exception|invalid|abort|forbid|denied|bad_?request|\b4\d\d\b)/i

/** `if request.method == 'POST':` may check something else first, as the sender of a form; an anonymous request gets no further. */
function withoutChecks(lines: readonly string[]): string {
  const left: string[] = []
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at]!
    const end = asksMethod.test(line) ? endOfWays(lines, at) : lines.length
    const isCheck =
      end < lines.length &&
      lines.slice(at + 1, end).every((one) => !/\b(?:return|yield)\b/.test(one) || refuses.test(one))
    if (isCheck) at = end - 1
    else left.push(line)
  }
  return left.join('\n')
}

/** `if not roles:` */
const asksWho =
  /^\s*(?:el)?if\s+not\s+(?:\w+\.)*(?:\w*(?:user|roles?|session|identity|credentials)|(?:(?:access|auth|api|bearer|id|jwt)_?)?(?:token|key))\s*:/i
const forbids = /\b(?:raise|abort|return)\b.*(?:\b403\b|HTTP_403|forbidden|permission_?denied)/i
/** `if config['AUTH_REQUIRED']:` is off for those who work on the program. */
const isSwitch = /\b(?:auth\w*|login)_required\b/i
const isMissing = /\bnot\b|\bNone\b|!=|<|\bFalse\b|anonymous|guest/i

/** `x_api_key: str = Header()` */
function keyIn({ parameters }: FunctionCode): SignIn | undefined {
  const key = parameters.find(
    ({ name, value }) =>
      /key|token|secret/i.test(name) &&
      value?.is === 'call' &&
      value.to.is === 'name' &&
      value.to.name === 'Header',
  )
  return key && signInWithHeader(key.name.replaceAll('_', '-'))
}

/** `user = await get_signed_in(request)` at its beginning sends away whomever that does. */
function firstCalled(
  tracer: Tracing,
  { code, scope }: Pick<Located<'function'>, 'code' | 'scope'>,
): Located<'function'> | undefined {
  for (const one of code.body) {
    if (one.is === 'ways') return undefined
    const value = /^(?:let|set|return|do)$/.test(one.is) && 'value' in one ? one.value : undefined
    if (value?.is !== 'call' || value.to.is !== 'name') continue
    const found = oneOf(tracer.names.find(scope.module, value.to.name, 'value'))
    return found.is === 'function' ? found : undefined
  }
  return undefined
}

/** `is_staff = user_passes_test(lambda user: user.is_staff)` */
const isOfPages = /^flask(?:_login)?\.\w*login_required$|\.user_passes_test\(\)$/

/** What one of these decorators of the program's own wants. */
export function signInOfMarks(
  tracer: Tracing,
  marks: readonly Mark[],
  module: Module,
  cookie?: string,
): SignIn | undefined {
  for (const { name } of marks) {
    const [first = '', ...rest] = name.split('.')
    const start = tracer.names.find(module, first, 'value')
    const found = signInOfGuard(
      tracer,
      start && rest.reduce((of, part) => tracer.member(of, part, module), start),
      cookie,
    )
    if (found) return found
  }
  return undefined
}

/** What a guard before a handler, or around it, requires. */
export function signInOfGuard(
  tracer: Tracing,
  value: Value | undefined,
  cookie?: string,
): SignIn | undefined {
  const one = oneOf(value)
  if (cookie && one.is === 'outside' && isOfPages.test(one.path)) return signInWithCookie(cookie)
  return one.is === 'function' && allOf(value).length === 1 ? signInOf(tracer, one, cookie) : undefined
}
