import { isRecord, type JsonObject, listOf, recordOf } from '../../../base/record'
import {
  type OpenApiDocument,
  type Operation,
  ownMember,
  type Parameter,
  setMember,
} from '../../../openapi/document'
import { isParameterSegment } from '../../../openapi/inventory/endpoint-path'
import { listOperations, withOperation } from '../../../openapi/path-item'
import { templateNames } from '../../../openapi/path-template'
import { findOperation, operationParameters } from '../../../openapi/reading/operations'
import { serverPath } from '../../../openapi/reading/servers'
import { dereference } from '../../../openapi/references/resolve-reference'

/**
 * Another document with its paths as the open one writes them: "https://shop.test/v1/users/42" is "/users/{userId}" where
 * that has the server "https://shop.test/v1".
 */
export function alignPaths(open: JsonObject, incoming: JsonObject): JsonObject {
  const base = serverPath(open)
  const paths: JsonObject = {}
  for (const [path, item] of Object.entries(recordOf(incoming.paths))) {
    const whole = base && serverPath(incoming) + path
    const below = whole.startsWith(`${base}/`) ? whole.slice(base.length) : whole || path
    const own = likeOwn(open.paths, below)
    const place = own?.path ?? below
    const aligned = own === undefined || place === path ? item : withOwnParameters(open, own, item)
    setMember(paths, place, { ...recordOf(paths[place]), ...recordOf(aligned) })
  }
  return { ...incoming, paths }
}

interface OwnPath {
  path: string
  /** The path of the open document that has its names. */
  like: string
}

/**
 * The path that an address is a call of: itself, else the one that has the most of it word by word. Of one that is new,
 * the beginning may be known: "/users/42/orders" is "/users/{userId}/orders" then.
 */
function likeOwn(paths: unknown, path: string): OwnPath | undefined {
  if (ownMember(paths, path) !== undefined) return { path, like: path }
  const written = path.split('/')
  const own = Object.keys(recordOf(paths)).map((like) => ({ like, segments: like.split('/') }))
  const isValue = (segment: string) => isParameterSegment(segment) || /\d/.test(segment)
  const parameters = (segments: string[]) => segments.filter(isParameterSegment).length
  for (let length = written.length; length > 1; length--) {
    const [best] = own
      .map(({ like, segments }) => ({ like, start: segments.slice(0, length) }))
      .filter(
        ({ start }) =>
          start.length === length &&
          // A mere "/{tenant}" begins like everything.
          (length === written.length || parameters(start) < length - 1) &&
          start.every((segment, index) =>
            isParameterSegment(segment) ? isValue(written[index]!) : segment === written[index],
          ),
      )
      .sort((one, other) => parameters(one.start) - parameters(other.start))
    if (best) return { path: [...best.start, ...written.slice(length)].join('/'), like: best.like }
  }
  return undefined
}

/** The operations of a path with the parameters that the open document has in that path. */
function withOwnParameters(open: OpenApiDocument, { path, like }: OwnPath, item: unknown): JsonObject {
  const isOfPath = (parameter: unknown) => ownMember(dereference(parameter, open), 'in') === 'path'
  const [sibling] = listOperations(open.paths?.[like])
  const placed = sibling && findOperation(open, { path: like, method: sibling[0] })
  const brought = listOperations(item).flatMap(([, { parameters }]) => listOf(parameters) as Parameter[])
  const known = [...(placed ? operationParameters(open, placed) : []), ...brought].filter(isOfPath)
  const shared = listOf(open.paths?.[path]?.parameters).map((parameter) =>
    ownMember(dereference(parameter, open), 'name'),
  )
  const missing = templateNames(path)
    .filter((name) => !shared.includes(name))
    .map(
      (name): Parameter =>
        known.find((parameter) => parameter.name === name) ?? {
          name,
          in: 'path',
          required: true,
          schema: { type: 'string' },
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
