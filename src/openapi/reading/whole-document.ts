import { isRecord } from '../../base/record'
import { atOnce, type Steps } from '../../base/steps'
import type { OpenApiDocument } from '../document'
import { readSpec, rememberSource, textOfSpec } from '../parse-spec'
import { upgradeFrom20 } from '../upgrade/from-20-to-30'
import { versionAsWritten } from '../version-text'
import { joinFiles } from './join-files'
import type { ReferredFiles } from './other-files'

interface Reading {
  files: ReferredFiles | undefined
  whole: OpenApiDocument
}

/** By the document as it is written. Whoever has only its text finds here what was read with its files. */
const readings = new WeakMap<OpenApiDocument, Reading>()

/**
 * What a document says, for all who edit nothing: with its other files, and in the terms of version 3, since 2.0 speaks of
 * bodies, servers and ways to sign in elsewhere. Where there is nothing to change it is the same object.
 *
 * @param files the last known ones where they are not given
 */
export function* readWhole(document: OpenApiDocument, files?: ReferredFiles): Steps<OpenApiDocument> {
  const known = readings.get(document)
  if (known && (!files || files === known.files)) return known.whole
  const joined = files ? joinFiles(document, files) : document
  const whole = rememberSource(yield* upgradeFrom20(withVersionText(joined, document)), document)
  readings.set(document, { files, whole }).set(whole, { files, whole })
  return whole
}

function withVersionText(document: OpenApiDocument, source: OpenApiDocument): OpenApiDocument {
  const { info } = document
  const version: unknown = info?.version
  if (typeof version !== 'number') return document
  const text = versionAsWritten(version, textOfSpec(source) ?? '')
  return { ...document, info: { ...info, version: text } }
}

/** The same for who can't wait; a document that somebody else has read before is there at once. */
export const wholeOf = (document: OpenApiDocument): OpenApiDocument => atOnce(readWhole(document))

/** A document on its way to where only its text is known. */
export interface DocumentText {
  text: string
  /** That it refers to. */
  files?: ReferredFiles | undefined
}

/** What it says there. Fails for a text that can't be read. */
export function wholeOfText({ text, files }: DocumentText): OpenApiDocument {
  const { document } = readSpec(text)
  if (!isRecord(document)) throw new Error('The document is not a valid OpenAPI specification.')
  return atOnce(readWhole(document, files))
}
