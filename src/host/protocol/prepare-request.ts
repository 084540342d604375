/*
 * Turns a path template and the values for it into a complete HTTP request.
 */
import type { ProtocolSendOptions } from '../../bridge/services/protocol'
import { joinUrl } from '../../openapi/server-url'
import type { HttpRequest } from './http/request'

/** The request that the options describe. */
export function prepareRequest({ target, serverUrl = '', values = {} }: ProtocolSendOptions): HttpRequest {
  // With "a/b" for `id`, `/pets/{id}` becomes `/pets/a%2Fb`, so a value can't add path segments. A
  // placeholder without a value stays as it is.
  const path = target.path.replace(/\{([^{}]+)\}/g, (template, name: string) => {
    const value = values.path?.[name]
    return value === undefined ? template : encodeURIComponent(value)
  })
  const url = new URL(joinUrl(serverUrl, path))
  // A list repeats its name: `tag` with "a" and "b" gives `tag=a&tag=b`.
  const pairs = Object.entries(values.query ?? {}).flatMap(([name, value]) =>
    [value].flat().map((item) => `${encodeURIComponent(name)}=${encodeURIComponent(textOf(item))}`),
  )
  // A query that came as one text stays as it was written.
  url.search = [values.querystring, ...pairs].filter(Boolean).join('&')
  const headers = Object.entries(values.header ?? {})
  const cookies = Object.entries(values.cookie ?? {}).map(([name, value]) => `${name}=${value}`)
  if (cookies.length > 0) headers.push(['Cookie', cookies.join('; ')])
  return {
    method: target.method.toUpperCase(),
    url,
    headers,
    ...(values.body !== undefined && { body: textOf(values.body) }),
  }
}

/**
 * Anything but a string goes out as JSON.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value))
