import { isRecord, type JsonObject } from '../../../base/record'
import { isSecretValue, looksRandom } from '../../../base/secret-name'
import { tryJson } from '../../../base/try-json'
import {
  asReference,
  asRemoved,
  holdsOnlyVariables,
  isCredential,
  mapNamed,
  publicExample,
  publicMarkup,
  publicText,
} from '../../../openapi/credentials'
import type { SnippetParameter, SnippetRequest } from '../../../snippets/request'
import { textOf } from '../operations'

// Markdown leaves the machine: for assistants, readers and files. Prose loses only what can't be a word.

/** An example under its name; JSON and other markup may hold secrets as well. */
export function publicValue(value: unknown, name = ''): unknown {
  if (Array.isArray(value))
    return value.map((item, at) => publicValue(item, optionName(value[at - 1]) ?? name))
  if (isRecord(value)) return mapNamed(value, name, publicValue)
  if (typeof value !== 'string') return publicExample(value, asRemoved, name)
  const parsed = tryJson(value)
  if (typeof parsed !== 'object' || parsed === null) {
    return publicExample(publicUrl(publicMarkup(value)), asRemoved, name)
  }
  const open = publicValue(parsed)
  return JSON.stringify(open) === JSON.stringify(parsed) ? value : JSON.stringify(open, null, 2)
}

/** ["--token", "…"] */
const optionName = (before: unknown): string | undefined =>
  typeof before === 'string' ? before.match(/^--?([\w-]+)$/)?.[1] : undefined

/** "key" and "appid" name many things, but in a request what nobody could remember lets its sender in. */
const letsIn = (name: string, value: unknown): boolean =>
  isSecretValue(name, value) || (looksRandom(value) && isCredential(name, String(value)))

/** Whatever people wrote, code in it too: under a secret name, what neither a word nor a call can be. */
export const publicProse = (text: string): string =>
  publicText(text).replace(
    /(?<![\w.-])([\w.-]{1,80})(["'`]?\s{0,3}[=:]\s{0,3}["'`]?)([\w+/=~.-]{12,})(\(?)/g,
    (all, name: string, sign: string, value: string, call: string) =>
      !call && looksRandom(value) && isSecretValue(name, value) ? `${name}${sign}${asRemoved()}` : all,
  )

const publicUrl = (text: string): string =>
  text.replace(/([?&])([^=&#\s]+)=([^&#\s]+)/g, (all, sign: string, name: string, value: string) =>
    letsIn(name, value) && !holdsOnlyVariables(value) ? `${sign}${name}=${asRemoved()}` : all,
  )

/** A list of servers: their addresses, and what their variables are by default. */
export const publicServers = (servers: unknown[]): unknown[] =>
  servers.map((server) =>
    isRecord(server)
      ? mapMembers(server, (member, key) => {
          if (key === 'url' && typeof member === 'string') return publicText(publicUrl(member))
          return key === 'variables' && isRecord(member) ? mapMembers(member, publicPart) : member
        })
      : server,
  )

/** An address holds the values of its server's variables; the secret ones give way to their names. */
export function withoutSecretVariables(url: string, servers: unknown[]): string {
  const variables = servers.flatMap((server) =>
    isRecord(server) && isRecord(server.variables) ? Object.entries(server.variables) : [],
  )
  return variables.reduce((shown, [name, variable]) => {
    const value = isRecord(variable) && textOf(variable.default)
    return value && letsIn(name, value) ? shown.replaceAll(value, asReference(name)) : shown
  }, url)
}

const values = new Set(['example', 'default', 'const', 'value'])

/** A part of a document. The examples in it go by the name of their parameter or property. */
export function publicPart(part: unknown, name = ''): unknown {
  if (Array.isArray(part)) return part.map((item) => publicPart(item, name))
  if (!isRecord(part)) return part
  const own = (part.in ? textOf(part.name) : undefined) ?? name
  return mapMembers(part, (member, key) => {
    if (values.has(key) || (key === 'examples' && Array.isArray(member))) return publicValue(member, own)
    return key === 'properties' && isRecord(member) ? mapMembers(member, publicPart) : publicPart(member, own)
  })
}

/** An "x-…" object of a protocol: where it connects, with what, and what is said then. */
export const publicSettings = (settings: JsonObject): JsonObject =>
  mapMembers(settings, (member, key) => {
    if (key === 'messages' && Array.isArray(member)) {
      return member.map((message) => (isRecord(message) ? publicSettings(message) : publicValue(message)))
    }
    if (/schema$/i.test(key)) return publicPart(member)
    if (typeof member !== 'string' || !codeAndProse.has(key)) return publicValue(member, key)
    return member.replace(/(\w+)(\s*:\s*)"([^"\n]+)"/g, (all, name: string, sign: string, value: string) =>
      isSecretValue(name, value) ? `${name}${sign}"${asRemoved()}"` : all,
    )
  })

/** "token: String" or "string token = 1" declare one, they don't tell it. */
const codeAndProse = new Set(['query', 'proto', 'protoText', 'description'])

/** A program then names what its reader has to fill in. */
export function publicRequest(request: SnippetRequest): SnippetRequest {
  const { baseUrl, parameters, headers, body } = request
  return {
    ...request,
    baseUrl: publicUrl(baseUrl),
    parameters: parameters.map(publicParameter),
    headers: headers.map(publicParameter),
    body: body && {
      ...body,
      value:
        typeof body.value === 'string' ? publicValue(body.value) : publicExample(body.value, asReference),
    },
  }
}

function publicParameter(parameter: SnippetParameter): SnippetParameter {
  const { name, value } = parameter
  const isSecret = letsIn(name, value) || (parameter.in === 'cookie' && looksRandom(value))
  return { ...parameter, value: isSecret ? asReference(name) : publicExample(value, asReference, name) }
}

const mapMembers = (record: JsonObject, change: (member: unknown, name: string) => unknown): JsonObject =>
  Object.fromEntries(Object.entries(record).map(([name, member]) => [name, change(member, name)]))
