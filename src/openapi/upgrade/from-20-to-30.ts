/*
 * Turns a 2.0 document into a 3.0 one in two stages that share a Source. First the shared objects
 * move into components, with their new places recorded by object identity, and the operations are
 * rewritten with the help of that record. Then one walk over the assembled result records the
 * remaining schemas, and a second adapts schemas and redirects references. Schemas must stay the
 * same objects until that second walk, since places is looked up with objects of the old document.
 */
import { present } from '../../base/members'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { atOnce, type Steps } from '../../base/steps'
import { setMember } from '../document'
import { fragmentTo } from '../json-pointer'
import { filesKey } from '../reading/other-files'
import { allowsReference, type ReferenceContext } from '../references/context'
import { resolveLocalPointer } from '../references/local-reference'
import { mapObjects, mapObjectsInSteps } from './map-objects'
import { mapMembers } from './members'
import { type Source, upgradePathItem, upgradeResponse } from './operation-20-to-30'
import { isInBody, mediaTypesOf, parameterWithSchema, splitOperationParameters } from './request-20-to-30'
import { upgradeSecurityScheme } from './security-20-to-30'
import { serversOf } from './servers-20-to-30'

export const upgradeFrom20To30 = (document: JsonObject): JsonObject => atOnce(upgradeFrom20(document))

/** The same for who can wait. What nobody has written yet is missing from the result as well. */
export function* upgradeFrom20(document: JsonObject): Steps<JsonObject> {
  if (document.swagger !== '2.0') return document
  const { swagger, info, host, basePath, schemes, consumes, produces, ...members } = document
  const { paths, definitions, parameters, responses, securityDefinitions, ...rest } = members
  const source: Source = { document, places: new Map() }
  // Has to come before the paths: operations look into places to see whether a shared parameter or
  // response can stay a reference.
  const components = upgradeComponents(source)
  const upgradedPaths: JsonObject = {}
  for (const [path, pathItem] of Object.entries(recordOf(paths))) {
    yield
    const isPath = path.startsWith('/') && isRecord(pathItem)
    setMember(upgradedPaths, path, isPath ? upgradePathItem(pathItem, source) : pathItem)
  }
  const upgraded = present({
    openapi: '3.0.4',
    info: isRecord(info) ? withAddressOfTerms(info) : info,
    servers: serversOf(document, schemes),
    ...rest,
    paths: isRecord(paths) ? upgradedPaths : paths,
    components: Object.keys(components).length > 0 ? components : undefined,
  })
  return yield* finishSchemas(upgraded, source)
}

/** 2.0 takes any text for the terms of service, later versions an address. */
function withAddressOfTerms(info: JsonObject): JsonObject {
  const { termsOfService: terms } = info
  if (typeof terms !== 'string') return info
  // The percent sign is let through, so text that is already encoded stays as it is. Whole runs
  // are matched because encodeURIComponent throws on half of a surrogate pair.
  return { ...info, termsOfService: terms.replace(/[^\w:/?#[\]@!$&'()*+,;=%.~-]+/g, encodeURIComponent) }
}

function upgradeComponents(source: Source): JsonObject {
  const { document, places } = source
  const components: Record<string, JsonObject> = {}
  const move = (from: string, upgrade: (member: JsonObject) => [section: string, upgraded: JsonObject]) => {
    for (const [name, member] of Object.entries(recordOf(document[from]))) {
      if (!isRecord(member)) continue
      const [section, upgraded] = upgrade(member)
      components[section] ??= {}
      setMember(components[section], name, upgraded)
      // The key is the old object even if the upgraded one is new, because references are resolved
      // in the old document later.
      places.set(member, fragmentTo(['components', section, name]))
    }
  }
  move('definitions', (schema) => ['schemas', schema])
  move('responses', (response) => ['responses', upgradeResponse(response, undefined, source)])
  move('parameters', (parameter) => {
    // No operation is known here, so a shared body gets the document's media types.
    const mediaTypes = mediaTypesOf(undefined, document.consumes)
    return isInBody(parameter)
      ? ['requestBodies', splitOperationParameters([parameter], mediaTypes).requestBody!]
      : ['parameters', parameterWithSchema(parameter)]
  })
  move('securityDefinitions', (scheme) => ['securitySchemes', upgradeSecurityScheme(scheme)])
  return components
}

/** Adapts the schemas, which have only moved so far, and points every reference to its target's new place. */
function* finishSchemas(upgraded: JsonObject, { document, places }: Source): Steps<JsonObject> {
  // This walk only records, and its result is dropped. It has to end before the next one starts,
  // because a reference may point to a schema that comes later.
  yield* mapObjectsInSteps(upgraded, (node, context, path) => {
    if (context === 'schema' && !places.has(node)) places.set(node, fragmentTo(path))
    return node
  })
  const finish = (node: JsonObject, context: ReferenceContext) => {
    const schema = context === 'schema' ? adaptSchema(node) : node
    if (typeof node.$ref !== 'string' || !allowsReference(context)) return schema
    // "#/definitions/Pet" finds the old Pet object, whose place gives "#/components/schemas/Pet".
    // If the target has no place, the reference stays as written.
    const place = places.get(resolveLocalPointer(node.$ref, document))
    return place ? { ...schema, $ref: `#${place}` } : schema
  }
  const finished = yield* mapObjectsInSteps(upgraded, finish)
  const files = upgraded[filesKey]
  if (!isRecord(files)) return finished
  // Each of the other files is walked from its own root, with its references looked up in the same
  // record.
  return { ...finished, [filesKey]: mapMembers(files, (file) => mapObjects(file, finish, 'object')) }
}

/**
 * What is taken out here returns only in its new form: "x-nullable": false leaves no trace, and
 * neither does a discriminator that isn't a string.
 */
function adaptSchema(schema: JsonObject): JsonObject {
  const { collectionFormat, discriminator, 'x-nullable': nullable, ...rest } = schema
  if (typeof discriminator === 'string') rest.discriminator = { propertyName: discriminator }
  // The extension that documents used before there was a member for it.
  if (nullable === true) rest.nullable = true
  return rest.type === 'file' ? { ...rest, type: 'string', format: 'binary' } : rest
}
