import { isRecord } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { withDigitsOf } from '../../openapi/exact-json'
import { asWritten } from '../../openapi/text/as-written'
import { writeJson } from '../../openapi/text/write-value'
import type { DesignerType } from './designer-type'

/** What people type into a field, and the value that it stands for. */

export const isBlank = (text: string): boolean => text.trim() === ''

/** Whether the text may stand for a value of the type. Nothing typed is no value, which is fine for all. */
export const isValidValueText = (text: string, type: DesignerType): boolean =>
  isBlank(text) || parseValueText(text, type) !== undefined

/** Undefined when the text stands for no value of the type. */
export function parseValueText(text: string, type: DesignerType): unknown {
  if (type === 'string') return text
  if (isBlank(text)) return undefined
  switch (type) {
    case 'number':
      return parseOptionalNumber(text)
    case 'integer':
      return Number.isInteger(Number(text)) ? Number(text) : undefined
    case 'boolean':
      return text === 'true' || (text === 'false' ? false : undefined)
    case 'null':
      return text.trim() === 'null' ? null : undefined
    case 'any':
      return parseJsonOrText(text)
    default: {
      const value = readJson(text)
      return (type === 'array' ? Array.isArray(value) : isRecord(value)) ? value : undefined
    }
  }
}

/** With its members in the order of the text. */
const readJson = (text: string): unknown => asWritten(text, tryJson(text), [])

/** What is no JSON is a text: abc, but also [1,2 while the list is being typed. */
export const parseJsonOrText = (text: string): unknown =>
  readJson(text) ?? (text.trim() === 'null' ? null : text)

/**
 * Without an indentation, the text of a list or map stays on one line. Numbers have the digits that the document's text
 * gives them.
 */
export function valueToText(value: unknown, indent = 0, document?: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined) return ''
  try {
    const json = writeJson(value, indent)
    return isRecord(document) ? withDigitsOf(document, json) : json
  } catch {
    return ''
  }
}

export function parseOptionalNumber(text: string): number | undefined {
  const number = isBlank(text) ? Number.NaN : Number(text)
  return Number.isFinite(number) ? number : undefined
}

export const toInputText = (value: unknown): string => String(value ?? '')
