import type { AuthCapability } from './auth-capability'
import type { AuthConfig } from './auth-config'
import { missingField } from './missing-field'

type FieldValue = string | boolean

const readField = (auth: AuthConfig, key: string, inParameters?: boolean): FieldValue | undefined =>
  inParameters ? auth.parameters?.[key] : (auth[key as keyof AuthConfig] as FieldValue | undefined)

function withField(auth: AuthConfig, key: string, value: FieldValue, inParameters?: boolean): AuthConfig {
  const forgotten = auth.forgotten?.filter((name) => name !== key)
  const next = { ...auth, ...(forgotten && { forgotten }) }
  return inParameters
    ? { ...next, parameters: { ...auth.parameters, [key]: value } }
    : { ...next, [key]: value }
}

export const readAuthField = (auth: AuthConfig, capability: AuthCapability, key: string) =>
  readField(auth, key, capability.requiresDesktop)

export const writeAuthField = (
  auth: AuthConfig,
  capability: AuthCapability,
  key: string,
  value: FieldValue,
): AuthConfig => withField(auth, key, value, capability.requiresDesktop)

/** What was entered for a key beside the sign-in. */
export const writeKeyBeside = (auth: AuthConfig, name: string, value: string): AuthConfig => ({
  ...auth,
  keys: { ...auth.keys, [name]: withField(auth.keys?.[name] ?? { type: 'apikey' }, 'value', value) },
})

/** Whether the credential is a cookie, which travels with the others. */
export const isCookie = ({ type, in: place }: AuthConfig): boolean => type === 'apikey' && place === 'cookie'

/** The first field without which the request would go out as nobody, or with less than it had before a restart. */
export function emptyAuthField(auth: AuthConfig, capability: AuthCapability): string | undefined {
  const { type, requiresDesktop, defaults, groups } = capability
  const known = groups.flatMap(({ fields }) => fields.map(({ key }) => key))
  return (
    missingField(type, requiresDesktop ? { ...defaults, ...auth.parameters } : auth) ??
    auth.forgotten?.find((name) => known.includes(name) && !readAuthField(auth, capability, name))
  )
}

/** Where the credential goes: "header", or another option of the kind. */
export function authTarget({ type, target }: AuthCapability, auth: AuthConfig): string {
  if (target.mode === 'header') return 'header'
  const chosen = readField(auth, target.field, target.inParameters)
  // OAuth 2.0 spells the same place with an "s".
  if (type === 'jwt' && chosen === 'queryParams') return 'queryParam'
  return String(chosen || target.options[0])
}

export const setAuthTarget = (auth: AuthConfig, { target }: AuthCapability, value: string): AuthConfig =>
  target.mode === 'header' ? auth : withField(auth, target.field, value, target.inParameters)
