import { isRecord, type JsonObject } from '../../base/record'
import { isSecretValue } from '../../base/secret-name'
import { tryJson } from '../../base/try-json'
import type { Operation } from '../../openapi/document'
import { PROTOCOLS } from '../../openapi/operation-protocol'
import { holdsOnlyVariables } from '../../openapi/secrets/stand-in'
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

const publicValues = (values: ParameterValues): ParameterValues =>
  Object.fromEntries(
    Object.entries(values).map(([key, entry]) => {
      // A cookie is a credential whatever its name.
      const name = key.startsWith('["cookie"') ? 'cookie' : key
      return [key, { ...entry, value: blankSecret(name, entry.value) }]
    }),
  )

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
