import { load } from 'js-yaml'
import { type JsonObject, recordOf } from '../../../base/record'
import type { Tracing } from '../../program/natives'
import { once } from '../../program/once'

const known = once((): Map<string, JsonObject> => new Map())

/** A document of the project in YAML or JSON, which stands beside its code. */
export function documentAt(tracer: Tracing, file: string): JsonObject {
  const documents = known(tracer)
  const before = documents.get(file)
  if (before) return before
  const document = yamlOf(tracer.program.excerpt(file, 1, Number.POSITIVE_INFINITY))
  documents.set(file, document)
  return document
}

function yamlOf(text: string): JsonObject {
  try {
    return recordOf(load(text, { json: true }))
  } catch {
    return {} // not valid YAML, perhaps half written
  }
}
