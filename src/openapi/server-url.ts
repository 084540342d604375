import { isRecord } from '../base/record'
import type { Server } from './document'
import { ownMember } from './document'
import { documentServers } from './upgrade/servers-20-to-30'

/** The server's URL with every {variable} filled from `values`, else from its default. Nothing is encoded. */
export function resolveServerUrl(server: Server, values?: Record<string, unknown>): string {
  return (server.url ?? '').replace(/\{([^{}]+)\}/g, (_, name: string) => {
    const variable = ownMember(server.variables, name)
    const value = ownMember(values, name) ?? ownMember(variable, 'default')
    if (value === undefined || value === null) {
      throw new Error(`Server variable ${name} needs a default value.`)
    }
    const allowed = ownMember(variable, 'enum')
    if (Array.isArray(allowed) && !allowed.includes(value)) {
      throw new Error(`Invalid value for server variable ${name}.`)
    }
    return String(value)
  })
}

export const joinUrl = (base: string, path: string): string =>
  `${base.replace(/\/+$/, '')}/${path.replace(/^\/+/, '')}`

export interface SplitUrl {
  /** Scheme and authority as written. */
  origin: string
  /** Never empty. */
  path: string
  /** Query and fragment as written. */
  suffix: string
}

/** Nothing for a URL that is not absolute, such as "{{baseUrl}}/pets". */
export function splitUrl(url: string): SplitUrl | undefined {
  const match = /^((?:https?|wss?):\/\/[^/?#]*)([^?#]*)(.*)$/is.exec(url)
  return match ? { origin: match[1]!, path: match[2] || '/', suffix: match[3]! } : undefined
}

/** The document's first absolute web address, such as "https://pets.example/v1", if it can be told. */
export function firstServerUrl(document: unknown): string | undefined {
  const servers = isRecord(document) ? documentServers(document) : []
  const server = servers.find(({ url }) => typeof url === 'string' && /^https?:\/\//.test(url))
  try {
    return server && resolveServerUrl(server)
  } catch {
    // A variable without a value.
    return undefined
  }
}

/** The path of that address, such as "/v1"; empty where there is none. */
export const serverBasePath = (document: unknown): string =>
  splitUrl(firstServerUrl(document) ?? '')?.path.replace(/\/$/, '') ?? ''
