import { isRecord, type JsonObject } from '../../base/record'

/** A text that says something, trimmed. */
export const readText = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined

export const readTexts = (value: unknown): string[] =>
  Array.isArray(value) ? value.flatMap((item) => readText(item) ?? []) : []

/** The place that a user gave by dragging. */
export const readOrder = (value: JsonObject): number | undefined =>
  Number.isFinite(value['x-order']) ? (value['x-order'] as number) : undefined

export const isHidden = (value: JsonObject): boolean =>
  value['x-korrindal-ignore'] === true || value['x-internal'] === true

export const readRecords = (value: unknown): [name: string, member: JsonObject][] =>
  isRecord(value)
    ? Object.entries(value).filter((entry): entry is [string, JsonObject] => isRecord(entry[1]))
    : []

/** "/" and the key, percent-encoded, for each key. */
export const encodePointer = (...keys: string[]): string =>
  // Half a surrogate pair can't be encoded.
  keys.map((key) => `/${encodeURIComponent(key.replace(/\p{Surrogate}/gu, '\uFFFD'))}`).join('')
