import { namePattern } from '../base/names-in-braces'
import { isRecord, type JsonObject } from '../base/record'
import type { FileValue } from './request'

export const isFileValue = (value: unknown): value is FileValue => isRecord(value) && Boolean(value.__file)

/** An object with members of its own: neither a list nor the stand-in of a file. */
export const isStructure = (value: unknown): value is JsonObject => isRecord(value) && !isFileValue(value)

export const nonBlankText = (value: unknown): string | undefined =>
  (typeof value === 'string' && value.trim()) || undefined

export function jsonText(value: unknown, indent?: number): string {
  try {
    return JSON.stringify(value, null, indent) ?? ''
  } catch {
    // It contains itself.
    return String(value)
  }
}

/** What stands for a value in a form field. */
export function valueToText(value: unknown): string {
  if (typeof value === 'string') return value
  return value === null || value === undefined ? '' : jsonText(value)
}

/** Whether nothing of a value would be left where only its text stands. */
export const isEmpty = (value: unknown): boolean =>
  isStructure(value)
    ? Object.keys(value).length === 0
    : [value].flat().every((item) => valueToText(item).trim() === '')

/** Encodes all that could have a meaning of its own. Half a surrogate pair has no UTF-8 form: it would throw. */
export const encodeComponent = (text: string): string =>
  encodeURIComponent(text.replace(/\p{Surrogate}/gu, '\uFFFD')).replace(
    /[!'()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  )

/** The same, but for some marks and what is encoded already. */
function encodeBut(marks: string): (text: string) => string {
  const kept = new RegExp(`((?:%[\\da-f]{2}|[${marks}])+)`, 'i')
  return (text) =>
    text
      .split(kept)
      .map((part, place) => (place % 2 ? part : encodeComponent(part)))
      .join('')
}

/** Reserved marks stay where a document allows them, unless they would end the value or become another one. */
export const encodeInPath = encodeBut(":@!$&'()*+,;=\\[\\]")
export const encodeInQuery = encodeBut(":/?@!$'()*,;=\\[\\]")

/** What a reader has to fill in stays legible: "{{key}}". */
export const encodeValue = (text: string, encode = encodeComponent): string =>
  text
    .split(new RegExp(`(${namePattern})`))
    .map((part, place) => (place % 2 ? part : encode(part)))
    .join('')

/** Encodes also the marks that cookies and quoted values give a meaning. What is encoded already stays. */
export const encodeCookieComponent = encodeBut('')

/** A server knows its cookie by the name as it stands; only what no name may hold is encoded. */
export const cookieName = (name: string): string =>
  /^[\w!#$%&'*+.^`|~-]+$/.test(name) ? name : encodeCookieComponent(name)

/** Encodes what no URL may hold and leaves all that has a meaning there, placeholders in braces too. */
export const encodeIllegal = (url: string): string =>
  url.replace(/%(?![\da-f]{2})|[^\w:/?#[\]@!$&'()*+,;=%.~{}|-]+/gi, encodeComponent)

/** Some clients refuse a URL with a bar in it, which others take as it is. */
export const encodeBars = (url: string): string => url.replaceAll('|', '%7C')

/** Every run of line ends and control characters as one space. */
export const singleLineText = (text: string): string =>
  text.replace(/[\0-\x08\n-\x1f\x7f-\x9f\u2028\u2029]+/g, ' ')
