import { isRecord, type JsonObject } from '../../../base/record'
import type { SourceField } from '../source-api'

export const recordsOf = (value: unknown): JsonObject[] =>
  Array.isArray(value) ? value.filter(isRecord) : []

/** A description may be a text, or an object that holds it. */
export function textOf(value: unknown): string {
  if (isRecord(value)) return textOf(value.content)
  return value === undefined || value === null ? '' : String(value)
}

/** A list of pairs; headers may also be one text with a line for each. */
export function fieldsOf(given: unknown): SourceField[] {
  if (typeof given === 'string') {
    return given.split('\n').flatMap((line) => {
      const [, name, value] = /^\s*([^:\s][^:]*):\s*(.*?)\s*$/.exec(line) ?? []
      return name ? [{ name: name.trim(), value: value! }] : []
    })
  }
  return recordsOf(given).map(readField)
}

export function readField({ key, value, description, disabled }: JsonObject): SourceField {
  const about = textOf(description)
  return {
    name: textOf(key).trim(),
    value: textOf(value),
    ...(about && { description: about }),
    ...(disabled === true && { disabled }),
  }
}
