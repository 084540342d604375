import { hasBraces } from '../../base/names-in-braces'
import { recordOf } from '../../base/record'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { readerOf } from '../../openapi/references/resolve-reference'
import { resolveParameterSchema } from './parameter-schema'
import { queryOf } from './sending/query-rows'

/**
 * Names in the address that no parameter has: mostly a slip, which many servers pass over without a word. None where a
 * parameter brings names of its own.
 */
export function unknownQueryNames(
  url: string,
  parameters: readonly Parameter[],
  document: OpenApiDocument,
): string[] {
  const typed = [...queryOf(url).keys()].filter((name) => name && !hasBraces(name))
  if (typed.length === 0) return []
  const read = readerOf(document)
  const known = new Set<unknown>()
  for (const parameter of parameters.map((written) => recordOf(read(written)) as Parameter)) {
    if (parameter.in === 'querystring') return []
    if (parameter.in !== 'query') continue
    const schema = resolveParameterSchema(parameter, document)
    const isPlain =
      typeof schema === 'object' && [schema.type].flat().every((type) => type && type !== 'object')
    if (!isPlain) return []
    known.add(parameter.name)
  }
  for (const scheme of Object.values(recordOf(document.components?.securitySchemes)))
    known.add(recordOf(read(scheme)).name)
  return typed.filter((name) => !known.has(name) && !known.has(name.replace(/\[\d*\]$/, '')))
}
