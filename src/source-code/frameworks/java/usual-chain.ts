import type { SignIn } from '../../program/contract'
import type { Tracing } from '../../program/natives'
import { signInBy } from '../../sign-in/sign-ins'
import { isBuiltWith, saidInCode } from './packages'
import { settingNamed, settingsBelow } from './settings'
import { signInBySession, signInByToken } from './sign-in'
import { namesUnseenGuard } from './unseen-guards'

// Spring Boot closes all addresses of a program that has its security module, and no chain of its own.

const hasModule = isBuiltWith(/\b(?:spring-boot|spring-cloud)-starter-(?:security|oauth2(?:-[\w-]+)?)\b/)
const isLeftOut = saidInCode(/\bexclude(?:Name)?\s*=[^)]*?\bSecurityAutoConfiguration\b/)

/** How people sign in there; undefined where nobody has to, or a package may bring a chain of its own. */
export function usualSignIns(tracer: Tracing, file: string): SignIn[] | undefined {
  const { program } = tracer
  const excluded = settingNamed(program, 'spring.autoconfigure.exclude', file) ?? ''
  const isClosed =
    hasModule(tracer, file) &&
    !isLeftOut(tracer, file) &&
    !excluded.includes('SecurityAutoConfiguration') &&
    !namesUnseenGuard(tracer, file)
  if (!isClosed) return undefined
  const has = (name: string) => settingsBelow(program, `spring.security.oauth2.${name}.`, file).size > 0
  if (has('resourceserver')) return [signInByToken(tracer, file)]
  return has('client.registration')
    ? [signInBySession(tracer, file)]
    : [signInBySession(tracer, file), signInBy('basicAuth')]
}
