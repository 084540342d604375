/*
 * Rewrites path items, operations and responses of 2.0 in the form of 3.0. Parameters are resolved
 * first and paired with what the new document may list for them. Those in the body then pass from
 * the path down to its operations, while the others stay on the path. Shared bodies and responses
 * remain references if their media types fit, and are otherwise written out in place. References
 * kept here still have their old text and need redirecting afterwards.
 */
import { present } from '../../base/members'
import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { filesKey } from '../reading/other-files'
import { localKeys } from '../references/local-reference'
import { dereference, dereferencePath } from '../references/resolve-reference'
import { mapMembers } from './members'
import { isInBody, mediaTypesOf, parameterWithSchema, splitOperationParameters } from './request-20-to-30'
import { serversOf } from './servers-20-to-30'

/** The document being upgraded, with what its parts need to know of each other. */
export interface Source {
  /**
   * The 2.0 document as given: references are resolved in it, and its consumes, produces and
   * schemes are the defaults for operations.
   */
  document: JsonObject
  /** The fragments that lead to its shared objects and schemas in the new document. */
  places: Map<unknown, string>
}

const methods = new Set(['get', 'put', 'post', 'delete', 'options', 'head', 'patch'])

export function upgradePathItem(written: JsonObject, source: Source): JsonObject {
  // What stands in another file is not upgraded there.
  const isElsewhere = localKeys(source.document, textOf(written.$ref))?.[0] === filesKey
  const pathItem = isElsewhere ? recordOf(dereferencePath(written, source.document)) : written
  const { parameters, ...rest } = pathItem
  const shared = listed(parameters, source)
  // Later versions know no body that all operations of a path share: each gets its own.
  const inBody = shared.filter(({ parameter }) => isInBody(parameter))
  const others = shared.filter(({ parameter }) => !isInBody(parameter))
  const upgraded = mapMembers(rest, (member, key) =>
    methods.has(key) ? upgradeOperation(member, inBody, source) : member,
  )
  return others.length > 0
    ? { parameters: others.map(({ given }) => parameterWithSchema(given)), ...upgraded }
    : upgraded
}

function upgradeOperation(operation: JsonObject, inherited: Listed[], source: Source): JsonObject {
  const { consumes, produces, schemes, parameters, responses, ...rest } = operation
  const own = listed(parameters, source)
  // An operation's own parameter displaces an inherited one of the same location and name. For a
  // body the location is enough, since an operation has at most one, whatever its name.
  const isReplaced = ({ parameter }: Listed) =>
    own.some(
      (other) =>
        other.parameter.in === parameter.in &&
        (parameter.in === 'body' || other.parameter.name === parameter.name),
    )
  // Only schemes that differ call for servers of the operation's own: under a document with
  // ["https"], ["https"] adds nothing but ["http"] does. They are compared as text, so their order
  // counts.
  const { host, schemes: sharedSchemes } = source.document
  return present({
    ...rest,
    servers:
      host && schemes && String(schemes) !== String(sharedSchemes)
        ? serversOf(source.document, schemes)
        : undefined,
    ...upgradeRequest([...inherited.filter((parameter) => !isReplaced(parameter)), ...own], consumes, source),
    responses: mapMembers(responses, (response, status) =>
      status.startsWith('x-') ? response : upgradeResponse(response, produces, source),
    ),
  })
}

interface Listed {
  /** As the new document lists it: a reference when the parameter is a shared one. */
  given: JsonObject
  /**
   * What the reference leads to, for questions about location and name.
   */
  parameter: JsonObject
}

const listed = (parameters: unknown, { document, places }: Source): Listed[] =>
  listOf(parameters).flatMap((given) => {
    const parameter = dereference(given, document)
    // Somebody has only begun to write it.
    if (!isRecord(given) || !isRecord(parameter)) return []
    // A reference can stay only if its target has moved to the components. Otherwise the target
    // itself is listed.
    return [{ given: places.has(parameter) ? given : parameter, parameter }]
  })

function upgradeRequest(parameters: Listed[], consumes: unknown, { document }: Source): JsonObject {
  const mediaTypes = mediaTypesOf(consumes, document.consumes)
  const [only, ...more] = parameters.filter(({ parameter }) => isInBody(parameter))
  // A shared body has its content under the document's media types. If the document consumes JSON
  // but this operation XML, a reference would promise the wrong type, so the body is built anew.
  const isSharedBody =
    only && more.length === 0 && only.given !== only.parameter && isSame(mediaTypes, document.consumes)
  const split = splitOperationParameters(
    parameters.map(({ given, parameter }) => (isInBody(parameter) ? parameter : given)),
    mediaTypes,
  )
  return {
    parameters: split.parameters.length > 0 ? split.parameters : undefined,
    requestBody: isSharedBody ? only.given : split.requestBody,
  }
}

const isSame = (mediaTypes: string[], shared: unknown): boolean =>
  mediaTypes.join() === mediaTypesOf(undefined, shared).join()

export function upgradeResponse(given: JsonObject, produces: unknown, source: Source): JsonObject {
  const { document, places } = source
  const response = dereference(given, document) as JsonObject
  const { schema, examples, headers, ...rest } = response
  const isFile = isRecord(schema) && schema.type === 'file'
  const mediaTypes = mediaTypesOf(
    produces,
    document.produces,
    isFile ? 'application/octet-stream' : undefined,
  )
  // Without a schema or examples there is no content that depends on media types, so differing
  // ones don't stand in the way of a reference.
  const isUsual = isSame(mediaTypes, document.produces) || !(schema || examples)
  if (response !== given && places.has(response) && isUsual) return given
  const examplesByType = isRecord(examples) ? examples : {}
  // Types that only an example names count too: with a schema, JSON in produces and an example for
  // text/xml, both types get an entry with the schema.
  const types = new Set([...(schema ? mediaTypes : []), ...Object.keys(examplesByType)])
  const content = [...types].map((type) => [
    type,
    present({ schema, example: Object.hasOwn(examplesByType, type) ? examplesByType[type] : undefined }),
  ])
  // Headers of 2.0 carry their type directly, as parameters do, so the same helper serves both.
  return present({
    ...rest,
    headers: headers && mapMembers(headers, parameterWithSchema),
    content: types.size > 0 ? Object.fromEntries(content) : undefined,
  })
}
