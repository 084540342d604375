/*
 * The limits become one range, and a short fixed row of candidates is tried against it, so equal
 * input gives equal output without a search.
 */
import type { JsonObject } from '../../base/record'

export const numberOr = (value: unknown, otherwise: number): number =>
  typeof value === 'number' ? value : otherwise

/** The number itself if the schema allows it, else one near by that it does allow. */
export function fitNumber(value: number, schema: JsonObject): number {
  const step = numberOr(schema.multipleOf, 0)
  const unit = step > 0 ? step : schema.type === 'integer' ? 1 : 0.5
  // In 3.0 an exclusive limit is a flag beside the limit.
  const above = schema.exclusiveMinimum === true ? schema.minimum : schema.exclusiveMinimum
  const below = schema.exclusiveMaximum === true ? schema.maximum : schema.exclusiveMaximum
  const least = Math.max(numberOr(schema.minimum, -Infinity), numberOr(above, -Infinity))
  const most = Math.min(numberOr(schema.maximum, Infinity), numberOr(below, Infinity))
  // The quotient may be slightly off, as 0.3 / 0.1 is not exactly 3.
  const isAllowed = (candidate: number) =>
    candidate >= least &&
    candidate <= most &&
    candidate !== above &&
    candidate !== below &&
    (step <= 0 || Math.abs(candidate / step - Math.round(candidate / step)) < 1e-9)
  const near = (limit: number, round: (value: number) => number) => round(limit / unit) * unit
  // The order decides. For 1 with an exclusive minimum of 10 in steps of 5, 1 and 0 are too small,
  // 10 is excluded, and 15 is taken.
  const candidates = [
    value,
    near(value, Math.round),
    near(least, Math.ceil),
    near(least, Math.ceil) + unit,
    near(most, Math.floor),
    near(most, Math.floor) - unit,
    (least + most) / 2,
  ]
  // A missing limit yields infinite candidates or NaN, which are skipped. If none fits, the value
  // returns unchanged.
  return candidates.find((candidate) => Number.isFinite(candidate) && isAllowed(candidate)) ?? value
}
