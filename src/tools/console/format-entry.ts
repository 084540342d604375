import { isRecord } from '../../base/record'
import type { ConsoleSource } from './console-entry'

export interface ConsoleValuePart {
  /** Words wrap, structure scrolls. */
  type: 'text' | 'json'
  text: string
}

/** @param value one of an entry's messages: plain data, since entries are bounded */
export function formatConsoleValue(value: unknown): ConsoleValuePart {
  if (typeof value !== 'object' || value === null) return { type: 'text', text: String(value) }
  // What is left of an error that has travelled.
  if (isRecord(value) && typeof value.message === 'string' && typeof value.stack === 'string') {
    return { type: 'text', text: value.stack }
  }
  return { type: 'json', text: JSON.stringify(value, null, 2) }
}

const digits = (value: number, count = 2) => String(value).padStart(count, '0')

/** The local time of a moment, as in 14:03:09.027. */
export function formatConsoleTime(at: number): string {
  const time = new Date(at)
  const parts = [time.getHours(), time.getMinutes(), time.getSeconds()].map((part) => digits(part))
  return `${parts.join(':')}.${digits(time.getMilliseconds(), 3)}`
}

export const consoleSourceLabel = ({ label, method, path }: ConsoleSource = {}): string =>
  label || [method?.toUpperCase(), path].filter(Boolean).join(' ')
