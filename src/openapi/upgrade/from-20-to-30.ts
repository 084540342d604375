import type { JsonObject } from '../../base/record'
import { setMember } from '../document'
import { fragmentTo } from '../json-pointer'
import { allowsReference } from '../references/context'
import { resolveLocalPointer } from '../references/local-reference'
import { mapObjects } from './map-objects'
import { mapMembers, present } from './members'
import { type Source, upgradePathItem, upgradeResponse } from './operation-20-to-30'
import { isInBody, mediaTypesOf, parameterWithSchema, splitOperationParameters } from './request-20-to-30'
import { upgradeSecurityScheme } from './security-20-to-30'
import { serversOf } from './servers-20-to-30'

export function upgradeFrom20To30(document: JsonObject): JsonObject {
  if (document.swagger !== '2.0') return document
  const { swagger, info, host, basePath, schemes, consumes, produces, ...members } = document
  const { paths, definitions, parameters, responses, securityDefinitions, ...rest } = members
  const source: Source = { document, places: new Map() }
  const components = upgradeComponents(source)
  const upgraded = present({
    openapi: '3.0.4',
    info: withAddressOfTerms(info as JsonObject),
    servers: serversOf(document, schemes),
    ...rest,
    paths: mapMembers(paths, (pathItem, path) =>
      path.startsWith('/') ? upgradePathItem(pathItem, source) : pathItem,
    ),
    components: Object.keys(components).length > 0 ? components : undefined,
  })
  return finishSchemas(upgraded, source)
}

/** 2.0 takes any text for the terms of service, later versions an address. */
function withAddressOfTerms(info: JsonObject): JsonObject {
  const { termsOfService: terms } = info
  if (typeof terms !== 'string') return info
  return { ...info, termsOfService: terms.replace(/[^\w:/?#[\]@!$&'()*+,;=%.~-]+/g, encodeURIComponent) }
}

function upgradeComponents(source: Source): JsonObject {
  const { document, places } = source
  const components: Record<string, JsonObject> = {}
  const move = (from: string, upgrade: (member: JsonObject) => [section: string, upgraded: JsonObject]) => {
    for (const [name, member] of Object.entries(document[from] ?? {})) {
      const [section, upgraded] = upgrade(member)
      components[section] ??= {}
      setMember(components[section], name, upgraded)
      places.set(member, fragmentTo(['components', section, name]))
    }
  }
  move('definitions', (schema) => ['schemas', schema])
  move('responses', (response) => ['responses', upgradeResponse(response, undefined, source)])
  move('parameters', (parameter) => {
    const mediaTypes = mediaTypesOf(undefined, document.consumes)
    return isInBody(parameter)
      ? ['requestBodies', splitOperationParameters([parameter], mediaTypes).requestBody!]
      : ['parameters', parameterWithSchema(parameter)]
  })
  move('securityDefinitions', (scheme) => ['securitySchemes', upgradeSecurityScheme(scheme)])
  return components
}

/** Adapts the schemas, which have only moved so far, and points every reference to its target's new place. */
function finishSchemas(upgraded: JsonObject, { document, places }: Source): JsonObject {
  mapObjects(upgraded, (node, context, path) => {
    if (context === 'schema' && !places.has(node)) places.set(node, fragmentTo(path))
    return node
  })
  return mapObjects(upgraded, (node, context) => {
    const schema = context === 'schema' ? adaptSchema(node) : node
    if (typeof node.$ref !== 'string' || !allowsReference(context)) return schema
    const place = places.get(resolveLocalPointer(node.$ref, document))
    return place ? { ...schema, $ref: `#${place}` } : schema
  })
}

function adaptSchema(schema: JsonObject): JsonObject {
  const { collectionFormat, discriminator, 'x-nullable': nullable, ...rest } = schema
  if (typeof discriminator === 'string') rest.discriminator = { propertyName: discriminator }
  // The extension that documents used before there was a member for it.
  if (nullable === true) rest.nullable = true
  return rest.type === 'file' ? { ...rest, type: 'string', format: 'binary' } : rest
}
