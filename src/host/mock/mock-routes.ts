import { METHODS } from 'node:http'
import { isRecord } from '../../base/record'
import type { MockOptions } from '../../bridge/services/mock'
import {
  type DocumentedResponse,
  documentedResponse,
  isStreamedMedia,
} from '../../openapi/documented-response'
import { formatOperationRef } from '../../openapi/operation-ref'
import { operationsOf } from '../../openapi/operations-of'
import { exampleOf } from '../../snippets/example'
import { RefResolver } from '../../snippets/ref-resolver'
import { valueFitter } from './fit-value'
import { xmlText } from './xml-text'

export interface MockRoute {
  method: string
  path: string
  status: number
  /** Made with the first request. */
  answer(): MockAnswer
}

export interface MockAnswer {
  media?: string
  body: string
}

/** Node refuses requests with other methods before anybody sees them. */
const servedMethods = new Set(METHODS)
const noBody: MockAnswer = { body: '' }

/** What the document's operations answer. */
export function mockRoutes(document: unknown, overrides: MockOptions['overrides'] = {}): MockRoute[] {
  const resolver = new RefResolver(document, true)
  const fit = valueFitter(resolver)

  function documentedAnswer({ media, content }: DocumentedResponse): MockAnswer {
    if (media === undefined) return noBody
    const described = resolver.deref(content)
    const { itemSchema, ...rest } = isRecord(described) ? described : {}
    // Of a stream one event is enough.
    const holder = { schema: itemSchema, ...rest }
    const type = media.includes('*') ? 'application/json' : media
    const value = fit(exampleOf(holder, resolver), holder.schema)
    return { media: type, body: bodyText(value, type, () => xmlText(value, holder.schema, resolver)) }
  }

  const routes: MockRoute[] = []
  for (const { path, method: name, operation } of operationsOf(document)) {
    const method = name.toUpperCase()
    const response = documentedResponse(operation, document)
    if (!path.startsWith('/') || !response || !servedMethods.has(method)) continue
    const key = formatOperationRef(method, path)
    const override = Object.hasOwn(overrides, key) ? overrides[key] : undefined
    const { body, media } = override ?? {}
    const make =
      body === undefined
        ? () => documentedAnswer(response)
        : () => ({ body, media: media ?? 'application/json' })
    let made: MockAnswer | undefined
    routes.push({
      method,
      path,
      status: override?.status ?? response.status,
      answer: () => {
        made ??= make()
        return made
      },
    })
  }
  return routes
}

function bodyText(value: unknown, media: string, asXml: () => string): string {
  if (value === undefined) return ''
  // Bytes of a file, which no example can hold.
  if (isRecord(value) && value.__file) return ''
  if (typeof value === 'string' && !/json/i.test(media)) return value
  if (/[/+]xml/i.test(media)) return asXml()
  const text = JSON.stringify(value)
  if (!isStreamedMedia(media)) return text
  if (/event-stream/i.test(media)) return `data: ${text}\n\n`
  return `${/json-seq/i.test(media) ? '\u001e' : ''}${text}\n`
}
