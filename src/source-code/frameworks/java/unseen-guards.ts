import type { Tracing } from '../../program/natives'
import { type Module, oneOf, type Value } from '../../program/values'
import { goTogether, onceAround } from './modules'
import { tellingFiles } from './telling-files'

// Guards of packages that aren't here: whatever else a program says, they may ask for a sign-in.

export const speaksOfUsers = /auth(?!or(?!i[sz]))|sso|log_?in|token|permission|secur|jwt|\bSa[A-Z]/i
const looksWhoAsks = new RegExp(`${speaksOfUsers.source}|identity|principal|credential|user|api_?key`, 'i')

/** What these have is known by what is said of them. */
const isKnown =
  /^(?:org\.(?:springframework|keycloak|glassfish|apache\.shiro)|javax|jakarta|io\.dropwizard)\b/

/** `addFilterBefore(serviceAuthFilter, …)`, where that comes from a package: its full name */
export function unseenGuard(value: Value | undefined, module: Module): string | undefined {
  const one = oneOf(value)
  const typed = one.is === 'instance' ? one.typed : undefined
  const name = one.is === 'outside' ? one.path : typed?.type.is === 'named' ? typed.type.name : ''
  const from = (typed?.module ?? module).code.imports.find(({ local }) => local === name)?.from
  return from && !isKnown.test(from) && looksWhoAsks.test(name) ? `${from}.${name}` : undefined
}

/** `classes.add(AuthenticationFilter.class)`, `register(AuthenticationFilter.class)` */
const namedFilter = /\b(\w*(?:Auth(?!or(?!i[sz]))|Security|Jwt|Token|Login)\w*(?:Filter|Feature))\.class\b/g

/** Whether a program of JAX-RS has such a filter before its resources. */
export const hasUnseenFilter = onceAround((tracer: Tracing, file): boolean =>
  tellingFiles(tracer.program).some(
    ([path, text]) =>
      path.endsWith('.java') &&
      /\bws\.rs\b|\bResourceConfig\b/.test(text) &&
      goTogether(tracer.program, path, file) &&
      Array.from(text.matchAll(namedFilter)).some(([, name]) => {
        const from = new RegExp(`^import\\s+([\\w.]+)\\.${name};`, 'm').exec(text)?.[1]
        const isHere = tracer.program.defining('java', name!).some(({ code }) => code.space === from)
        return from !== undefined && !isKnown.test(from) && !isHere
      }),
  ),
)
