/*
 * Finds the example value of a parameter and, if it is a number, restores digits that JavaScript
 * numbers cannot hold, for which it needs the document.
 */
import { isRecord, listOf } from '../../base/record'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { exactJson, numberAsText } from '../../openapi/exact-json'
import { documentedExample } from '../../openapi/example-value/example-maker'
import { readerOf } from '../../openapi/references/resolve-reference'
import { allowedTypes, parameterMediaType, resolveParameterSchema } from './parameter-schema'

/** The documented example of a parameter; nothing when there is none here. */
export function parameterExample(parameter: Parameter, document?: OpenApiDocument): unknown {
  const example = readExample(parameter, document)
  if (typeof example !== 'number' || !document) return example
  const types = allowedTypes(resolveParameterSchema(parameter, document), document)
  // Where only text is allowed, the number is returned as a string.
  if (types.has('string') && types.size === 1) return numberAsText(example, document)
  const digits = exactJson(example, document)
  // 1234567890123456789 prints as 1234567890123456800 once it is a number, so the digits are
  // returned as text; 5 stays a number.
  return digits === String(example) ? example : digits
}

function readExample(parameter: Parameter, document?: OpenApiDocument): unknown {
  const read = readerOf(document)
  // The parameter's own example goes before that of its media type. The value comes wrapped, so a
  // documented 0 or empty text also counts.
  for (const holder of [parameter, parameterMediaType(parameter, document)]) {
    const documented = holder && documentedExample(holder, read)
    if (documented) return documented.value
  }
  const schema = resolveParameterSchema(parameter, document)
  if (!isRecord(schema)) return undefined
  // Null moves on to the next source, while 0, false and empty text are kept.
  return schema.example ?? listOf(schema.examples)[0] ?? schema.default
}
