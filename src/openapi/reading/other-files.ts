import type { JsonObject } from '../../base/record'
import type { Steps } from '../../base/steps'
import { fragmentTo, percentDecoded } from '../json-pointer'
import { type ReferenceContext, referenceContext } from '../references/context'
import { changeReferences, referencesIn } from './references-in'

/** Where a document holds the files that it refers to, by their names. */
export const filesKey = 'x-files'

/** Files that a document refers to, made ready to stand within it. */
export interface ReferredFiles {
  /** What each reference is then, by how it is written. */
  references: Record<string, string>
  files: JsonObject
}

const isOuter = (reference: string): boolean => !/^(?:#|[a-z][a-z\d+.-]*:|$)/i.test(reference)

/** By the part of a document that has them: an edit leaves all others the same objects. */
const known = new WeakMap<object, readonly string[]>()

/** The references to other files that a document has, wherever they stand. */
export function* outerReferences(
  part: object,
  context: ReferenceContext = 'document',
): Steps<readonly string[]> {
  const before = known.get(part)
  if (before) return before
  const found = new Set<string>()
  if (isShelf(context)) {
    for (const [key, member] of Object.entries(part)) {
      const inner = referenceContext(context, key, member)
      if (inner === 'literal' || typeof member !== 'object' || member === null) continue
      for (const reference of yield* outerReferences(member, inner)) found.add(reference)
    }
  } else {
    yield
    for (const reference of referencesIn(part, context)) if (isOuter(reference)) found.add(reference)
  }
  const references = [...found]
  known.set(part, references)
  return references
}

/** What holds parts: sections, paths, kinds of components and components. */
const isShelf = (context: ReferenceContext): boolean =>
  ['document', 'paths', 'components'].includes(context) || context.endsWith('Map')

/**
 * What references of a document lead to, with all that those files refer to themselves.
 *
 * @param ownName of the document's file. All names are relative to its folder.
 * @param read undefined for a file that is not there, or that is none of ours
 */
export async function readReferredFiles(
  references: readonly string[],
  ownName: string,
  read: (name: string) => Promise<unknown>,
): Promise<ReferredFiles> {
  const files = new Map<string, unknown>()
  const look = async (home: string, wanted: Iterable<string>) => {
    for (const reference of wanted) {
      const name = nameIn(home, reference)
      if (name !== undefined && name !== ownName && !files.has(name)) files.set(name, await read(name))
    }
  }
  await look(ownName, references)
  // A map hands out what joins it meanwhile, too.
  for (const [name, content] of files) await look(name, referencesIn(content, 'object'))

  const within = (home: string) => (reference: string) => {
    const [address, fragment = ''] = reference.split('#')
    const target = address === '' ? home : nameIn(home, reference)
    const isNamed = fragment !== '' && !fragment.startsWith('/')
    if (target === ownName) return `#${fragment}`
    if (target === undefined || files.get(target) === undefined) return reference
    return isNamed ? `#${fragment}` : `#${fragmentTo([filesKey, target])}${fragment}`
  }
  const there = [...files].filter(([, content]) => content !== undefined)
  return {
    references: Object.fromEntries(references.map((written) => [written, within(ownName)(written)])),
    files: Object.fromEntries(
      there.map(([name, content]) => [name, changeReferences(content, 'object', within(name))]),
    ),
  }
}

/** The file that a reference names; undefined for one within its own file, and for what is no file near the document. */
export function nameIn(home: string, reference: string): string | undefined {
  const [address = ''] = reference.split('#')
  if (address === '' || !isOuter(address) || /^[/\\]/.test(address)) return undefined
  const keys = home.split('/').slice(0, -1)
  // Windows would also climb over backslashes.
  for (const key of (percentDecoded(address) ?? address).split(/[/\\]/)) {
    if (key === '..' && keys.pop() === undefined) return undefined
    if (key !== '..' && key !== '.') keys.push(key)
  }
  return keys.join('/')
}
