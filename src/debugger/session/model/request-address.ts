import { requestError } from '../../../request/model/request-error'
import { filledIn, isLocalProcess, type RequestContext } from './request-context'
import { pathPlaceholders } from './url-parameters'

/** The URL with its variables and {placeholders} filled in. */
export function requestAddress(context: RequestContext, pathValues: Record<string, unknown>): string {
  const { request, baseUrl, t } = context
  if (isLocalProcess(context)) return ''
  const fail = (message: string) => requestError('invalid_request', message)
  const url = filledIn(request.url, context).replaceAll('{{baseUrl}}', () => baseUrl)
  const placeholders = pathPlaceholders(url)
  for (const name of Object.keys(pathValues)) {
    if (!placeholders.includes(name)) throw fail(t('debug.pathPlaceholderMissing', { name }))
  }
  if (url.includes('{{')) throw fail(t('debug.errors.resolveUrlVars'))
  return url.replace(/\{([^{}]+)\}/g, (_, name: string) => {
    if (!Object.hasOwn(pathValues, name)) throw fail(t('debug.errors.enterPath', { name }))
    return encodeURIComponent(filledIn(String(pathValues[name]), context))
  })
}

/** A query as a map; a repeated name has a list. */
export function queryOf(url: URL): Record<string, string | string[]> {
  const query: Record<string, string | string[]> = {}
  for (const name of new Set(Array.from(url.searchParams, ([name]) => name))) {
    const values = url.searchParams.getAll(name)
    query[name] = values.length > 1 ? values : values[0]!
  }
  return query
}

/** The URL with these values in its query, each in place of what stands there under its name. */
export function withQuery(address: string, query: Record<string, unknown>): string {
  const url = new URL(address)
  for (const [name, value] of Object.entries(query)) {
    url.searchParams.delete(name)
    for (const item of Array.isArray(value) ? value : [value]) url.searchParams.append(name, textOf(item))
  }
  return url.href
}

/** What a value looks like in an address or a header. */
export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
