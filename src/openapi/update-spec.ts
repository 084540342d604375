import { readSpec, rememberSpec, type SpecText } from './parse-spec'
import { holdsChange } from './text/holds-change'
import { readNotation } from './text/notation'
import { onlyByHand } from './text/only-by-hand'
import { sameValue } from './text/same-value'
import { updateText } from './text/update-text'
import { assertTree } from './tree-limits'

/**
 * Writes a changed document back into its text, touching only what differs: for edits that reach many places, such as
 * a moved operation with all references to it. The document is read-only from then on, like one from `parseSpecCached`.
 */
export function updateSpecText(text: string, document: unknown): string {
  const spec = readSpec(text)
  assertTree(document, text.length, spec.document)
  return updateSpec(spec, document)
}

const quicklyRead = 1_000_000

export function updateSpec(spec: SpecText, document: unknown): string {
  if (sameValue(spec.document, document)) return spec.text
  const text = updateText(spec.text, spec.document, document)
  // Unlike JSON, YAML has corners that only its parser knows. Reading the new text is what everyone does next anyway.
  const isConfirmed =
    text.length > quicklyRead && (readNotation(spec.text).json || holdsChange(text, spec.document, document))
  if (isConfirmed) rememberSpec({ text, document })
  else if (!sameValue(readSpec(text).document, document, false)) throw onlyByHand()
  return text
}
