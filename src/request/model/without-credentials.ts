import { isRecord, type JsonObject, listOf, textOf } from '../../base/record'
import { isSecretValue, looksRandom, mayNameSecret } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { holdsOnlyVariables } from '../../openapi/secrets/stand-in'
import { sameValue } from '../../openapi/text/same-value'
import type { ParameterValues, SavedDebugRequest } from './saved-debug-request'

// What goes to local storage lies there in the clear. Bodies, messages and scripts are kept as they are.

const blankSecret = (name: string, value: unknown): unknown =>
  isSecretValue(name, value) && !(typeof value === 'string' && holdsOnlyVariables(value)) ? '' : value

const blankSecrets = (values: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(values).map(([name, value]) => [name, blankSecret(name, value)]))

/** Without user name and password, and with secret query parameters left empty. */
const publicUrl = (url: string): string =>
  url
    .replace(/^(\s*[a-z][a-z\d+.-]*:\/\/)[^/?#]*@/i, '$1')
    .replace(
      /([?&])([^=&#]+)=([^&#]*)/g,
      (_, sign, name, value) => `${sign}${name}=${blankSecret(name, value)}`,
    )

function publicHeaders(headers: string): string {
  const values = tryJson(headers)
  return isRecord(values) ? JSON.stringify(blankSecrets(values)) : '{}'
}

/** Most cookies that let somebody in have a name of their own making: what looks made up is one. */
const blankCookie = (name: string, value: unknown): unknown =>
  mayNameSecret(name) || looksRandom(value) ? blankSecret('cookie', value) : value

/** One header may hold several. */
const blankCookies = (value: unknown): unknown =>
  textOf(value).replace(/([^=;\s]+)=([^;]*)|[^=;\s]+/g, (written, name, cookie) =>
    name ? `${name}=${blankCookie(name, cookie)}` : textOf(blankSecret('cookie', written)),
  )

function publicValue(key: string, value: unknown): unknown {
  const [place, name = key] = listOf(tryJson(key)).map(textOf)
  if (place === 'cookie') return blankCookie(name, value)
  return /^cookie$/i.test(name) ? blankCookies(value) : blankSecret(name, value)
}

const publicValues = (values: ParameterValues): ParameterValues =>
  Object.fromEntries(
    Object.entries(values).map(([key, entry]) => {
      const value = publicValue(key, entry.value)
      return [key, value === entry.value ? entry : { ...entry, value, isForgotten: true }]
    }),
  )

/** Whether some of a request has to be typed again after a restart. */
export const holdsCredentials = (request: Partial<SavedDebugRequest>): boolean =>
  !sameValue(requestWithoutCredentials(request), request)

export function requestWithoutCredentials<Request extends Partial<SavedDebugRequest>>(
  request: Request,
): Request {
  const { url, headers, values } = request
  return {
    ...request,
    ...(url !== undefined && { url: publicUrl(url) }),
    ...(headers !== undefined && { headers: publicHeaders(headers) }),
    ...(values !== undefined && { values: publicValues(values) }),
  }
}

/** For an operation, or any record that holds "x-…" objects of protocols as an operation does. */
export function protocolsWithoutCredentials<Holder extends Operation>(holder: Holder): Holder {
  const open: Operation = { ...holder }
  for (const protocol of PROTOCOLS) {
    const config = holder[`x-${protocol}`]
    if (isRecord(config)) open[`x-${protocol}`] = publicConfig(config)
  }
  return open as Holder
}

function publicConfig(config: JsonObject): JsonObject {
  const open = { ...config }
  for (const name of ['url', 'endpoint', 'address', 'agentCardUrl']) {
    if (typeof open[name] === 'string') open[name] = publicUrl(open[name])
  }
  for (const name of ['headers', 'env']) {
    if (isRecord(open[name])) open[name] = blankSecrets(open[name])
  }
  return open
}
