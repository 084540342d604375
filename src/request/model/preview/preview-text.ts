/*
 * Brings bodies and single values into text, and tells the kinds of values and the beginnings of
 * formats apart. Failures to serialise or parse end in a result and not in an exception. The
 * functions share no state and can be called in any order.
 */
import { isRecord } from '../../../base/record'

/** The text of a body, whatever it came as. */
export function previewText(value: unknown): string {
  // JSON.parse rejects a byte order mark, so it goes before anybody parses the text.
  if (typeof value === 'string') return value.replace(/^\uFEFF/, '')
  if (value === undefined || value === null) return ''
  try {
    // For a function or a symbol stringify returns undefined, hence the fallback. For a circle or
    // a BigInt it throws, and String takes over below.
    return JSON.stringify(value, null, 2) ?? String(value)
  } catch {
    return String(value)
  }
}

export type ParsedJson = { ok: true; value: unknown } | { ok: false; error: string }

export function tryParseJson(text: string): ParsedJson {
  try {
    return { ok: true, value: JSON.parse(text) }
  } catch (error) {
    return { ok: false, error: (error instanceof Error && error.message) || 'Invalid JSON' }
  }
}

export type JsonKind = 'null' | 'array' | 'object' | 'number' | 'boolean' | 'string'

export function jsonKind(value: unknown): JsonKind {
  if (value === undefined || value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  if (isRecord(value)) return 'object'
  if (typeof value === 'boolean') return 'boolean'
  // Infinity and NaN have no form in JSON and therefore count as "string", as does whatever else
  // is left.
  return Number.isFinite(value) ? 'number' : 'string'
}

/**
 * Undefined becomes "null", in line with jsonKind.
 */
export const scalarText = (value: unknown): string => String(value ?? null)

export const PreviewFormatLabels = {
  json: 'JSON',
  xml: 'XML',
  yaml: 'YAML',
  html: 'HTML',
  unknown: 'Unknown',
}

/** What a text must begin with to be taken for a format. */
export const formatStarts = {
  html: /^\s*(?:<!doctype html\b|<(?:html|head|body)[\s>])/i,
  xmlDeclaration: /^\s*<\?xml\b/i,
  xmlElement: /^\s*<[\p{ID_Start}_][\p{ID_Continue}.:-]*(?:\s[^<>]*)?\/?>/u,
}
