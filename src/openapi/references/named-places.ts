import { isRecord, type JsonObject, textOf } from '../../base/record'
import { fragmentKeys, valueAt } from '../json-pointer'
import { type ReferenceContext, referenceContext } from './context'

/** What documents without an address of their own are called, so that names can be read beside it. */
const nowhere = 'document:/'

interface Places {
  /** By address ("https://example.com/pet", "https://example.com/pet#name"): the keys that lead there. */
  keys: ReadonlyMap<string, readonly string[]>
  /** The addresses that a schema may take for itself from those who refer to it. */
  dynamic: ReadonlySet<string>
}

const knownPlaces = new WeakMap<object, Places>()

function placesIn(document: JsonObject): Places {
  const places = knownPlaces.get(document) ?? placesOf(document)
  knownPlaces.set(document, places)
  return places
}

/** The keys of a part that a reference calls by a name (`$anchor`) or an address (`$id`, `$self`) given in the document. */
export function namedKeys(document: unknown, reference: string): string[] | undefined {
  if (!isRecord(document)) return undefined
  for (const home of placesIn(document).keys.keys()) {
    const keys = home.includes('#') ? undefined : keysFrom(document, reference, home)
    if (keys) return keys
  }
  return undefined
}

/**
 * The keys that a reference leads along where it stands in a schema with an address of its own, or below one.
 *
 * @param home that address
 */
export function keysFrom(document: JsonObject, reference: string, home: string): string[] | undefined {
  const [address = '', fragment = ''] = reference.split('#')
  const isPointer = fragment === '' || fragment.startsWith('/')
  const target = address === '' ? home : (addressIn(home, address) ?? '')
  const start = placesIn(document).keys.get(isPointer ? target : `${target}#${fragment}`)
  const keys = start && [...start, ...(isPointer ? fragmentKeys(fragment) : [])]
  return keys && valueAt(document, keys) !== undefined ? keys : undefined
}

/** The address that holds around the part at the keys: that of the document, or of the nearest schema with its own. */
export function homeAround(document: JsonObject, keys: readonly string[]): string {
  const around = [...placesIn(document).keys]
    .filter(([address]) => !address.includes('#'))
    .filter(([, own]) => own.length < keys.length && own.every((key, at) => key === keys[at]))
    .sort(([, one], [, other]) => other.length - one.length)
  return around[0]?.[0] ?? nowhere
}

/** What schemas below an address call themselves for those that refer to them without knowing them. */
export function dynamicNames(document: JsonObject, home: string): Map<string, readonly string[]> {
  const { keys, dynamic } = placesIn(document)
  const own = [...dynamic].filter((address) => address.startsWith(`${home}#`))
  return new Map(own.map((address) => [address.slice(home.length + 1), keys.get(address)!]))
}

function placesOf(document: JsonObject): Places {
  const places = new Map<string, readonly string[]>()
  const dynamic = new Set<string>()
  const keys: string[] = []
  function visit(value: object, context: ReferenceContext, base: string) {
    let home = base
    if (context === 'schema') {
      const { $id, $anchor, $dynamicAnchor } = value as JsonObject
      if (typeof $id === 'string') {
        home = addressIn(base, $id) ?? base
        places.set(home, [...keys])
      }
      for (const name of [$anchor, $dynamicAnchor])
        if (typeof name === 'string') places.set(`${home}#${name}`, [...keys])
      if (typeof $dynamicAnchor === 'string') dynamic.add(`${home}#${$dynamicAnchor}`)
    }
    for (const key in value) {
      const member = (value as JsonObject)[key]
      if (typeof member !== 'object' || member === null) continue
      const inner = referenceContext(context, key, member)
      if (inner === 'literal') continue
      keys.push(key)
      visit(member, inner, home)
      keys.pop()
    }
  }
  const home = addressIn(nowhere, textOf(document.$self)) ?? nowhere
  places.set(home, [])
  visit(document, 'document', home)
  return { keys: places, dynamic }
}

export function addressIn(base: string, address: string): string | undefined {
  try {
    return new URL(address, base).href.replace(/#$/, '')
  } catch {
    return undefined
  }
}
