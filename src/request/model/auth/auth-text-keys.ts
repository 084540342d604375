import type { AuthFieldGroup } from './auth-capability'

// The translation keys of what the table of kinds names.

export const authLabelKey = (type: string): string => `auth.cap.${type}.label`
export const authDescriptionKey = (type: string): string => `auth.cap.${type}.description`
export const authFieldLabelKey = (type: string, field: string): string =>
  `auth.cap.${type}.field.${field}.label`

export const authGroupKey = (id: AuthFieldGroup['id']): string =>
  id === 'advanced' ? 'auth.group.advanced' : 'auth.group.configuration'

export function authTargetKey(option: string): string {
  if (option === 'cookie') return 'debug.tabCookies'
  return option.startsWith('query') ? 'auth.target.queryParameters' : 'auth.target.requestHeaders'
}
