import { isRecord } from '../../base/record'
import { type MediaType, ownMember, type Response } from '../../openapi/document'
import { follow } from '../../openapi/references/resolve-reference'
import { displayValue } from './display-value'
import { preferredMediaEntry } from './media-type'
import { sampleFromSchema } from './sample-from-schema'

interface NamedExample {
  name: string
  label: string
  value: unknown
}

/** The `examples` whose value stands in the document. */
export const namedExamples = (document: unknown, { examples }: MediaType): NamedExample[] =>
  Object.entries(isRecord(examples) ? examples : {}).flatMap(([name, entry]) => {
    const example = follow(entry, document)
    if (!isRecord(example) || example.value === undefined) return []
    const label = typeof example.summary === 'string' ? example.summary : name
    return [{ name, label, value: example.value }]
  })

interface ResponseExample {
  name: string
  label: string
  body: string
}

/** What a response looks like: as documented, else made from its schema. */
export function responseExamples(document: unknown, { content }: Response): ResponseExample[] {
  const [, media = {}] = preferredMediaEntry(content) ?? []
  const only = (value: unknown) => [{ name: 'default', label: '', body: displayValue(value) }]
  if (media.example !== undefined) return only(media.example)
  const named = namedExamples(document, media)
  const schema = media.schema ?? ownMember(media, 'itemSchema')
  if (named.length === 0 && schema !== undefined) return only(sampleFromSchema(schema, document))
  return named.map(({ name, label, value }) => ({ name, label, body: displayValue(value) }))
}
