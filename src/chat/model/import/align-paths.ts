import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import {
  type OpenApiDocument,
  type Operation,
  ownMember,
  type Parameter,
  setMember,
} from '../../../openapi/document'
import { isParameterSegment } from '../../../openapi/inventory/endpoint-path'
import { findOperation, operationParameters } from '../../../openapi/operations-of'
import { listOperations, withOperation } from '../../../openapi/path-item'
import { templateNames } from '../../../openapi/path-template'
import { dereference } from '../../../openapi/references/resolve-reference'
import { serverBasePath } from '../../../openapi/server-url'

/**
 * Another document with its paths as the open one writes them: "https://shop.test/v1/users/42" is "/users/{userId}" where
 * that has the server "https://shop.test/v1".
 */
export function alignPaths(open: JsonObject, incoming: JsonObject): JsonObject {
  const base = serverBasePath(open)
  const paths: JsonObject = {}
  for (const [path, item] of Object.entries(recordOf(incoming.paths))) {
    const whole = base && serverBasePath(incoming) + path
    const below = whole.startsWith(`${base}/`) ? whole.slice(base.length) : whole || path
    const own = ownPath(open.paths, below)
    const aligned = own === undefined || own === path ? item : withOwnParameters(open, own, item)
    const place = own ?? below
    setMember(paths, place, { ...recordOf(paths[place]), ...recordOf(aligned) })
  }
  return { ...incoming, paths }
}

/** The path that an address is a call of: itself, else the one that has the most of it word by word. */
function ownPath(paths: unknown, path: string): string | undefined {
  if (ownMember(paths, path) !== undefined) return path
  const written = path.split('/')
  const isValue = (segment: string) => isParameterSegment(segment) || /\d/.test(segment)
  const parameters = (own: string) => own.split('/').filter(isParameterSegment).length
  return Object.keys(recordOf(paths))
    .filter((own) => {
      const segments = own.split('/')
      return (
        segments.length === written.length &&
        segments.every((segment, index) =>
          isParameterSegment(segment) ? isValue(written[index]!) : segment === written[index],
        )
      )
    })
    .sort((one, other) => parameters(one) - parameters(other))[0]
}

/** The operations of a path with the parameters that the open document has in that path. */
function withOwnParameters(open: OpenApiDocument, path: string, item: unknown): JsonObject {
  const isOfPath = (parameter: unknown) => ownMember(dereference(parameter, open), 'in') === 'path'
  const own = open.paths?.[path]
  const [sibling] = listOperations(own)
  const placed = sibling && findOperation(open, { path, method: sibling[0] })
  const known = placed ? operationParameters(open, placed).filter(isOfPath) : []
  const shared = listOf(own?.parameters).map((parameter) => ownMember(dereference(parameter, open), 'name'))
  const missing = templateNames(path)
    .filter((name) => !shared.includes(name))
    .map(
      (name): Parameter =>
        known.find((parameter) => parameter.name === name) ?? {
          ...{ name, in: 'path', required: true, schema: { type: 'string' } },
        },
    )
  return listOperations(item).reduce((changed: JsonObject, [method, operation]) => {
    const others = listOf(operation.parameters).filter((each) => !(isRecord(each) && each.in === 'path'))
    const parameters = [...missing, ...others] as Parameter[]
    const { parameters: _, ...rest } = operation
    return withOperation(changed, method, {
      ...rest,
      ...(parameters.length > 0 && { parameters }),
    } as Operation)
  }, {})
}
