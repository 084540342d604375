// What a middleware does, as far as its name says it.

const asks =
  /(?<!o)auth|login|logged|signed|protect|jwt|token|permission|guard|role|admin|require.?user|verify/i
/** These are no guards, whatever else their names hold. */
export const prepares =
  /limit|[cx]srf|csurf|celebrate|initialize|cors|helmet|log(?!in|ged)|validat|parse|session|cookie/i
/** `requireRole`, `checkToken` */
export const asksForSignIn = (name: string) => asks.test(name) && !prepares.test(name)
/** These read credentials, but let anonymous requests pass, too. */
export const isLenient = (name: string) =>
  /optional|maybe|try|load|attach|\bset|\bif|anonymous|guest|public/i.test(name)

/** `LoginRequired`, `requireAuth`: these surely refuse anonymous requests. */
export const demands =
  /(?:log_?in|auth\w*|user|admin|session)_?required|(?:require|must|ensure)s?_?(?:auth|log_?in|logged|user|admin|session)/i

/** Addresses of login and registration. */
export const signsInThere = /\/(?:(?:log|sign)[-_]?(?:in|up)|authenticate(?:by\w+)?)\/?$/i

/** Tokens and cookies that don't identify a user. */
export const isForOthers =
  /[cx]srf|refresh|idempotency|\bstate_|_state\b|oauth_?(?:state|nonce|verifier)|code_?verifier|pkce|nonce|user-?agent|theme|locale|lang(?:uage)?\b|time_?zone|consent|captcha|turnstile/i

/** `NoLogin` marks routes for anonymous requests. */
export const meansAnonymous = /(?:^|\W)(?:no|not|un|non)_?(?:log_?in|logged|auth|signed|account)/i

/** `login_required`, `token_required`: decorators and guards that refuse anonymous requests. */
export const demandsUser =
  /(?:log_?in|sign_?in|permission|user|member|admin\w*|account|auth\w*|jwt|token|roles?|scopes?|session|key)_required\b/i

/** Other middleware of packages that is no guard. */
export const serves = new RegExp(
  [
    /compress|gzip|brotli|describe|\.text\b|static|file_?server|etag|cache|json|urlencoded|body|form|upload|multer|header|csrf|secure/,
    /error|recover|panic|heartbeat|trac(?:e|ing)|telemetry|metric|sentry|bind_?emitter|timeout|request[-_]?id|(?:real|client)_?ip|slash/,
    /method|loc(?:ale|ation)|extension|state|url|content_?type|normali[sz]e|wrap_?fn/,
    // Logging and metrics
    /morgan|winston|bunyan|\bpino|zap\b|zerolog|\botel|prom(?:etheus|http|-bundle)|pprof|profiler|timing|response-?time|monitor/,
    // Changes to requests and responses
    /\bhpp\b|\blusca|x_?frame|request-?ip|favicon|clean_?path|get_?head|throttle|slow-?down|conditional-get|koa-(?:convert|range|views)|pretty|powered_?by/,
    /user[-_]?agent|sslify|sanitiz|\bxss|i18n|history-api|federation|(?:dev|hot)-middleware|livereload|layouts|flash|idempotency|rewrite|bearer-token|https_?redirect|redirect_?handler|captcha|(?:http-context|context-storage)\b/,
    // Pages of packages
    /swagger|redoc|bull-?board|playground/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
)

/** `jsonwebtoken`, `platformGuard`: whatever else its name holds. */
export const mayAsk = /^(?!.*[cx]srf).*(?:auth(?!or(?!i[sz]))|(?<!frame)guard|web-?token|jwt)/i

/** `asyncHandler(list)`, `http.StripPrefix("/a", files)`: these make a handler of something else. */
export const wraps =
  /async|define|event_?handler|wrap|catch|promise|promisify|callbackify|memoize|strip_?prefix|handler_?func|adapt|server|transport|endpoint/i

/** Whether middleware of that name is surely no guard: `gzip`, `logRequests`. */
export function isHarmless(name: string): boolean {
  const known = harmless.get(name)
  if (known !== undefined) return known
  if (harmless.size >= mostNames) harmless.clear()
  const found = !mayAsk.test(name) && (prepares.test(name) || serves.test(name))
  harmless.set(name, found)
  return found
}
/** The same few functions are asked about for each route. */
const harmless = new Map<string, boolean>()
const mostNames = 10_000

/** A proxy writes these once people have signed in there: `X-Forwarded-User`, `Remote-User`. */
export const isFromProxy =
  /^(?:x-)?(?:forwarded|remote|auth-request|authenticated|webauth|proxy)-(?:user|e?mail|preferred-username)$/i
