import type { OpenApiDocument } from '../document'
import { parseSpec } from '../parse-spec'
import { readNotation } from '../text/notation'
import { sameValue } from '../text/same-value'
import { updateSpec } from '../update-spec'
import { mergeDocuments } from './merge-documents'
import { type MergedTexts, mergeLines } from './merge-lines'

/**
 * Brings what two people have made of a document's text together. Where lines don't tell, because both have added
 * something in one place or a program has written all of them anew, the documents do.
 */
export function mergeTexts(base: string, own: string, other: string): MergedTexts {
  if (own === base) return { text: other, base: other }
  const { both, ...lines } = mergeLines(base, own, other)
  const results = [lines.text, lines.other ?? lines.text]
  const isBroken = !results.every(canBeRead) && canBeRead(own) && canBeRead(other)
  const isMisled = lines.other === undefined && !isBroken && !saysBoth(base, own, other, lines.text)
  if (lines.other === undefined && !isBroken && !isMisled) return lines
  const text = mergeContents(base, own, other, both)
  if (text !== undefined) return { text, base: other }
  return isBroken || isMisled ? { text: own, other, base } : lines
}

/**
 * Whether a text says what both have changed. Endpoints read alike, and lines alone may put a change into the neighbour of
 * the one that was meant, or the same member into an object twice.
 */
function saysBoth(base: string, own: string, other: string, text: string): boolean {
  const documents = [base, own, other, text].map(documentIn)
  const [was, mine, theirs, merged] = documents
  // Half typed: only its lines are known.
  if (!was || !mine || !theirs || !merged) return true
  try {
    return sameValue(mergeDocuments(was, mine, theirs), merged, false)
  } catch {
    // Both have changed one text, in different lines; in JSON each text has only one.
    return !readNotation(own).json
  }
}

const documentIn = (text: string): OpenApiDocument | undefined => {
  try {
    return parseSpec(text).document as OpenApiDocument
  } catch {
    return undefined
  }
}

const canBeRead = (text: string) => {
  try {
    parseSpec(text)
    return true
  } catch {
    return false
  }
}

/**
 * The own changes in the other's text, as far as documents know them.
 *
 * @param lines taken, if they say the same: there all stands as it was written
 */
function mergeContents(base: string, own: string, other: string, lines?: string): string | undefined {
  try {
    const [was, mine, theirs] = [base, own, other].map(parseSpec)
    const merged = mergeDocuments(was!.document, mine!.document, theirs!.document)
    if (lines !== undefined && canBeRead(lines) && sameValue(parseSpec(lines).document, merged, false))
      return lines
    const text = updateSpec(theirs!, merged)
    return keepsComments(base, own, text) ? text : undefined
  } catch {
    // They clash, or one of them can't be read while it is typed.
    return undefined
  }
}

/** A document knows nothing of comments: those that were written or deleted here must have come along. */
function keepsComments(base: string, own: string, text: string): boolean {
  if (readNotation(own).json) return true
  const [was, mine, now] = [base, own, text].map(commentsIn) as [Set<string>, Set<string>, Set<string>]
  return (
    [...mine].every((comment) => was.has(comment) || now.has(comment)) &&
    [...was].every((comment) => mine.has(comment) || !now.has(comment))
  )
}

const commentsIn = (text: string): Set<string> =>
  new Set((text.match(/(?<!\S)#.*/g) ?? []).map((comment) => comment.trimEnd()))
