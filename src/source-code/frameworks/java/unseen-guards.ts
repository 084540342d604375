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

const ofGuards = 'Auth(?!or(?!i[sz]))|Security|Jwt|Token|Login'
const filters = new RegExp(`\\b(\\w*(?:${ofGuards})\\w*(?:Filter|Feature))\\.class\\b`, 'g')
const configurations = new RegExp(`\\b(\\w*(?:${ofGuards})\\w*)\\.class\\b`, 'g')
const enabling = new RegExp(`@(Enable\\w*(?:${ofGuards})\\w*)`, 'g')

/**
 * What a program puts before its handlers by name alone: `register(AuthenticationFilter.class)` in JAX-RS, and in Spring
 * `@Import(SecurityConfig.class)` or `@EnableJwtValidation`.
 */
const guardsNamed = (text: string): string[] =>
  [
    ...(/\bws\.rs\b|\bResourceConfig\b/.test(text) ? text.matchAll(filters) : []),
    ...Array.from(text.matchAll(/@Import\(([^)]*)\)/g)).flatMap(([, all]) => [
      ...all!.matchAll(configurations),
    ]),
    ...text.matchAll(enabling),
  ].map(([, name]) => name!)

/** Whether one of these comes from a package. */
export const namesUnseenGuard = onceAround((tracer: Tracing, file): boolean =>
  tellingFiles(tracer.program).some(
    ([path, text]) =>
      path.endsWith('.java') &&
      goTogether(tracer.program, path, file) &&
      guardsNamed(text).some((name) => {
        const from = new RegExp(`^import\\s+([\\w.]+)\\.${name};`, 'm').exec(text)?.[1]
        const isHere = tracer.program.defining('java', name).some(({ code }) => code.space === from)
        return from !== undefined && !isKnown.test(from) && !isHere
      }),
  ),
)
