import { isRecord } from '../base/record'
import { applyTextChange, type TextChange } from '../base/text-change'
import { compareDocuments } from './document-change'
import { cutDocument } from './document-parts'
import { parseSpec } from './parse-spec'

/** The text to parse, as a change of the one before. Long ones begin with slices of what is inserted. */
export type SpecParserRequest =
  | { slice: string }
  | (TextChange & {
      /** The page has this document already and wants no answer. */
      isKnown?: true
    })

/**
 * What the text changes in the last document that could be parsed, as JSON: the page reads that faster than a copied
 * object. A new document comes in parts first. Null when this text can't be parsed.
 */
export type SpecParserAnswer = { part: string } | string | null

let text = ''
let slices = ''
let document: unknown

const answer = (message: SpecParserAnswer) => self.postMessage(message)

self.onmessage = ({ data }: MessageEvent<SpecParserRequest>) => {
  if ('slice' in data) {
    slices += data.slice
    return
  }
  text = applyTextChange(text, { ...data, inserted: slices + data.inserted })
  slices = ''
  let change: SpecParserAnswer = null
  try {
    const parsed = parseSpec(text).document ?? null
    if (!data.isKnown) {
      const isNew = isRecord(parsed) && !isRecord(document)
      if (isNew) for (const part of cutDocument(parsed)) answer({ part })
      change = JSON.stringify(isNew ? null : compareDocuments(document, parsed))
    }
    document = parsed
  } catch {
    // The editor shows what is wrong with the text.
  }
  if (!data.isKnown) answer(change)
}
