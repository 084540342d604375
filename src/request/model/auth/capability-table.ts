import type { Protocol } from '../../../openapi/operation-protocol'
import type { AuthCapability } from './auth-capability'
import type { AuthConfig, AuthKind } from './auth-config'
import { apiKey } from './kinds/api-key'
import { asap } from './kinds/asap'
import { aws4 } from './kinds/aws4'
import { basic } from './kinds/basic'
import { bearer } from './kinds/bearer'
import { digest } from './kinds/digest'
import { edgegrid } from './kinds/edgegrid'
import { hawk } from './kinds/hawk'
import { jwt } from './kinds/jwt'
import { none } from './kinds/none'
import { ntlm } from './kinds/ntlm'
import { oauth1 } from './kinds/oauth1'
import { oauth2 } from './kinds/oauth2'

/** In the order in which menus offer them. */
export const AuthCapabilityTable: readonly AuthCapability[] = [
  none,
  bearer,
  basic,
  apiKey,
  digest,
  oauth1,
  oauth2,
  jwt,
  hawk,
  aws4,
  ntlm,
  asap,
  edgegrid,
]

export const authKindsForProtocol = (protocol: Protocol): AuthCapability[] =>
  AuthCapabilityTable.filter(({ protocols }) => protocols.includes(protocol))

/** The kind as the protocol offers it; "none" where it doesn't. */
export const capabilityFor = (type: string, protocol: Protocol): AuthCapability =>
  authKindsForProtocol(protocol).find((capability) => capability.type === type) ?? none

export const defaultAuthFor = (type: AuthKind): AuthConfig => ({
  type,
  parameters: { ...AuthCapabilityTable.find((capability) => capability.type === type)?.defaults },
})

/** The record as another kind, the way it was left; what was typed for this one waits. */
export function withAuthKind({ others, ...auth }: AuthConfig, type: AuthKind): AuthConfig {
  const { scheme: _, ...left } = auth
  const { [type]: known = defaultAuthFor(type), ...rest } = { ...others, [auth.type]: left }
  return { ...known, others: rest }
}

/** What the page applies by itself; all else, also what we don't know, is left to the desktop. */
export const browserAuthKinds: ReadonlySet<string> = new Set(
  AuthCapabilityTable.filter(({ requiresDesktop }) => !requiresDesktop).map(({ type }) => type),
)

export const isDesktopAuthKind = (type: string): boolean => !browserAuthKinds.has(type)
