import type { JsonObject } from '../base/record'
import type { SnippetParameter } from './request'
import {
  cookieName,
  encodeComponent,
  encodeCookieComponent,
  encodeInPath,
  encodeInQuery,
  isStructure,
  jsonText,
} from './text'

/** Name and value, both as the place where they go wants them encoded. */
export type Pair = readonly [name: string, value: string]

/** A line break in a value would start a header of its own. */
export const sanitizeHeaderValue = (value: string): string =>
  value.replace(/[\r\n]+/g, ' ').replaceAll('\0', '')

type Encode = (text: string) => string

/** For what is encoded as a whole afterwards, or read by people. */
export const asWritten: Encode = (text) => text

/**
 * A parameter as its pairs, by the rules of its style. Without a value it has none. Requests, samples, mocks and the
 * documentation all have it from here.
 *
 * @param encode in place of what the parameter's own place wants
 */
export function serializeParameter(parameter: SnippetParameter, encode = encoderOf(parameter)): Pair[] {
  const { name, in: place, value } = parameter
  if (value === null || value === undefined) return []
  const style = parameter.style ?? (['query', 'querystring', 'cookie'].includes(place) ? 'form' : 'simple')
  const isForm = style === 'form' || style === 'cookie'
  const explode = parameter.explode ?? (isForm || style === 'deepObject')
  const written = place === 'cookie' ? cookieName(name) : encode(name)
  const encodeValue = (item: unknown) =>
    encode(item === undefined ? '' : typeof item === 'string' ? item : jsonText(item))

  if (style === 'deepObject' && isStructure(value)) {
    return deepEntries(name, value).map(([key, leaf]) => [encode(key), encodeValue(leaf)])
  }
  const members = isStructure(value)
    ? Object.entries(value).map(([key, item]): Pair => [encode(key), encodeValue(item)])
    : undefined
  const items = [value].flat().map(encodeValue)
  if (isForm && explode) return members ?? items.map((item) => [written, item])

  const marks = marksOf(style, explode, encode)
  const named = ([key, item]: Pair) => (style === 'matrix' && item === '' ? key : `${key}=${item}`)
  const parts = members ? (explode ? members.map(named) : members.flat()) : items
  const isNamedOnce = style === 'matrix' && !(explode && members)
  const text = isNamedOnce
    ? (explode ? parts : [parts.join(',')]).map((part) => named([written, part]))
    : parts
  return [[written, marks.before + text.join(marks.between)]]
}

/** What stands before the first part of a value and between all of them. */
function marksOf(style: string, explode: boolean, encode: Encode): { before: string; between: string } {
  switch (style) {
    case 'spaceDelimited':
      return { before: '', between: encode(' ') }
    case 'pipeDelimited':
      return { before: '', between: encode('|') }
    case 'label':
      return { before: '.', between: explode ? '.' : ',' }
    case 'matrix':
      return { before: ';', between: ';' }
    default:
      return { before: '', between: ',' }
  }
}

export function encoderOf({ in: place, style, allowReserved }: SnippetParameter): Encode {
  // A style of cookies alone, which encodes nothing.
  if (place === 'cookie') return style === 'cookie' ? sanitizeHeaderValue : encodeCookieComponent
  if (place === 'header') return sanitizeHeaderValue
  if (allowReserved !== true) return encodeComponent
  return place === 'path' ? encodeInPath : encodeInQuery
}

/** Every value at any depth, under a key such as "filter[tags][0]". */
function deepEntries(name: string, value: JsonObject): [key: string, leaf: unknown][] {
  const around = new Set<unknown>()
  const entriesOf = (key: string, value: unknown): [string, unknown][] => {
    if (!isStructure(value) && !Array.isArray(value)) return [[key, value]]
    if (around.has(value)) throw new TypeError('Cannot serialize a circular deepObject parameter.')
    around.add(value)
    const entries = Object.entries(value).flatMap(([member, item]) => entriesOf(`${key}[${member}]`, item))
    around.delete(value)
    return entries
  }
  return entriesOf(name, value)
}
