/*
 * Converts one database value into what JSON can carry, cutting long texts to `longestValue`.
 */
import { cutOff } from '../../base/clipped'
import type { LiveRow } from '../../bridge/services/database'
import { longestValue } from './drivers/driver'

/** A value of a database as JSON knows it. */
export function plainValue(value: unknown): LiveRow[string] {
  if (value === null || value === undefined) return null
  if (typeof value === 'boolean' || (typeof value === 'number' && Number.isFinite(value))) return value
  // Only the first `longestValue` bytes are converted, so a huge value is never written out whole;
  // at two digits a byte, that already fills the limit.
  if (Buffer.isBuffer(value)) return cut(`0x${value.toString('hex', 0, longestValue)}`)
  if (value instanceof Date) return value.toISOString()
  return cut(typeof value === 'object' ? JSON.stringify(value) : String(value))
}

const cut = (text: string): string => cutOff(text, longestValue)
