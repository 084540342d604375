import { METHODS } from 'node:http'
import { isRecord } from '../../base/record'
import type { MockOptions } from '../../bridge/services/mock'
import { documentedResponse, isStreamedMedia } from '../../openapi/documented-response'
import { formatOperationRef } from '../../openapi/operation-ref'
import { operationsOf } from '../../openapi/operations-of'
import { readerOf } from '../../openapi/references/resolve-reference'
import { exampleOf } from '../../snippets/example'
import { chosenMedia } from './chosen-media'
import { valueFitter } from './fit-value'
import { xmlText } from './xml-text'

export interface MockRoute {
  method: string
  path: string
  status: number
  /**
   * Made with the first request for it.
   *
   * @param accept the header in which the caller says what it likes
   */
  answer(accept?: string): MockAnswer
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
  const read = readerOf(document)
  const fit = valueFitter(read)

  function documentedAnswer(content: unknown, media: string): MockAnswer {
    const described = read(content)
    const { itemSchema, ...rest } = isRecord(described) ? described : {}
    // Of a stream one event is enough.
    const holder = { schema: itemSchema, ...rest }
    const type = media.includes('*') ? 'application/json' : media
    const value = fit(exampleOf(holder, read), holder.schema)
    return { media: type, body: bodyText(value, type, () => xmlText(value, holder.schema, read)) }
  }

  const routes: MockRoute[] = []
  for (const { path, method: name, operation } of operationsOf(document)) {
    const method = name.toUpperCase()
    if (!path.startsWith('/') || !servedMethods.has(method)) continue
    // From 3.1 on an operation need not say what it answers.
    const response = documentedResponse(operation, document, true) ?? { status: 200, contents: {} }
    const key = formatOperationRef(method, path)
    const override = Object.hasOwn(overrides, key) ? overrides[key] : undefined
    const { body, media = 'application/json' } = override ?? {}
    const made = new Map<string, MockAnswer>()
    routes.push({
      method,
      path,
      status: override?.status ?? response.status,
      answer(accept) {
        if (body !== undefined) return { body, media }
        const chosen = chosenMedia(Object.keys(response.contents), accept)
        if (chosen === undefined) return noBody
        const answer = made.get(chosen) ?? documentedAnswer(response.contents[chosen], chosen)
        made.set(chosen, answer)
        return answer
      },
    })
  }
  return routes
}

/** Whoever plays a failure must not take the usual answer for it. */
export function refuseUnknownOverrides(
  overrides: MockOptions['overrides'] = {},
  routes: readonly MockRoute[],
): void {
  const known = new Set(routes.map(({ method, path }) => formatOperationRef(method, path)))
  const unknown = Object.keys(overrides).find((key) => !known.has(key))
  if (unknown === undefined) return
  const meant = [...known].find((key) => key.toLowerCase() === unknown.trim().toLowerCase())
  const hint = meant
    ? `Write it as "${meant}".`
    : 'It is written as "METHOD /path", with the path of the document.'
  throw new Error(`This mock has no operation "${unknown}" whose answer could be changed. ${hint}`)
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
