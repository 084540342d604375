/*
 * Turns the operations of an API document into routes that know their answer. `mockRoutes` settles
 * status and override for each operation at once, but makes headers and body only when `answer` is
 * first called for a media type, and keeps them. `refuseUnknownOverrides` checks the keys of the
 * overrides against the finished routes, so it needs them first; both write a key with
 * `formatOperationRef`.
 */
import { METHODS } from 'node:http'
import { isJsonLines } from '../../base/media-type'
import { recordOf } from '../../base/record'
import type { MockOptions } from '../../bridge/services/mock'
import { type DocumentedResponse, documentedResponse, responseWith } from '../../openapi/documented-response'
import { exampleMaker } from '../../openapi/example-value/example-maker'
import { isSampleFile, sampleBytes } from '../../openapi/example-value/sample-files'
import { formatOperationRef } from '../../openapi/operation-ref'
import { bodyTypes } from '../../openapi/reading/body-types'
import { endpointsOf, type PlacedOperation } from '../../openapi/reading/operations'
import { dereference } from '../../openapi/references/resolve-reference'
import { sanitizeHeaderValue } from '../../snippets/serialize-parameter'
import { valueToText } from '../../snippets/text'
import { chosenMedia } from './chosen-media'

export interface MockRoute {
  method: string
  path: string
  status: number
  /** As the document has it. */
  placed: PlacedOperation
  /**
   * Made with the first request for it.
   *
   * @param accept the header in which the caller says what it likes
   */
  answer(accept?: string): MockAnswer
}

export interface MockAnswer {
  media?: string
  body: string | Buffer
  headers: Record<string, string>
}

/** Node refuses requests with other methods before anybody sees them. */
const servedMethods = new Set(METHODS)

/** Of a documented answer what the server itself decides. */
const ownHeaders = /^(?:connection|content-(?:encoding|length|type)|date|keep-alive|transfer-encoding)$/i

/**
 * What the document's operations answer.
 *
 * @param asTyped gives the numbers of a JSON text the digits that the document's text has
 */
export function mockRoutes(
  document: unknown,
  overrides: MockOptions['overrides'] = {},
  asTyped = (json: string) => json,
): MockRoute[] {
  const { bodyOf, exampleOf } = exampleMaker(document)

  function documentedAnswer(
    { contents, headers }: DocumentedResponse,
    media: string | undefined,
  ): MockAnswer {
    // Headers that describe the transfer have to match the bytes really sent. A documented
    // `Content-Encoding: gzip` on a plain body would make clients fail to read it.
    const told = Object.entries(headers)
      .filter(([name]) => !ownHeaders.test(name))
      .flatMap(([name, written]) => {
        const value = exampleOf(recordOf(dereference(written, document)), { name, side: 'answer' })
        return value === undefined || value === null ? [] : [[name, headerText(value)] as const]
      })
    const answer = { headers: Object.fromEntries(told) }
    // No media type means no content, as with a 204: the body is empty and `media` stays unset.
    if (media === undefined) return { ...answer, body: '' }
    const type = media.includes('*') ? 'application/json' : media
    return { ...answer, media: type, body: bodyText(bodyOf(contents[media], type, 'answer'), type, asTyped) }
  }

  const routes: MockRoute[] = []
  for (const placed of endpointsOf(document)) {
    const { path, method: name, operation } = placed
    const method = name.toUpperCase()
    if (!servedMethods.has(method)) continue
    const key = formatOperationRef(method, path)
    // `hasOwn` keeps names that objects inherit from passing for an override.
    const override = Object.hasOwn(overrides, key) ? overrides[key] : undefined
    const { status, body, media = 'application/json' } = override ?? {}
    // From 3.1 on an operation need not say what it answers.
    const usual = documentedResponse(operation, document, true) ?? { status: 200, contents: {}, headers: {} }
    // A status that the document lacks can be played as well; it then has neither headers nor
    // content.
    const response =
      status === undefined || status === usual.status
        ? usual
        : (responseWith(operation, document, status) ?? { status, contents: {}, headers: {} })
    // One answer for each chosen media type, with undefined for none. Callers get the same object
    // again, so they must not change it.
    const made = new Map<string | undefined, MockAnswer>()
    routes.push({
      method,
      path,
      status: response.status,
      placed,
      answer(accept) {
        const chosen = chosenMedia(bodyTypes(response.contents), accept)
        const answer = made.get(chosen) ?? documentedAnswer(response, chosen)
        made.set(chosen, answer)
        // A played body replaces body and media type in a copy, while the documented headers stay.
        // An override with only a status gets the documented answer of that status.
        return body === undefined ? answer : { ...answer, body, media }
      },
    })
  }
  return routes
}

const headerText = (value: unknown): string => sanitizeHeaderValue([value].flat().map(valueToText).join(', '))

/** Whoever plays a failure must not take the usual answer for it. */
export function refuseUnknownOverrides(
  overrides: MockOptions['overrides'] = {},
  routes: readonly MockRoute[],
): void {
  const known = new Set(routes.map(({ method, path }) => formatOperationRef(method, path)))
  const unknown = Object.keys(overrides).find((key) => !known.has(key))
  if (unknown === undefined) return
  // Keys must match exactly. This looser comparison only serves the hint: "get /pets" is refused,
  // but "GET /pets" is offered.
  const meant = [...known].find((key) => key.toLowerCase() === unknown.trim().toLowerCase())
  const hint = meant
    ? `Write it as "${meant}".`
    : 'It is written as "METHOD /path", with the path of the document.'
  throw new Error(`This mock has no operation "${unknown}" whose answer could be changed. ${hint}`)
}

function bodyText(value: unknown, media: string, asTyped: (json: string) => string): string | Buffer {
  if (value === undefined) return ''
  if (isSampleFile(value)) return Buffer.from(sampleBytes(media))
  // Text in JSON needs its quotes, so "cat" is sent with them as JSON and without them as
  // text/plain. JSON Lines that come as a text are complete already.
  if (typeof value === 'string' && (isJsonLines(media) || !/json/i.test(media))) return value
  return asTyped(JSON.stringify(value))
}
