import { listOf, recordOf } from '../../base/record'
import type { OpenApiDocument, Parameter } from '../document'
import { type DescribedOperation, parameterKey } from '../reading/operations'
import { dereference } from '../references/resolve-reference'
import { sameValue } from '../text/same-value'
import { isInBody, parameterWithSchema } from '../upgrade/request-20-to-30'
import { fitOperation } from './fit-operation'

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
 * What an operation itself has to list so that these are its parameters. Unchanged ones stay as they are
 * written, be it a reference or at the path.
 *
 * @param parameters in the terms of version 3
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
