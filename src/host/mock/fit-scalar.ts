/*
 * Finds a text or a number that meets the limits of a JSON schema, beginning with the one given.
 * `fitText` and `fitNumber` both work through a list of candidates and take the first that their
 * own `isAllowed` accepts, so the order of a list is the order of preference. Where none is
 * accepted, the value comes back as it was, so a result alone is no proof that the schema is met.
 */
import { fullFormats } from 'ajv-formats/dist/formats'
import { generateSync } from 'json-schema-faker'
import { type JsonObject, textOf } from '../../base/record'
import { textMatches } from './text-matches'

const samplesByFormat: Record<string, string> = {
  uri: 'https://example.com',
  url: 'https://example.com',
  'uri-reference': '/example',
  'uri-template': 'https://example.com/{id}',
  email: 'user@example.com',
  uuid: '3fa85f64-5717-4562-b3fc-2c963f66afa6',
  hostname: 'example.com',
  ipv4: '192.0.2.1',
  ipv6: '2001:db8::1',
  'date-time': '2025-01-01T00:00:00Z',
  date: '2025-01-01',
  time: '00:00:00Z',
  duration: 'P1D',
  byte: 'AAAA',
  regex: '.*',
  'json-pointer': '/example',
}

export const numberOr = (value: unknown, otherwise: number): number =>
  typeof value === 'number' ? value : otherwise

/** The text itself if the schema allows it, else one that it does allow. */
export function fitText(value: string, schema: JsonObject): string {
  const { format, pattern } = schema
  const shortest = numberOr(schema.minLength, 0)
  const longest = numberOr(schema.maxLength, Number.POSITIVE_INFINITY)
  const isAllowed = (text: string) =>
    text.length >= shortest &&
    text.length <= longest &&
    hasFormat(text, format) &&
    (typeof pattern !== 'string' || textMatches(pattern, text))
  // With `minLength` 5, "lo" becomes "loxxx". The cap keeps a huge `minLength` from building a
  // huge text; such a limit is then not met.
  const cut = () => value.slice(0, longest).padEnd(Math.min(shortest, 100_000), 'x')
  // Functions, so that a text is made from the pattern only when the cheaper candidates have
  // failed.
  const candidates = [
    () => value,
    () => samplesByFormat[textOf(format)] ?? value,
    cut,
    () => fromPattern(schema),
  ]
  for (const candidate of candidates) {
    const text = candidate()
    if (isAllowed(text)) return text
  }
  return stretched(fromPattern({ pattern }), Math.min(shortest, 100_000)).find(isAllowed) ?? value
}

/** Texts of this length, each with another character many times: patterns are read without a look at the length. */
function stretched(text: string, length: number): string[] {
  // "ab" stretched to 4 gives "aaab" and "abbb": for `^a+b$` the first one fits. An empty text
  // gives no candidates.
  const missing = Math.max(length - text.length, 0)
  return Array.from({ length: Math.min(text.length, 50) }, (_, at) =>
    [text.slice(0, at), text.charAt(at).repeat(missing), text.slice(at)].join(''),
  )
}

function fromPattern({ pattern, minLength, maxLength }: JsonObject): string {
  if (typeof pattern !== 'string') return ''
  try {
    return String(generateSync({ type: 'string', pattern, minLength, maxLength } as never, { seed: 1 }))
  } catch {
    // A pattern that no text can be made from gives an empty one, which has to pass `isAllowed`
    // like any other.
    return ''
  }
}

function hasFormat(text: string, format: unknown): boolean {
  // A format that isn't known counts as met. Checks come as a pattern, a function, or an object
  // with either of them as `validate`.
  const known = typeof format === 'string' && Object.hasOwn(fullFormats, format)
  const check = known ? fullFormats[format as keyof typeof fullFormats] : true
  if (check instanceof RegExp) return check.test(text)
  if (typeof check === 'function') return check(text)
  const validate = typeof check === 'object' && 'validate' in check ? check.validate : undefined
  if (validate instanceof RegExp) return validate.test(text)
  return typeof validate === 'function' ? Boolean((validate as (text: string) => boolean)(text)) : true
}

/** The number itself if the schema allows it, else one near by that it does allow. */
export function fitNumber(value: number, schema: JsonObject): number {
  const step = numberOr(schema.multipleOf, 0)
  const unit = step > 0 ? step : schema.type === 'integer' ? 1 : 0.5
  // In 3.0 an exclusive limit is a flag beside the limit.
  const above = schema.exclusiveMinimum === true ? schema.minimum : schema.exclusiveMinimum
  const below = schema.exclusiveMaximum === true ? schema.maximum : schema.exclusiveMaximum
  const least = Math.max(numberOr(schema.minimum, -Infinity), numberOr(above, -Infinity))
  const most = Math.min(numberOr(schema.maximum, Infinity), numberOr(below, Infinity))
  // Division of fractions isn't exact: 0.3 / 0.1 gives 2.9999999999999996, hence the tolerance
  // around whole multiples.
  const isAllowed = (candidate: number) =>
    candidate >= least &&
    candidate <= most &&
    candidate !== above &&
    candidate !== below &&
    (step <= 0 || Math.abs(candidate / step - Math.round(candidate / step)) < 1e-9)
  const near = (limit: number, round: (value: number) => number) => round(limit / unit) * unit
  // For 1 with an exclusive minimum of 10 and `multipleOf` 5, the unit is 5: 1, 0 and 10 fail, 15
  // fits. The middle helps with narrow ranges, such as 0.1 to 0.2, that hold no multiple of 0.5.
  // Without a limit, some candidates are infinite or NaN and are passed over.
  const candidates = [
    value,
    near(value, Math.round),
    near(least, Math.ceil),
    near(least, Math.ceil) + unit,
    near(most, Math.floor),
    near(most, Math.floor) - unit,
    (least + most) / 2,
  ]
  return candidates.find((candidate) => Number.isFinite(candidate) && isAllowed(candidate)) ?? value
}
