/*
 * Takes only a record, checks it for circles and depth, and then clones it. A failure in any of
 * these steps comes out as an OpenApiUpgradeError with a code. The order matters: structuredClone
 * copies circles without complaint, so they have to be found before it runs.
 */
import { isRecord, type JsonObject } from '../../base/record'
import { maxDepth } from '../tree-limits'
import { OpenApiUpgradeError } from './upgrade-error'

/** A deep copy of a parsed document, so that the caller's stays as it is. */
export function ownCopy(input: unknown): JsonObject {
  if (!isRecord(input)) {
    const what =
      input === null ? 'null' : Array.isArray(input) ? 'an array' : `a value of type ${typeof input}`
    throw new OpenApiUpgradeError(
      'INVALID_INPUT',
      `The input must be a plain object or a JSON/YAML string, but received ${what}.`,
    )
  }
  refuseCircles(input)
  try {
    return structuredClone(input)
  } catch (cause) {
    // A function among the values, for example, makes structuredClone throw.
    throw new OpenApiUpgradeError(
      'INVALID_INPUT',
      'The input document could not be cloned; it may contain values that are not representable as JSON.',
      { cause },
    )
  }
}

function refuseCircles(document: JsonObject): void {
  const chain = new Set<object>()
  const done = new Set<object>()
  const visit = (value: object) => {
    // An object that several members share is walked once, so heavy sharing doesn't multiply the
    // work.
    if (done.has(value)) return
    if (chain.has(value)) {
      throw new OpenApiUpgradeError(
        'CIRCULAR_REFERENCE',
        Array.isArray(value)
          ? 'The input document contains a circular array reference.'
          : 'The input document contains a circular reference, which is not supported by the upgrade pipeline.',
      )
    }
    if (chain.size === maxDepth) {
      throw new OpenApiUpgradeError(
        'INVALID_INPUT',
        `The input document contains itself or is nested over ${maxDepth} levels deep.`,
      )
    }
    chain.add(value)
    for (const member of Object.values(value)) {
      if (typeof member === 'object' && member !== null) visit(member)
    }
    // Removing each object on the way out keeps the chain to the current path, so that its size is
    // the current depth.
    chain.delete(value)
    done.add(value)
  }
  visit(document)
}
