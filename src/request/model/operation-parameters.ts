import { listOf, recordOf } from '../../base/record'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { fitOperation } from '../../openapi/edit/fit-operation'
import { type DescribedOperation, operationParameters, parameterKey } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { sameValue } from '../../openapi/text/same-value'
import { isInBody, parameterWithSchema } from '../../openapi/upgrade/request-20-to-30'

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

/**
 * What a request of the operation can carry beside its body. The user may change the order of what the operation lists
 * itself: it stands together, at the end.
 */
export function requestParameters(document: OpenApiDocument, described: DescribedOperation): Parameter[] {
  const own = operationParameters(document, { ...described, pathItems: [] })
  const names = new Set(own.map(parameterKey))
  const inherited = operationParameters(document, described).filter((each) => !names.has(parameterKey(each)))
  return [...inherited, ...own]
}

/**
 * The way back: what the operation itself has to list so that these are its parameters. Unchanged ones stay as they are
 * written, be it a reference or at the path.
 */
export function writtenParameters(
  parameters: readonly Parameter[],
  document: OpenApiDocument,
  { operation, pathItems }: DescribedOperation,
): Parameter[] {
  const own = readParameters(operation.parameters, document)
  const inherited = pathItems.flatMap((item) => readParameters(item.parameters, document))
  const all = parameters.flatMap((parameter): Parameter[] => {
    const isSame = ({ written, resolved }: ReadParameter) =>
      sameValue(resolved, parameter, false) || sameValue(written, parameter, false)
    const known = own.find(isSame)
    if (known) return isInBody(known.resolved) ? [] : [known.written]
    return inherited.some(isSame)
      ? []
      : (fitOperation(document, { parameters: [parameter] }).parameters ?? [])
  })
  // A request has its body elsewhere, and nothing that somebody is still writing: the document keeps them where they are.
  for (const [place, { resolved, written }] of own.entries())
    if (isInBody(resolved) || !parameterKey(resolved)) all.splice(place, 0, written)
  return all
}
