import { applyTextChange, type TextChange } from '../base/text-change'
import { compareDocuments } from './document-change'
import { parseSpec } from './parse-spec'

/** The text to parse, as a change of the one before. */
export interface SpecParserRequest extends TextChange {
  /** The page has this document already and wants no answer. */
  isKnown?: true
}

/**
 * What the text changes in the last document that could be parsed, as JSON: the page reads that faster than a copied
 * object. Null when this text can't be parsed.
 */
export type SpecParserAnswer = string | null

let text = ''
let document: unknown

self.onmessage = ({ data }: MessageEvent<SpecParserRequest>) => {
  text = applyTextChange(text, data)
  let answer: SpecParserAnswer = null
  try {
    const parsed = parseSpec(text).document ?? null
    if (!data.isKnown) answer = JSON.stringify(compareDocuments(document, parsed))
    document = parsed
  } catch {
    // The editor shows what is wrong with the text.
  }
  if (!data.isKnown) self.postMessage(answer)
}
