import type { JsonObject } from '../../base/record'
import type { OpenApiDocument } from '../document'
import { fragmentTo, percentDecoded } from '../json-pointer'
import { allowsReference, type ReferenceContext, referenceContext } from '../references/context'

/** Where a document holds the files that it refers to, by their names. */
export const filesKey = 'x-files'

/**
 * The document with all files that it refers to inside it, so that whoever knows it alone can follow each reference. One
 * to a file that can't be read stays as it is.
 *
 * @param ownName of the document's file. All names are relative to its folder.
 * @param read undefined for a file that is not there, or that is none of ours
 */
export async function withOtherFiles(
  document: OpenApiDocument,
  ownName: string,
  read: (name: string) => Promise<unknown>,
): Promise<OpenApiDocument> {
  const files = new Map<string, unknown>([[ownName, document]])
  // A map hands out what joins it meanwhile, too.
  for (const [home, content] of files) {
    const names = new Set<string>()
    for (const reference of referencesIn(content, contextOf(home))) {
      const name = nameIn(home, reference)
      if (name !== undefined) names.add(name)
    }
    for (const name of names) if (!files.has(name)) files.set(name, await read(name))
  }
  if (files.size === 1) return document

  function contextOf(name: string): ReferenceContext {
    return name === ownName ? 'document' : 'object'
  }
  function held(name: string): unknown {
    return changeReferences(files.get(name), contextOf(name), (reference) => {
      const [address, fragment = ''] = reference.split('#')
      const target = address === '' ? name : nameIn(name, reference)
      if (target === undefined || files.get(target) === undefined) return reference
      const isNamed = fragment !== '' && !fragment.startsWith('/')
      if (isNamed || target === ownName) return `#${fragment}`
      return `#${fragmentTo([filesKey, target])}${fragment}`
    })
  }
  const others = [...files.keys()].filter((name) => name !== ownName && files.get(name) !== undefined)
  return {
    ...(held(ownName) as OpenApiDocument),
    [filesKey]: Object.fromEntries(others.map((name) => [name, held(name)])),
  }
}

/** The file that a reference names; undefined for one within its own file, and for what is no file near the document. */
function nameIn(home: string, reference: string): string | undefined {
  const [address = ''] = reference.split('#')
  if (address === '' || /^([a-z][a-z\d+.-]*:|[/\\])/i.test(address)) return undefined
  const keys = home.split('/').slice(0, -1)
  for (const key of (percentDecoded(address) ?? address).split('/')) {
    if (key === '..' && keys.pop() === undefined) return undefined
    if (key !== '..' && key !== '.') keys.push(key)
  }
  return keys.join('/')
}

/** Examples are sent to servers: a document must not have other files of the user's go there. */
const isFollowed = (reference: unknown, context: ReferenceContext): reference is string =>
  typeof reference === 'string' &&
  allowsReference(context) &&
  (context !== 'example' || reference.startsWith('#'))

/** The references that a value holds. */
export function referencesIn(
  value: unknown,
  context: ReferenceContext,
  found = new Set<string>(),
): Set<string> {
  if (context === 'literal' || typeof value !== 'object' || value === null) return found
  for (const key in value) {
    const member = (value as JsonObject)[key]
    if (key === '$ref' && isFollowed(member, context)) found.add(member)
    else if (typeof member === 'object') referencesIn(member, referenceContext(context, key, member), found)
  }
  return found
}

/** The value with other references in it; what has none stays the same object. */
export function changeReferences(
  value: unknown,
  context: ReferenceContext,
  change: (reference: string) => string,
): unknown {
  if (context === 'literal' || typeof value !== 'object' || value === null) return value
  const changed = Object.entries(value).map(([key, member]): [string, unknown] => [
    key,
    key === '$ref' && isFollowed(member, context)
      ? change(member)
      : changeReferences(member, referenceContext(context, key, member), change),
  ])
  if (changed.every(([key, member]) => member === (value as JsonObject)[key])) return value
  return Array.isArray(value) ? changed.map(([, member]) => member) : Object.fromEntries(changed)
}
