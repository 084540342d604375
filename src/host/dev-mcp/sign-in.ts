import { type JsonObject, recordOf } from '../../base/record'
import type { AuthConfig } from '../../request/model/auth/auth-config'
import { AuthCapabilityTable, defaultAuthFor } from '../../request/model/auth/capability-table'

/** OAuth 2.0 is a token to an agent, which has fetched it. */
const kinds = AuthCapabilityTable.filter(({ type }) => type !== 'none' && type !== 'oauth2')

const fieldsOf = ({ groups }: (typeof kinds)[number]): string[] =>
  groups.filter(({ id }) => id === 'basic').flatMap(({ fields }) => fields.map(({ key }) => key))

/** For servers that want each request signed: a header that an agent has written counts once, or never. */
export const authParameter = {
  type: 'object',
  description: `Signs in where no header of your own can. Its "type", and what belongs to it: ${kinds
    .map((kind) => `${kind.type} (${fieldsOf(kind).join(', ')})`)
    .join('; ')}.`,
  properties: { type: { enum: kinds.map(({ type }) => type) } },
  required: ['type'],
}

/** All tools are told to an agent at once: it reads the kinds with one of them. */
export const sameAuth = { type: 'object', description: 'Signs in, written as send_request takes it.' }

export function authOf(given: unknown): AuthConfig | undefined {
  if (given === undefined) return undefined
  const { type, ...fields } = recordOf(given) as JsonObject & { type: AuthConfig['type'] }
  const kind = kinds.find((known) => known.type === type)
  if (!kind) throw new Error(`"auth" needs a type: ${kinds.map(({ type }) => type).join(', ')}.`)
  const auth = defaultAuthFor(type)
  return kind.requiresDesktop
    ? { type, parameters: { ...auth.parameters, ...(fields as AuthConfig['parameters']) } }
    : { type, ...fields }
}
