export type JsonObject = Record<string, unknown>

/** An object with members of its own choosing: neither null nor a list. */
export const isRecord = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The object itself; an empty one where there is none. */
export const recordOf = (value: unknown): JsonObject => (isRecord(value) ? value : {})

/** The list itself; an empty one where there is none. */
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
