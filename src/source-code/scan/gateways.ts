import { type JsonObject, listOf, recordOf } from '../../base/record'
import type { ScanOperation } from '../../codescan/model/records'
import { folderOf, foldersAbove } from '../program/links/paths'
import { taggedYaml } from '../tagged-yaml'

// A gateway of AWS may stand before a program: `serverless.yml` says which requests it hands on, and for whom.

interface Event {
  method: string
  /** What addresses begin with, or the whole of one. */
  path: string
  isWhole: boolean
  /** Callers need a key, whatever the program itself asks for. */
  asksKey: boolean
}

function eventsIn(text: string): Event[] {
  const { functions, provider } = taggedYaml(text) ?? {}
  // Then a function of the program finds the key, wherever that comes from.
  const isFound = recordOf(recordOf(provider).apiGateway).apiKeySourceType === 'AUTHORIZER'
  return Object.values(recordOf(functions)).flatMap((one) =>
    listOf(recordOf(one).events).flatMap((event): Event[] => {
      const { path, method, private: asksKey } = recordOf(recordOf(event).http)
      if (typeof path !== 'string') return []
      const [start = ''] = path.replace(/^\/?/, '/').split(/\{[^}]*\+\}$/)
      const isWhole = !path.endsWith('+}')
      return [
        { method: `${method}`.toUpperCase(), path: start, isWhole, asksKey: asksKey === true && !isFound },
      ]
    }),
  )
}

const fits = ({ method, path, isWhole }: Event, operation: ScanOperation): boolean =>
  (method === 'ANY' || method === operation.method) &&
  (isWhole ? operation.path === path : operation.path.startsWith(path))

const isKey = (scheme: unknown): boolean => {
  const { type, in: place, name } = recordOf(scheme)
  return type === 'apiKey' && place === 'header' && `${name}`.toLowerCase() === 'x-api-key'
}

/** Adds the key that the gateway before a program asks for. */
export function askForKeys(
  settings: ReadonlyMap<string, string>,
  program: string,
  operations: readonly ScanOperation[],
  schemes: JsonObject,
): void {
  const files = [...settings.keys()].filter((path) => /(?:^|\/)serverless\.ya?ml$/.test(path))
  const file = [...foldersAbove(`${program}/`)]
    .map((folder) => files.find((path) => folderOf(path) === folder))
    .find(Boolean)
  const events = eventsIn(settings.get(file ?? '') ?? '').toSorted(
    (one, other) => other.path.length - one.path.length,
  )
  for (const operation of operations) {
    if (!events.find((event) => fits(event, operation))?.asksKey) continue
    const known = Object.keys(schemes).find((name) => isKey(schemes[name]))
    const key = known ?? (Object.hasOwn(schemes, 'apiKey') ? 'gatewayKey' : 'apiKey')
    schemes[key] ??= { type: 'apiKey', in: 'header', name: 'X-Api-Key' }
    const isKeyAlone = (way: object) => Object.keys(way).join() === key
    // The documentation of a program may name that key as one of several ways, though the gateway always wants it.
    const others = listOf(operation.security)
      .map(recordOf)
      .filter((way) => !isKeyAlone(way))
    operation.security = (others.length > 0 ? others : [{}]).map((way) => ({ [key]: [], ...way }))
  }
}
