/*
 * Finds a text that a string schema allows. The given text comes first, then samples for the
 * format and the name, then respellings of these, and last what the pattern itself writes; the
 * first one to pass the shared check of length, format and pattern is returned. Without a pattern
 * the best sample is cut or repeated to length instead.
 */
import { fullFormats } from 'ajv-formats/dist/formats'
import { type JsonObject, textOf } from '../../base/record'
import { numberOr } from './fit-number'
import { formatSamples } from './format-samples'
import { textsFor } from './named-text'
import { type TextPattern, textPattern } from './text-pattern'

const longest = 10_000

/** The text itself if the schema allows it, else one that it does allow: where that can be, one that suits the name. */
export function fitText(value: string | undefined, schema: JsonObject, name: string): string {
  const { format, description } = schema
  const pattern = textPattern(schema.pattern)
  // A minLength of 1000000 counts as 10000 here, which bounds the texts that are built further
  // down.
  const least = Math.min(numberOr(schema.minLength, 0), longest)
  const most = numberOr(schema.maxLength, Number.POSITIVE_INFINITY)
  // Where the pattern gives no answer, whenNobodyKnows decides: yes for the given text and for
  // what the pattern wrote, no for samples.
  const isFitting = (text: string, whenNobodyKnows = false) =>
    text.length >= least &&
    text.length <= most &&
    hasFormat(text, format) &&
    (!pattern || (pattern.matches(text) ?? whenNobodyKnows))
  if (value !== undefined && isFitting(value, true)) return value

  const sample = formatSamples.get(/^base64/i.test(textOf(schema.contentEncoding)) ? 'byte' : format)
  const texts = [...(sample === undefined ? [] : [sample]), ...textsFor(name, description)]
  const known = texts.find((text) => isFitting(text))
  if (known !== undefined) return known
  // With the name "name" and a minLength of 15, "Luna" is repeated four times and cut to "Luna
  // Luna Luna ".
  if (!pattern) return ofLength(texts[0]!, least, most)
  const spelled = texts.flatMap(spellings).find((text) => isFitting(text))
  if (spelled !== undefined) return spelled
  for (const text of writtenAfter(pattern, least)) if (isFitting(text, true)) return text
  // Nothing has passed, so the result may still break the schema; the given text is kept where
  // there is one.
  return value ?? pattern.textWith(1)
}

/** As codes, keys and numbers are written. */
function spellings(text: string): string[] {
  const plain = text.replace(/[^\p{L}\p{N}]+/gu, '-').replace(/^-|-$/g, '')
  const joined = plain.replaceAll('-', '')
  const small = plain.toLowerCase()
  return [plain, small, small.replaceAll('-', '_'), joined, joined.toLowerCase(), joined.toUpperCase()]
}

/** Cut, or said again until it is long enough. */
const ofLength = (text: string, least: number, most: number): string =>
  text.length > most
    ? text.slice(0, most)
    : `${text} `.repeat(Math.ceil(least / text.length)).slice(0, Math.max(least, text.length))

/** Texts as the pattern writes them, and others as long as is asked for. */
function* writtenAfter(pattern: TextPattern, least: number): Generator<string> {
  const counts = [1, 2, 0, 3, 4, 6, 8, 12, least]
  for (const count of counts) yield pattern.textWith(count)
  for (const count of [1, 2]) {
    const text = pattern.textWith(count)
    // For "ab" and a least length of 5, three are missing: "aaaab" and "abbbb" follow.
    const missing = least - text.length
    // Each with another character many times.
    for (let at = 0; missing > 0 && at < Math.min(text.length, 50); at++)
      yield text.slice(0, at) + text.charAt(at).repeat(missing) + text.slice(at)
  }
}

function hasFormat(text: string, format: unknown): boolean {
  // Formats that the library doesn't know pass, and inherited names such as "toString" count as
  // unknown.
  const known = typeof format === 'string' && Object.hasOwn(fullFormats, format)
  const check = known ? fullFormats[format as keyof typeof fullFormats] : true
  if (check instanceof RegExp) return check.test(text)
  if (typeof check === 'function') return check(text)
  const validate = typeof check === 'object' && 'validate' in check ? check.validate : undefined
  if (validate instanceof RegExp) return validate.test(text)
  return typeof validate === 'function' ? Boolean((validate as (text: string) => boolean)(text)) : true
}
