export type JsonObject = Record<string, unknown>

/** An object with members of its own choosing: neither null nor a list. */
export const isRecord = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The object itself; an empty one where there is none. */
export const recordOf = (value: unknown): JsonObject => (isRecord(value) ? value : {})

/**
 * A text as it was typed: YAML reads one without quotes as a number. Empty for anything else that somebody has left
 * there, an object for one, which `String` may even fail to write.
 */
export const textOf = (value: unknown): string =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? String(value) : ''

export const isText = (value: unknown): value is string => typeof value === 'string'

/** A text that says something. */
export const isFilled = (value: unknown): value is string => isText(value) && /\S/.test(value)

/** The list itself; an empty one where there is none. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
