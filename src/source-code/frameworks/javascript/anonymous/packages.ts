import type { Tracing } from '../../../program/natives'
import { once } from '../../../program/once'
import type { Value } from '../../../program/values'

// Middleware of packages whose code isn't here.

/** What packages call themselves or their functions that may refuse requests without credentials. */
const mayAsk =
  /auth|log_?in|logged|sign|session|user|account|member|admin|role|perm(?!essage)|acl|access|allow|deny|forbid|protect|guard|secur|gate|shield|firewall|token|\bkey|jwt|sso\b|saml|oidc|openid|passport|clerk|okta|cognito|firebase|supabase|lucia|iron|cloak|casbin|cerbos|ldap|ident|verif|ensure|require|restrict|trust/i

/** The packages that a program says it uses. */
const used = once(({ program }: Tracing): readonly string[] =>
  [...program.settings].flatMap(([path, source]) => {
    if (!/(?:^|\/)package\.json$/.test(path)) return []
    const blocks = source.match(/"(?:dev|peer|optional)?dependencies"\s*:\s*\{[^}]*\}/gi) ?? []
    return blocks.flatMap((one) => Array.from(one.matchAll(/"([^"]+)"\s*:\s*"/g), ([, name]) => name!))
  }),
)

/** `app.use(featurePolicy({ … }))`: a package that has nothing to do with who sends a request. */
export const isAside = (tracer: Tracing, one: Value): boolean =>
  one.is === 'outside' &&
  one.path.endsWith('()') &&
  !mayAsk.test(one.path) &&
  used(tracer).some((name) => one.path.startsWith(name) && /^[.(]/.test(one.path.slice(name.length)))
