import { PROTOCOLS, type Protocol } from '../../../openapi/operation-protocol'
import type { AuthKind } from './auth-config'

/** One kind of authentication: where it applies, what it asks for and where its credential goes. */
export interface AuthCapability {
  type: AuthKind
  /** Only the desktop's HTTP client can apply it. Its fields then live in the record's `parameters`. */
  requiresDesktop?: boolean
  protocols: readonly Protocol[]
  /** The `parameters` of a new record. */
  defaults?: Record<string, string | boolean>
  target: AuthTarget
  /** None for OAuth 2.0, which has a panel of its own. */
  groups: AuthFieldGroup[]
}

/** Into a header, or where a field of the record says. */
export type AuthTarget =
  | { mode: 'header' }
  | {
      mode: 'field'
      field: string
      inParameters?: boolean
      /** "header" first; it is the default. */
      options: readonly string[]
      /** Protocols that know no query. */
      denyQueryOn?: readonly Protocol[]
    }

export interface AuthFieldGroup {
  /** The advanced fields are folded away. */
  id: 'basic' | 'advanced'
  fields: AuthField[]
}

export interface AuthField {
  key: string
  kind?: 'text' | 'select' | 'boolean'
  secret?: boolean
  multiline?: boolean
  /** A sample value; a sentence stands under its translation key instead. */
  placeholder?: string
  placeholderKey?: string
  /** Of a select; the first is the default. */
  options?: readonly AuthOption[]
}

export interface AuthOption {
  value: string
  /** Absent where the value is a name of its own. */
  labelKey?: string
}

export const named = (...values: string[]): AuthOption[] => values.map((value) => ({ value }))

/** What several kinds ask for. */
export const userAndPassword: AuthField[] = [
  { key: 'username', placeholderKey: 'auth.ph.enterUsername' },
  { key: 'password', secret: true, placeholderKey: 'auth.ph.enterPassword' },
]

export const allProtocols = PROTOCOLS
/** Those whose requests go out one by one over HTTP. */
export const httpProtocols = ['http', 'sse', 'a2a'] as const satisfies Protocol[]
