import { fillBraces, fillTexts, hasBraces, inBraces } from '../../../base/names-in-braces'
import type { Parameter } from '../../../openapi/document'
import { fillTemplate, isNoPiece } from '../../../openapi/path-template'
import { splitUrl } from '../../../openapi/server-url'
import type { SnippetParameter } from '../../../snippets/request'
import { serializeParameter } from '../../../snippets/serialize-parameter'
import { encodeComponent } from '../../../snippets/text'
import { coversPlaces } from '../real-address'
import { heldBack, requestError } from '../request-error'
import { withScheme } from '../request-url'
import {
  filledAddress,
  filledIn,
  isLocalProcess,
  isPathFilledLater,
  type RequestContext,
} from './request-context'
import { pathPlaceholders } from './url-parameters'

/** The URL with its variables and {placeholders} filled in. */
export function requestAddress(context: RequestContext, pathValues: Record<string, unknown>): string {
  const { request, protocol, isAsItIs, t } = context
  if (isLocalProcess(context)) return ''
  const fail = (message: string) => requestError('invalid_request', message)
  const filled = onServer(filledAddress(withOpenPath(context), context), context)
  const url = withScheme(filled, protocol)
  const placeholders = pathPlaceholders(url)
  const lost = Object.keys(pathValues).find((name) => !placeholders.includes(name))
  if (lost !== undefined && !isAsItIs) {
    throw heldBack('invalid_request', t('debug.pathPlaceholderMissing', { name: lost }))
  }
  if (hasBraces(url)) throw fail(t('debug.errors.resolveUrlVars'))
  // Braces after the path are what they are: "?where={"a":1}".
  const [, path = '', rest = ''] = /^([^?#]*)(.*)$/s.exec(url)!
  const filledPath = fillTemplate(path, (name) => {
    if (!Object.hasOwn(pathValues, name))
      throw requestError('missing_value', t('debug.errors.enterPath', { name }))
    const declared = request.parameters.find((each) => each.in === 'path' && each.name === name)
    const given = pathValues[name]
    const value = isPathFilledLater(context)
      ? given
      : fillTexts(given, (inner) => filledIn(inBraces(inner), context))
    // Without this piece the path would be that of another operation.
    if (value === '') throw requestError('missing_value', t('debug.errors.enterPath', { name }))
    if (isNoPiece(value) && !isAsItIs && path.split('/').includes(`{${name}}`)) {
      throw heldBack('missing_value', t('debug.errors.noPiece', { name, value }))
    }
    return serializeParameter({ ...(declared as Partial<SnippetParameter>), name, in: 'path', value })
      .map(([, text]) => text)
      .join('')
  })
  return filledPath + rest
}

const onServer = (url: string, { baseUrl }: RequestContext): string =>
  fillBraces(url, (name) => (name === 'baseUrl' ? baseUrl : undefined))

/** The parameters of a request, but for those of its path over which somebody has typed an address. */
export function placedParameters(context: RequestContext): Parameter[] {
  const { request, template, baseUrl } = context
  const { parameters, url } = request
  if (!template || !parameters.some((parameter) => parameter.in === 'path')) return parameters
  const address = onServer(filledAddress(url, context), context)
  if (!coversPlaces(address, template, baseUrl)) return parameters
  return parameters.filter((parameter) => parameter.in !== 'path')
}

/** The address with the names in its path encoded, where the host fills them in after a script has run. */
function withOpenPath(context: RequestContext): string {
  const { variables, request } = context
  const { url } = request
  // The host encodes what it fills in: a whole piece of a path is filled in here.
  const isPiece = (name: string) =>
    variables.some(
      (variable) => variable.enabled && variable.name.trim() === name && /[/%{]/.test(variable.value),
    )
  if (!isPathFilledLater(context)) return url
  const [, server = '', path = '', rest = ''] = /^((?:[^/?#]*:)?(?:\/\/)?[^/?#]*)([^?#]*)(.*)$/s.exec(url)!
  return (
    server +
    fillBraces(path, (name, written) => (isPiece(name) ? undefined : encodeURIComponent(written))) +
    rest
  )
}

/** The query as somebody has typed it; undefined where the address has none. */
export const typedQuery = (address: string): string | undefined => /^[^?#]*\?([^#]*)/.exec(address)?.[1]

const nameOf = (pair: string): string =>
  Array.from(new URLSearchParams(`&${pair}`), ([name]) => name)[0] ?? ''

/** A query without the pairs of these names. */
export const queryWithout = (query: string, names: readonly string[]): string =>
  query
    .split('&')
    .filter((pair) => !names.includes(nameOf(pair)))
    .join('&')

/** Encodes what no URL may hold. All else means to its server what it was typed for. */
const encodeIllegal = (query: string): string => query.replace(/[^\x21-\x7e]+|["<>]/g, encodeComponent)

/**
 * The path as somebody has typed it, with what no URL may hold encoded. The parser would resolve "..", and a server that
 * is to be tried with it would never see it.
 */
export const typedPath = (address: string): string =>
  (splitUrl(address)?.path ?? new URL(address).pathname).replace(/[^\x21-\x7e]+|["<>`{}]/g, encodeComponent)

/** The URL with these values in its query, each in place of what stands there under its name. The rest stays as typed. */
export function withQuery(address: string, query: Record<string, unknown>): string {
  const { protocol, host, hash } = new URL(address)
  const added = new URLSearchParams()
  for (const [name, value] of Object.entries(query)) {
    for (const item of Array.isArray(value) ? value : [value]) added.append(name, textOf(item))
  }
  const typed = typedQuery(address)
  const kept = encodeIllegal(queryWithout(typed ?? '', Object.keys(query)))
  const search = [kept, String(added)].filter(Boolean).join('&')
  return `${protocol}//${host}${typedPath(address)}${search || typed === '' ? `?${search}` : ''}${hash}`
}

/** What a value looks like in an address or a header. */
export const textOf = (value: unknown): string =>
  typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '')
