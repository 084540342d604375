import { isJsonLines } from '../../base/media-type'
import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { ownMember } from '../document'
import { numberAsText } from '../exact-json'
import { type ReadReference, readerOf } from '../references/resolve-reference'
import { draftValue, type Use } from './draft-value'
import { eventText, isEventMedia } from './event-text'
import { valueFitter } from './fit-value'
import { jsonLines } from './json-lines'
import { kindReader } from './kinds'
import { isFileType, isSampleFile, needsSample, sampleFile } from './sample-files'
import { isXmlMedia, xmlText } from './xml-text'

export interface Purpose extends Use {
  /** Of the field that will hold the value: texts are made to suit it. */
  name?: string
}

export interface ExampleMaker {
  /** A value that the schema allows, always the same one; nothing where there is no schema. */
  valueFor(schema: unknown, purpose?: Purpose): unknown
  /** The value itself if the schema allows it, else one as like to it as can be. */
  fitted(value: unknown, schema: unknown, purpose?: Purpose): unknown
  /** The documented example of a parameter, a header or a body, fitted to its schema; else one made from that. */
  exampleOf(holder: JsonObject, purpose?: Purpose): unknown
  /**
   * The example of a body: XML, lines of JSON and other texts as they are sent, JSON and forms as values. Of a stream of
   * events one.
   *
   * @param media what the document says of this media type
   */
  bodyOf(media: unknown, mediaType: string, side: Use['side']): unknown
  /** A value as the text that is sent; JSON and forms stay values. */
  asSent(value: unknown, schema: unknown, mediaType: string): unknown
}

/** Makes the values of a document's examples: the same for everybody who asks, and valid. */
export function exampleMaker(document: unknown, read: ReadReference = readerOf(document)): ExampleMaker {
  const kinds = kindReader(document, read)
  const textOfNumber = (value: number) => (isRecord(document) ? numberAsText(value, document) : String(value))
  const fitters = new Map<string, ReturnType<typeof valueFitter>>()

  const maker: ExampleMaker = {
    valueFor(schema, purpose = {}) {
      const { name = '', ...use } = purpose
      return maker.fitted(draftValue(schema, name, kinds, use), schema, purpose)
    },
    fitted(value, schema, { name = '', ...use } = {}) {
      if (value === undefined || schema === undefined) return value
      const key = JSON.stringify(use)
      const fit = fitters.get(key) ?? valueFitter(kinds, use, textOfNumber)
      fitters.set(key, fit)
      return fit(value, schema, name)
    },
    exampleOf(holder, purpose) {
      const documented = documentedExample(holder, read)
      return documented === undefined
        ? maker.valueFor(holder.schema, purpose)
        : maker.fitted(documented.value, holder.schema, purpose)
    },
    bodyOf(written, mediaType, side) {
      const { itemSchema, ...media } = recordOf(read(written))
      const hasLines = isJsonLines(mediaType)
      const isJson = !hasLines && /json/i.test(mediaType)
      const documented = documentedExample(media, read)?.value
      const isFile = isFileType(mediaType)
      // Nothing of a text that is sent as it stands can be held against the schema.
      if (typeof documented === 'string' && !isJson && !isFile) return documented
      const schema = media.schema ?? itemSchema ?? (isFile ? {} : undefined)
      if (hasLines) {
        // The schema may be that of each line, or of all of them as a list.
        const isOfEach = !Array.isArray(maker.valueFor(schema))
        const lines = Array.isArray(documented) && isOfEach ? documented : [documented]
        const values = lines.flatMap((example) => maker.exampleOf({ example, schema }, { side }) ?? [])
        return values.length > 0 ? maker.asSent(values, schema, mediaType) : undefined
      }
      const hasFiles = isFile || /^multipart\//i.test(mediaType)
      const value = withPartTypes(maker.exampleOf({ ...media, schema }, { side, hasFiles }), media.encoding)
      const isText = typeof value === 'string' && documented === undefined
      return isSampleFile(value) || (isText && needsSample(mediaType))
        ? sampleFile({ contentMediaType: mediaType }, '')
        : maker.asSent(value, schema, mediaType)
    },
    asSent(value, schema, mediaType) {
      if (value === undefined) return value
      if (isJsonLines(mediaType)) return jsonLines([value].flat(), mediaType, document)
      if (isXmlMedia(mediaType)) return xmlText(value, schema, read)
      return isEventMedia(mediaType) ? eventText(value) : value
    },
  }
  return maker
}

/** The files of a form, of the kinds that the document names for its parts. */
function withPartTypes(form: unknown, encoding: unknown): unknown {
  if (!isRecord(form) || !isRecord(encoding)) return form
  const typed = (file: unknown, contentMediaType: unknown) =>
    isSampleFile(file) && contentMediaType !== undefined ? sampleFile({ contentMediaType }, '') : file
  return Object.fromEntries(
    Object.entries(form).map(([name, value]) => {
      const { contentType } = recordOf(ownMember(encoding, name))
      return [
        name,
        Array.isArray(value) ? value.map((item) => typed(item, contentType)) : typed(value, contentType),
      ]
    }),
  )
}

/** What a parameter, a header or a media type gives as an example, before its schema is asked. */
export function documentedExample(
  { example, examples }: JsonObject,
  read: ReadReference,
): { value: unknown } | undefined {
  if (example !== undefined) return { value: example }
  for (const written of Object.values(recordOf(examples))) {
    const named = read(written)
    if (!isRecord(named)) return { value: named }
    const member = ['value', 'dataValue'].find((key) => Object.hasOwn(named, key))
    if (member) return { value: named[member] }
    // The text that is sent: for JSON it may be another value than it is for XML.
    const { serializedValue } = named
    if (typeof serializedValue === 'string') return { value: tryJson(serializedValue) ?? serializedValue }
  }
  return undefined
}
