import { isRecord, type JsonObject, textOf } from '../../base/record'
import { fragmentKeys, valueAt } from '../json-pointer'
import { type ReferenceContext, referenceContext } from './context'

/** What documents without an address of their own are called, so that names can be read beside it. */
const nowhere = 'document:/'

/** By address ("https://example.com/pet", "https://example.com/pet#name"): the keys that lead there. */
type Places = ReadonlyMap<string, readonly string[]>

const knownPlaces = new WeakMap<object, Places>()

/** The keys of a part that a reference calls by a name (`$anchor`) or an address (`$id`, `$self`) given in the document. */
export function namedKeys(document: unknown, reference: string): string[] | undefined {
  if (!isRecord(document)) return undefined
  const places = knownPlaces.get(document) ?? placesOf(document)
  knownPlaces.set(document, places)
  const [address = '', fragment = ''] = reference.split('#')
  for (const base of places.keys()) {
    const home = base.includes('#') ? undefined : addressIn(base, address)
    if (home === undefined) continue
    const isPointer = fragment === '' || fragment.startsWith('/')
    const start = places.get(isPointer ? home : `${home}#${fragment}`)
    const keys = start && [...start, ...(isPointer ? fragmentKeys(fragment) : [])]
    if (keys && valueAt(document, keys) !== undefined) return keys
  }
  return undefined
}

function placesOf(document: JsonObject): Places {
  const places = new Map<string, readonly string[]>()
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
  return places
}

function addressIn(base: string, address: string): string | undefined {
  try {
    return new URL(address, base).href.replace(/#$/, '')
  } catch {
    return undefined
  }
}
