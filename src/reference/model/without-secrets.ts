import { isRecord, type JsonObject } from '../../base/record'
import { isSecretName } from '../../base/secret-name'
import { openUrl } from '../../request/model/without-credentials'

const addresses = ['url', 'endpoint', 'address', 'agentCardUrl']
const named = ['headers', 'env', 'metadata']

/** How an operation's protocol is set up ("x-mcp" and so on), for readers: what opens doors stays with its owner. */
export function withoutSecrets(settings: JsonObject): JsonObject {
  const open = { ...settings }
  for (const name of addresses) {
    const address = open[name]
    if (typeof address === 'string') open[name] = openUrl(address)
  }
  for (const name of named) {
    const values = open[name]
    if (isRecord(values)) open[name] = Object.fromEntries(Object.entries(values).map(redacted))
  }
  return open
}

const redacted = ([name, value]: [string, unknown]): [string, unknown] => [
  name,
  isSecretName(name) ? '[redacted]' : value,
]
