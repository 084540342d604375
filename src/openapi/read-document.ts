import { isRecord, type JsonObject } from '../base/record'
import { parseYaml } from './parse-spec'
import { assertTree } from './tree-limits'

/** Length of a text that a parsed document may come from: it is not known, and the largest published ones have 30 MB. */
const assumedLength = 30_000_000

/**
 * The document that a text or a parsed value holds, if it is one at all. Refuses what is no finite tree.
 * A text gives objects of its own, which the caller may change: unlike those of `parseSpecCached`.
 */
export function readDocument(input: unknown): JsonObject | undefined {
  const isText = typeof input === 'string'
  const document = isText ? parse(input) : input
  if (!isRecord(document)) return undefined
  assertTree(document, isText ? input.length : assumedLength)
  return document
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return parseYaml(text)
  }
}
