import type { SnippetParameter } from '../../../snippets/request'
import { serializeParameter } from '../../../snippets/serialize-parameter'
import { requestError } from '../request-error'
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
    const value = pathValues[name]
    if (typeof value !== 'object') return encodeURIComponent(filledIn(String(value), context))
    // A list or an object, from an example or a program: its style says how it stands in a path.
    const declared = request.parameters.find((each) => each.in === 'path' && each.name === name)
    return serializeParameter({ ...(declared as Partial<SnippetParameter>), name, in: 'path', value })
      .map(([, text]) => text)
      .join(',')
  })
}

const nameOf = (pair: string): string => Array.from(new URLSearchParams(pair), ([name]) => name)[0] ?? ''

/** A query as it was typed, without the pairs of these names. */
export const queryWithout = (search: string, names: readonly string[]): string =>
  search
    .replace(/^\?/, '')
    .split('&')
    .filter((pair) => !names.includes(nameOf(pair)))
    .join('&')

/** The URL with these values in its query, each in place of what stands there under its name. */
export function withQuery(address: string, query: Record<string, unknown>): string {
  const url = new URL(address)
  const added = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    for (const item of Array.isArray(value) ? value : [value]) added.append(name, textOf(item))
  }
  url.search = [queryWithout(url.search, Object.keys(query)), String(added)].filter(Boolean).join('&')
  return url.href
}

/** What a value looks like in an address or a header. */
export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
