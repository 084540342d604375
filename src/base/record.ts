export type JsonObject = Record<string, unknown>

/** An object with members of its own choosing: neither null nor a list. */
export const isRecord = (value: unknown): value is JsonObject =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
