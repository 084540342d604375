/*
 * Turns a response's media type into texts to display. What the document states wins: first the
 * single `example`, then the named `examples`, and only without either a body made from the
 * schema. Named examples are resolved one by one, and documented values go through the same
 * conversion for display.
 */
import { isRecord, textOf } from '../../base/record'
import { type MediaType, ownMember, type Response } from '../../openapi/document'
import { documentedExample, exampleMaker } from '../../openapi/example-value/example-maker'
import { usualMedia } from '../../openapi/reading/body-types'
import { follow, readerOf } from '../../openapi/references/resolve-reference'
import { displayValue } from './display-value'

export interface NamedExample {
  name: string
  label: string
  description?: string
  value: unknown
}

/** The `examples` whose value stands in the document. */
export const namedExamples = (document: unknown, { examples }: MediaType): NamedExample[] =>
  Object.entries(isRecord(examples) ? examples : {}).flatMap(([name, entry]) => {
    const example = follow(entry, document)
    // Wrapped as a map of one, so each entry is judged alone. The result holds the value, so a
    // documented 0 or false still counts as found.
    const found = isRecord(example) && documentedExample({ examples: { example } }, readerOf(document))
    if (!found) return []
    const description = textOf(example.description)
    const label = textOf(example.summary) || name
    return [{ name, label, ...(description && { description }), value: found.value }]
  })

interface ResponseExample {
  name: string
  label: string
  body: string
}

/** What a response looks like: as documented, else made from its schema. */
export function responseExamples(document: unknown, { content }: Response): ResponseExample[] {
  const [type = '', media = {}] = usualMedia(content, document) ?? []
  const schema = media.schema ?? ownMember(media, 'itemSchema')
  const maker = exampleMaker(document)
  const asSent = (value: unknown) =>
    displayValue(typeof value === 'object' ? maker.asSent(value, schema, type) : value)
  const only = (value: unknown) => [{ name: 'default', label: '', body: asSent(value) }]
  if (media.example !== undefined) return only(media.example)
  const named = namedExamples(document, media)
  // With neither names nor a schema this gives an empty list, as for a response without content.
  if (named.length > 0 || schema === undefined)
    return named.map(({ name, label, value }) => ({ name, label, body: asSent(value) }))
  const isThere = follow(schema, document) !== undefined
  return only(isThere ? maker.bodyOf(media, type, 'answer') : null)
}
