import type { JsonObject } from '../base/record'
import type { SnippetParameter } from './request'
import { cookieName, encodeComponent, encodeCookieComponent, isStructure, jsonText } from './text'

/** Name and value, both as the place where they go wants them encoded. */
export type Pair = readonly [name: string, value: string]

/** A line break in a value would start a header of its own. */
export const sanitizeHeaderValue = (value: string): string =>
  value.replace(/[\r\n]+/g, ' ').replaceAll('\0', '')

/** A parameter as its pairs, by the rules of its style. Without a value it has none. */
export function serializeParameter(parameter: SnippetParameter): Pair[] {
  const { name, in: place, value } = parameter
  if (value === null || value === undefined) return []
  const style = parameter.style ?? (['query', 'querystring', 'cookie'].includes(place) ? 'form' : 'simple')
  const explode = parameter.explode ?? ['form', 'deepObject'].includes(style)
  const encode = encoderOf(parameter)
  const written = place === 'cookie' ? cookieName(name) : encode(name)
  const encodeValue = (item: unknown) =>
    encode(item === undefined ? '' : typeof item === 'string' ? item : jsonText(item))

  if (!isStructure(value)) {
    const items = (Array.isArray(value) ? value : [value]).map(encodeValue)
    if (style === 'form' && explode) return items.map((item) => [written, item])
    return [[written, joinItems(items, { style, explode, name }, encode(' '))]]
  }
  if (style === 'deepObject') {
    return deepEntries(name, value).map(([key, leaf]) => [encode(key), encodeValue(leaf)])
  }
  const entries = Object.entries(value).map(([key, item]): Pair => [encode(key), encodeValue(item)])
  if (style === 'form' && explode) return entries
  return [[written, joinEntries(entries, { style, explode, name })]]
}

function encoderOf({ in: place, allowReserved }: SnippetParameter): (text: string) => string {
  if (place === 'cookie') return encodeCookieComponent
  if (place === 'header') return sanitizeHeaderValue
  return allowReserved === true ? (text) => text : encodeComponent
}

interface Joining {
  style: string
  explode: boolean
  name: string
}

function joinItems(items: string[], { style, explode, name }: Joining, space: string): string {
  switch (style) {
    case 'spaceDelimited':
      return items.join(space)
    case 'pipeDelimited':
      return items.join('|')
    case 'label':
      return `.${items.join(explode ? '.' : ',')}`
    case 'matrix':
      return explode ? items.map((item) => `;${name}=${item}`).join('') : `;${name}=${items.join(',')}`
    default:
      return items.join(',')
  }
}

function joinEntries(entries: Pair[], { style, explode, name }: Joining): string {
  const assignments = entries.map(([key, item]) => `${key}=${item}`)
  switch (style) {
    case 'simple':
      return (explode ? assignments : entries.flat()).join(',')
    case 'label':
      return `.${(explode ? assignments : entries.flat()).join('.')}`
    case 'matrix':
      return explode ? assignments.map((item) => `;${item}`).join('') : `;${name}=${entries.flat().join(',')}`
    default:
      return entries.flat().join(',')
  }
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
