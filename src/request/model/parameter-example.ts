import { isRecord } from '../../base/record'
import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { exactJson } from '../../openapi/exact-json'
import { follow } from '../../openapi/references/resolve-reference'
import { parameterMediaType, resolveParameterSchema } from './parameter-schema'

/** The documented example of a parameter; nothing when there is none, or when it lies in another file. */
export function parameterExample(parameter: Parameter, document?: OpenApiDocument): unknown {
  const example = readExample(parameter, document)
  if (typeof example !== 'number' || !document) return example
  const digits = exactJson(example, document)
  return digits === String(example) ? example : digits
}

function readExample(parameter: Parameter, document?: OpenApiDocument): unknown {
  for (const holder of [parameter, parameterMediaType(parameter, document)]) {
    if (holder?.example !== undefined) return holder.example
    for (const written of Object.values(isRecord(holder?.examples) ? holder.examples : {})) {
      const example = follow(written, document)
      if (!isRecord(example)) continue
      const member = ['value', 'dataValue', 'serializedValue'].find((key) => Object.hasOwn(example, key))
      if (member) return example[member]
      if (example.externalValue) return undefined
    }
  }
  const schema = resolveParameterSchema(parameter, document)
  if (!isRecord(schema)) return undefined
  const [first] = Array.isArray(schema.examples) ? schema.examples : []
  return schema.example ?? first ?? schema.default
}
