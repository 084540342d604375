import { isRecord, type JsonObject, recordOf, textOf } from '../../base/record'
import { atOnce } from '../../base/steps'
import { uniqueName } from '../../base/unique-name'
import { type OpenApiDocument, setMember } from '../document'
import { fragmentKeys, fragmentTo, valueAt } from '../json-pointer'
import { type ReferenceContext, referenceContext } from '../references/context'
import { schemaHome } from '../schema-home'
import { filesKey, outerReferences, type ReferredFiles, readReferredFiles } from './other-files'
import { type ChangeReference, changeReferences } from './references-in'

const inFiles = `#/${filesKey}/`

/**
 * The document with the files that it refers to. Their schemas stand among its own, since all who read it know schemas by
 * their names; the rest stands beside it. A reference that leads nowhere stays as it is.
 */
export function joinFiles(document: OpenApiDocument, { references, files }: ReferredFiles): OpenApiDocument {
  const home = schemaHome(document)
  const own = recordOf(valueAt(document, home))
  const contentAt = (place: string) => valueAt({ [filesKey]: files }, fragmentKeys(place.slice(1)))
  const taken = new Set(Object.keys(own))
  const schemas: JsonObject = {}
  const others: JsonObject = {}
  /** By where it stands in the files: what moves into the document. */
  const moved = new Map<
    string,
    { to: JsonObject; name: string; content: unknown; context: ReferenceContext }
  >()

  const moveSchema = (place: string, name: string) =>
    moved.set(place, { to: schemas, name, content: contentAt(place), context: 'schema' })
  const change: ChangeReference = (written, context) => {
    const place = references[written] ?? written
    if (!place.startsWith(inFiles)) return place
    if (contentAt(place) === undefined) return written
    const [, file = '', ...keys] = fragmentKeys(place.slice(1))
    if (context !== 'schema') {
      if (!moved.has(file))
        moved.set(file, { to: others, name: file, content: files[file], context: 'object' })
      return place
    }
    if (!moved.has(place)) {
      const wanted = (keys.at(-1) ?? file.replace(/^.*\//, '').replace(/\.\w+$/, '')).replace(
        /[^\w.-]+/g,
        '_',
      )
      const name = uniqueName(wanted || 'schema', (each) => taken.has(each))
      taken.add(name)
      moveSchema(place, name)
    }
    return `#${fragmentTo([...home, moved.get(place)!.name])}`
  }
  // One that only leads to a file is what stands there.
  for (const [name, schema] of Object.entries(own)) {
    const isAlone = isRecord(schema) && Object.keys(schema).length === 1
    const place = (isAlone && references[textOf(schema.$ref)]) || ''
    if (place.startsWith(inFiles) && contentAt(place) !== undefined && !moved.has(place))
      moveSchema(place, name)
  }

  const joined = changeParts(document, 'document', change) as OpenApiDocument
  // More joins it meanwhile.
  for (const { to, name, content, context } of moved.values())
    setMember(to, name, changeReferences(content, context, change))
  const [root = '', ...inner] = home
  const all = { ...recordOf(valueAt(joined, home)), ...schemas }
  return {
    ...joined,
    ...(Object.keys(schemas).length > 0 && {
      [root]: inner.length > 0 ? { ...recordOf(joined[root]), [inner[0]!]: all } : all,
    }),
    ...(Object.keys(others).length > 0 && { [filesKey]: others }),
  }
}

/** Only what leads to other files is gone through. */
function changeParts(part: unknown, context: ReferenceContext, change: ChangeReference): unknown {
  if (typeof part !== 'object' || part === null) return part
  if (atOnce(outerReferences(part, context)).length === 0) return part
  if (context !== 'document' && context !== 'components' && context !== 'paths')
    return changeReferences(part, context, change)
  const members = Object.entries(part).map(([key, member]) => {
    const inner = referenceContext(context, key, member)
    return [key, inner === 'literal' ? member : changeParts(member, inner, change)]
  })
  return Object.fromEntries(members)
}

/**
 * The document with all files that it refers to inside it, so that whoever knows it alone can follow each reference.
 *
 * @param ownName of the document's file. All names are relative to its folder.
 * @param read undefined for a file that is not there, or that is none of ours
 */
export async function withOtherFiles(
  document: OpenApiDocument,
  ownName: string,
  read: (name: string) => Promise<unknown>,
): Promise<OpenApiDocument> {
  const references = atOnce(outerReferences(document))
  if (references.length === 0) return document
  return joinFiles(document, await readReferredFiles(references, ownName, read))
}
