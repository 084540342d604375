import { parseSpec, type SpecText } from '../parse-spec'
import { commentsIn } from '../text/comments'
import { sameValue } from '../text/same-value'
import { updateSpec } from '../update-spec'
import { holdsBoth, mergeDocuments } from './merge-documents'
import { type MergedTexts, mergeLines } from './merge-lines'

/**
 * Brings what two people have made of a document's text together. Where lines don't tell, because both have added
 * something in one place or a program has written all of them anew, the documents do.
 */
export function mergeTexts(base: string, own: string, other: string): MergedTexts {
  if (own === base) return { text: other, base: other }
  const { both, ...lines } = mergeLines(base, own, other)
  const [was, mine, theirs] = [base, own, other].map(specIn)
  // Half typed: only its lines are known.
  if (!mine || !theirs) return lines
  const isRight = saysBoth(was, mine, theirs, lines)
  if (isRight && lines.other === undefined) return lines
  const text = was && mergeContents(was, mine, theirs, both)
  if (text !== undefined) return { text, base: other }
  return isRight ? lines : { text: own, other, base }
}

/** Whether documents find in merged lines what both have written. */
function saysBoth(was: SpecText | undefined, mine: SpecText, theirs: SpecText, lines: MergedTexts): boolean {
  const text = specIn(lines.text)
  const other = lines.other === undefined ? text : specIn(lines.other)
  if (!was || !text || !other) return text !== undefined && other !== undefined
  const holds = ({ document }: SpecText, chosen?: 'own' | 'other') =>
    holdsBoth(was.document, mine.document, theirs.document, document, chosen)
  return lines.other === undefined ? holds(text) : holds(text, 'own') && holds(other, 'other')
}

const specIn = (text: string): SpecText | undefined => {
  try {
    return parseSpec(text)
  } catch {
    return undefined
  }
}

/**
 * The own changes in the other's text, as far as documents know them.
 *
 * @param lines taken, if they say the same: there all stands as it was written
 */
function mergeContents(was: SpecText, mine: SpecText, theirs: SpecText, lines?: string): string | undefined {
  try {
    const merged = mergeDocuments(was.document, mine.document, theirs.document)
    const spec = lines === undefined ? undefined : specIn(lines)
    if (spec && sameValue(spec.document, merged, false)) return lines
    const text = updateSpec(theirs, merged)
    return [mine, theirs].every((by) => keepsComments(was.text, by.text, text)) ? text : undefined
  } catch {
    // They clash.
    return undefined
  }
}

/** A document knows nothing of comments: those that one of both has written or deleted must have come along. */
function keepsComments(base: string, by: string, text: string): boolean {
  const [was, mine, now] = [base, by, text].map(commentsIn) as [Set<string>, Set<string>, Set<string>]
  return (
    [...mine].every((comment) => was.has(comment) || now.has(comment)) &&
    [...was].every((comment) => mine.has(comment) || !now.has(comment))
  )
}
