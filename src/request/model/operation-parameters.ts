import { listOf, recordOf } from '../../base/record'
import type { OpenApiDocument, Operation, Parameter, PathItem, RequestBody } from '../../openapi/document'
import { fitOperation } from '../../openapi/edit/fit-operation'
import { dereference } from '../../openapi/references/resolve-reference'
import { sameValue } from '../../openapi/text/same-value'
import {
  isInBody,
  mediaTypesOf,
  parameterWithSchema,
  splitOperationParameters,
} from '../../openapi/upgrade/request-20-to-30'

/** A parameter as the document writes it, and what it reads as. */
interface ReadParameter {
  written: Parameter
  resolved: Parameter
}

const readParameters = (list: unknown, document: OpenApiDocument): ReadParameter[] =>
  listOf(list).map((written) => ({
    written: written as Parameter,
    resolved: inNewTerms(recordOf(dereference(written, document)), document),
  }))

const inNewTerms = (parameter: Parameter, document: OpenApiDocument): Parameter =>
  document.swagger === '2.0' && !isInBody(parameter) ? parameterWithSchema(parameter) : parameter

/** A reference that leads nowhere names no parameter; it is kept, so that whoever sends can say what is missing. */
const identity = ({ $ref, in: location, name }: Parameter): string => $ref ?? `${location}:${name}`

/** Somebody is still writing the others: no request can have them, and the document keeps them. */
const isNamed = ({ $ref, in: location, name }: Parameter): boolean =>
  typeof ($ref ?? location) === 'string' && typeof ($ref ?? name) === 'string'

/**
 * All parameters of an operation, references resolved: its path's, unless it has the same one itself, then its own. In
 * 2.0 the fields of its body are among them.
 */
export function operationParameters(
  document: OpenApiDocument,
  pathItem: PathItem,
  operation: Operation,
): Parameter[] {
  const named = (list: unknown) =>
    readParameters(list, document)
      .map(({ resolved }) => resolved)
      .filter(isNamed)
  const own = named(operation.parameters)
  const overridden = new Set(own.map(identity))
  const inherited = named(pathItem.parameters).filter((parameter) => !overridden.has(identity(parameter)))
  return [...inherited, ...own]
}

/** The body of an operation. 2.0 lists what it holds among the parameters. */
export function operationBody(
  document: OpenApiDocument,
  pathItem: PathItem,
  operation: Operation,
): RequestBody | undefined {
  const parts = operationParameters(document, pathItem, operation).filter(isInBody)
  const mediaTypes = mediaTypesOf(operation.consumes, document.consumes)
  return splitOperationParameters(parts, mediaTypes).requestBody ?? operation.requestBody
}

/**
 * The way back: what the operation itself has to list so that these are its parameters. Unchanged ones stay as they are
 * written, be it a reference or at the path.
 */
export function writtenParameters(
  parameters: readonly Parameter[],
  document: OpenApiDocument,
  pathItem: PathItem,
  operation: Operation,
): Parameter[] {
  const own = readParameters(operation.parameters, document)
  const inherited = readParameters(pathItem.parameters, document)
  const all = parameters.flatMap((parameter): Parameter[] => {
    const isSame = ({ written, resolved }: ReadParameter) =>
      sameValue(resolved, parameter, false) || sameValue(written, parameter, false)
    const known = own.find(isSame)
    if (known) return isInBody(known.resolved) ? [] : [known.written]
    return inherited.some(isSame)
      ? []
      : (fitOperation(document, { parameters: [parameter] }).parameters ?? [])
  })
  // A request has its body elsewhere, the document keeps it where it is.
  for (const [place, { resolved, written }] of own.entries())
    if (isInBody(resolved) || !isNamed(resolved)) all.splice(place, 0, written)
  return all
}
