/*
 * Makes one request body out of the bodies of all requests that share an operation. Each body is
 * read into a media type, a schema and an example; then the samples of a media type are merged
 * into one entry. Text can turn out to be JSON, a form or multipart, and all forms end in the same
 * reader. Examples pass through publicExample or publicMarkup on their way into the document.
 */
import { mediaTypeOf } from '../../base/media-type'
import { isRecord, type JsonObject } from '../../base/record'
import { isSecretValue } from '../../base/secret-name'
import { uniqueName } from '../../base/unique-name'
import type { Example, MediaType, RequestBody } from '../document'
import { asReference } from '../secrets/stand-in'
import { publicMarkup } from '../secrets/text'
import { publicExample } from '../secrets/value'
import { joinUrl } from '../server-url'
import { expandVariables } from './expand-variables'
import { formFieldsIn, formType } from './form-in-text'
import { groupBy } from './group-by'
import { type HoldsPlace, mergeSchemas, schemaOf, schemaOfTexts, typedValue } from './infer-schema'
import type { PlacedRequest } from './placed-request'
import { readLooseJson } from './read-json'
import type { SourceBody, SourceFormField } from './source-api'
import type { Warnings } from './warnings'

const multipart = 'multipart/form-data'
const file = { contentMediaType: 'application/octet-stream' }

/** One way to fill a body of a media type. */
export interface Sample {
  label: string
  mediaType: string
  schema: JsonObject
  /** Absent when there is nothing to show, as for a file. */
  example?: unknown
}

/** The bodies of all requests of an operation. */
export function bodyOf(
  group: readonly PlacedRequest[],
  variables: ReadonlyMap<string, string>,
  warnings: Warnings,
): { requestBody?: RequestBody; extensions?: JsonObject } {
  const samples = group.flatMap(({ label, body, headers }) => {
    if (!body) return []
    // The first content type header that isn't disabled counts. It is expanded before use, because
    // the media type decides how the text is read.
    const declared = headers.find(({ name, disabled }) => /^content-type$/i.test(name) && !disabled)?.value
    const read = readBody(body, expandVariables(declared ?? '', variables))
    if (read.hasFile) warnings.add('Files are not part of a document and have to be chosen again', label)
    return [{ label, mediaType: read.mediaType, schema: read.schema, example: read.example }]
  })
  // Without any body the operation gets neither a request body nor an extension.
  if (samples.length === 0) return {}
  return { requestBody: { content: contentOf(samples) }, extensions: graphqlOf(group) }
}

/** Samples by media type, each under the name of its request where there are several. */
export function contentOf(samples: readonly Sample[]): Record<string, MediaType> {
  const content: Record<string, MediaType> = {}
  for (const [mediaType, uses] of groupBy(samples, (sample) => sample.mediaType)) {
    // A file adds its schema to the merge but has no example. One example stands alone, while
    // several need names.
    const shown = uses.filter(({ example }) => example !== undefined)
    content[mediaType] = {
      schema: uses.map(({ schema }) => schema).reduce(mergeSchemas),
      ...(shown.length === 1 && { example: shown[0]!.example }),
      ...(shown.length > 1 && { examples: namedExamples(shown) }),
    }
  }
  return content
}

function namedExamples(samples: readonly Sample[]): Record<string, Example> {
  const examples = new Map<string, Example>()
  for (const { label, example } of samples) {
    // "Add pet (new)" becomes "Add_pet_new"; a label without any usable sign becomes "example".
    // The summary keeps the label as it was.
    const wanted = label.replace(/[^\w.-]+/g, '_').replace(/^_+|_+$/g, '') || 'example'
    // Two requests with the same label would overwrite each other without a unique name.
    examples.set(
      uniqueName(wanted, (name) => examples.has(name)),
      { summary: label, value: example },
    )
  }
  return Object.fromEntries(examples)
}

interface ReadBody extends Omit<Sample, 'label'> {
  hasFile?: boolean
}

function readBody(body: SourceBody, declared: string): ReadBody {
  const stated = mediaTypeOf(declared)
  switch (body.kind) {
    case 'file': {
      // A form type that only the body itself names doesn't count for a file. One that the header
      // states does.
      const said = body.mediaType === formType ? '' : body.mediaType
      return { mediaType: stated || said || 'application/octet-stream', schema: {}, hasFile: true }
    }
    case 'graphql': {
      // Kind and text are taken out so that neither ends up in the JSON that is shown.
      const { kind, text, ...content } = body
      return sampleOf('application/json', content)
    }
    case 'form':
      return readForm(body.mediaType, body.fields)
    case 'text': {
      const { text } = body
      const json = readLooseJson(text)
      // A bare number or a quoted word is JSON as well, but only an object or a list is enough to
      // call a text JSON when no header says so.
      const isStructure = isRecord(json?.value) || Array.isArray(json?.value)
      // The header comes first, then the look of the text, then what the body says of itself.
      const mediaType = stated || (isStructure ? 'application/json' : body.mediaType) || 'text/plain'
      if (json && mediaType.includes('json')) return sampleOf(mediaType, json.value, json.holdsPlace)
      // A curl command that says nothing sends everything as a form, and people send JSON all the same.
      if (json && isStructure && mediaType === formType)
        return sampleOf('application/json', json.value, json.holdsPlace)
      // A form text that can't be read as fields falls through to the plain string below, as does
      // a multipart text without a boundary.
      const fields = mediaType === formType ? formFieldsIn(text) : undefined
      if (fields) return readForm(formType, fields)
      const parts = mediaType === multipart ? readParts(text, declared) : undefined
      if (parts) return readForm(multipart, parts)
      // When only the body claimed to be a form and no fields were found, the claim is dropped for
      // plain text. A type stated by the header stays.
      const isOnlySaid = mediaType === formType && !stated
      return {
        mediaType: isOnlySaid ? 'text/plain' : mediaType,
        schema: { type: 'string' },
        example: publicMarkup(text),
      }
    }
  }
}

const sampleOf = (mediaType: string, value: unknown, holdsPlace?: HoldsPlace): ReadBody => ({
  mediaType,
  schema: schemaOf(value, holdsPlace),
  example: publicExample(value, asReference),
})

function readForm(mediaType: string, fields: readonly SourceFormField[]): ReadBody {
  const values = new Map<string, unknown[]>()
  const properties = new Map<string, JsonObject>()
  // Fields without a name are left out, as they would have no key in the schema.
  for (const { name, value, description, disabled, isFile } of fields.filter((field) => field.name)) {
    // A secret value skips the typing and keeps the form it was given in.
    const typed = isSecretValue(name, value) ? value : typedValue(value)
    const schema = { ...(isFile ? file : schemaOfTexts([typed])), ...(description && { description }) }
    // A name that comes again makes the field a list. The second use wraps the known schema as
    // items, and a third is merged into those items rather than wrapped once more.
    const known = properties.get(name)
    properties.set(name, known ? { type: 'array', items: mergeSchemas(itemOf(known), schema) } : schema)
    // Disabled fields are still described by the schema but are missing from the example, and so
    // are files.
    if (!isFile && !disabled) values.set(name, [...(values.get(name) ?? []), typed])
  }
  // One value stands by itself, several become a list: tag=a and tag=b give ["a", "b"].
  const example = Object.fromEntries([...values].map(([name, all]) => [name, all.length > 1 ? all : all[0]]))
  return {
    mediaType,
    schema: { type: 'object', properties: Object.fromEntries(properties) },
    ...(values.size > 0 && { example: publicExample(example, asReference) }),
    hasFile: fields.some(({ isFile }) => isFile),
  }
}

const itemOf = (schema: JsonObject): JsonObject => (isRecord(schema.items) ? schema.items : schema)

/** The fields of a multipart text, as browsers copy it. */
function readParts(text: string, mediaType: string): SourceFormField[] | undefined {
  // The boundary is looked for in the whole header, with or without quotes. Without one the text
  // can't be split.
  const boundary = /boundary=(?:"([^"]+)"|([^\s;]+))/i.exec(mediaType)
  if (!boundary) return undefined
  // What stands before the first mark and after the last is no field, so both ends are cut off.
  return text
    .split(`--${boundary[1] ?? boundary[2]}`)
    .slice(1, -1)
    .flatMap((part) => {
      // A blank line parts the head from the value, and the line break before the next mark isn't
      // part of the value. A part of another shape has an empty head and is skipped for want of a
      // name.
      const [, head = '', value = ''] = /^\r?\n([\s\S]*?)\r?\n\r?\n([\s\S]*?)\r?\n?$/.exec(part) ?? []
      // The word boundary keeps filename="a.png" from being taken for the name.
      const name = /\bname="([^"]*)"/i.exec(head)?.[1]
      return name === undefined ? [] : [{ name, value, isFile: /\bfilename=/i.test(head) }]
    })
}

/** Lets the request open as what it is. JSON over HTTP does where others share its place, or scripts belong to it. */
function graphqlOf(group: readonly PlacedRequest[]): JsonObject | undefined {
  // The cast relies on groups having at least one request.
  const [request] = group as [PlacedRequest]
  if (request.body?.kind !== 'graphql') return undefined
  if (group.some(({ body, scripts }) => body?.kind !== 'graphql' || scripts)) return undefined
  const { kind, text, ...content } = request.body
  const { server, path } = request.address
  const endpoint = server?.url ? joinUrl(server.url, path) : path
  return { 'x-graphql': { endpoint, ...(publicExample(content, asReference) as JsonObject) } }
}
