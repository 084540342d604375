import { fillTemplate } from '../openapi/path-template'
import type { SnippetBody, SnippetParameter, SnippetRequest, SnippetSecurity } from './request'
import { encoderOf, type Pair, sanitizeHeaderValue, serializeParameter } from './serialize-parameter'
import {
  cookieName,
  encodeComponent,
  encodeCookieComponent,
  encodeIllegal,
  encodeValue,
  isEmpty,
  isStructure,
  valueToText,
} from './text'

interface BuiltRequest {
  url: string
  /** Header parameters, then credentials, then at most one Cookie header. */
  headers: Pair[]
  body?: SnippetBody | undefined
}

/** The request with its parameters and credentials where HTTP has them. */
export function buildHttpRequest(request: SnippetRequest): BuiltRequest {
  const inPlace = (...places: string[]) =>
    request.parameters.filter((parameter) => places.includes(parameter.in))
  const inPath = new Map(
    inPlace('path')
      // "/orders/" is another path than "/orders/{id}": what has no value stays to be filled in.
      .filter(({ value }) => !isEmpty(value))
      .map((parameter) => [
        parameter.name,
        legiblePairs(parameter)
          .map(([, value]) => value)
          .join(','),
      ]),
  )
  const credentials = request.security.map(credentialOf)
  const sentIn = (place: Credential['place']) =>
    credentials.flatMap((credential) => (credential?.place === place ? [credential.pair] : []))

  const query = [
    ...(request.typedQuery ? [request.typedQuery] : []),
    ...assignments([...inPlace('query').flatMap(legiblePairs), ...sentIn('query')]),
    ...inPlace('querystring').map(wholeQuery),
  ].filter(Boolean)
  const cookies = [...inPlace('cookie').flatMap(legiblePairs), ...sentIn('cookie')]
  const headers = [...request.headers.flatMap(legiblePairs), ...sentIn('header')]
  if (cookies.length > 0) headers.push(['Cookie', assignments(cookies).join('; ')])

  const path = fillTemplate(request.path, (name) => inPath.get(name))
  // Documents tell operations of one path apart behind "#", which no server ever sees.
  const url = joinSnippetUrl(request.baseUrl, path).replace(/#.*/s, '')
  const separator = url.includes('?') ? '&' : '?'
  return {
    url: query.length > 0 ? url + separator + query.join('&') : url,
    headers,
    body: request.body,
  }
}

/** What its reader has to fill in stands in a program as it is written: "{{id}}". */
const legiblePairs = (parameter: SnippetParameter): Pair[] =>
  serializeParameter(parameter, (text) => encodeValue(text, encoderOf(parameter)))

const assignments = (pairs: Pair[]): string[] => pairs.map(([name, value]) => `${name}=${value}`)

/** A parameter that is the whole query: a form, or a text such as JSON, which has no name there. */
function wholeQuery({ value }: SnippetParameter): string {
  if (value === undefined || value === null) return ''
  if (!isStructure(value)) {
    const text = valueToText(value)
    // A form is written already; JSON is one value.
    return /^[\w.%+-]+=/.test(text) ? encodeIllegal(text) : encodeValue(text)
  }
  const fields = Object.entries(value).flatMap(([name, item]) =>
    legiblePairs({ name, in: 'query', value: item }),
  )
  return assignments(fields).join('&')
}

function joinSnippetUrl(baseUrl: string, path: string): string {
  if (/^https?:\/\//i.test(path)) return path
  return `${baseUrl.replace(/\/+$/, '')}${path.startsWith('/') ? '' : '/'}${path}`
}

interface Credential {
  place: 'query' | 'cookie' | 'header'
  pair: Pair
}

/** Nothing for kinds that a single fixed text cannot stand for. */
export function credentialOf({
  type,
  scheme,
  in: place,
  paramName,
  name,
  value,
}: SnippetSecurity): Credential | undefined {
  if (type === 'apiKey') {
    const key = paramName ?? name
    if (place === 'query') return { place, pair: [encodeComponent(key), encodeValue(value)] }
    if (place === 'cookie')
      return { place, pair: [cookieName(key), encodeValue(value, encodeCookieComponent)] }
    return { place: 'header', pair: [sanitizeHeaderValue(key), sanitizeHeaderValue(value)] }
  }
  const word = authorizationWords.get(type === 'http' ? (scheme ?? '') : type)
  return word
    ? { place: 'header', pair: ['Authorization', sanitizeHeaderValue(`${word} ${value}`)] }
    : undefined
}

const authorizationWords = new Map([
  ['bearer', 'Bearer'],
  ['basic', 'Basic'],
  // Both end with a token, however one gets it.
  ['oauth2', 'Bearer'],
  ['openIdConnect', 'Bearer'],
])
