/*
 * Turns the place that a JSON completion context describes into proposals. Keys come from the
 * container's schemas, values from the value schemas, and a blank document gets a whole sample.
 * The text around the cursor then decides on line break, indentation, colon and comma. The
 * context's offsets index into the text, so both must belong together.
 */
import type { JsonObject } from '../../../base/record'
import { inferSchemaTypes } from '../schema/kinds'
import { collectProperties } from '../schema/members'
import { lineStartAt } from '../text-lines'
import { valuesInWords } from './document-words'
import type { JsonCompletionContext } from './json-context'
import {
  type CompletionProposal,
  documentPreview,
  firstValue,
  isChoice,
  propertyProposal,
  valueProposals,
} from './proposal'

/**
 * Line breaks within strings are escaped by then, so only the layout's own lines are indented; the
 * first continues the current line.
 */
const written = (value: unknown, indent: string): string =>
  JSON.stringify(value, null, 2).replaceAll('\n', `\n${indent}`)

export function jsonCompletions(
  text: string,
  context: JsonCompletionContext,
  root: JsonObject,
): CompletionProposal[] {
  const { replaceStart } = context
  const lineBefore = text.slice(lineStartAt(text, replaceStart), replaceStart)
  switch (context.kind) {
    case 'none':
      return []
    case 'empty-document':
      return documentPreview(root, context.valueSchemas, (value) => written(value, ''))
    case 'property-key':
      return keyProposals(text, lineBefore, context, root)
    case 'property-value':
    case 'array-item': {
      const indent = blanksBefore(lineBefore)
      // In `[1 2]` with the cursor on the 1, a 2 comes next, so the proposal ends in a comma.
      const isFollowed = !context.hasTerminatorAfter && !context.hasColonAfter
      return valueProposals(context.valueSchemas, root, {
        write: (value) => written(value, indent),
        offersEmptyCollections: true,
      }).map((proposal) => (isFollowed ? { ...proposal, insertText: `${proposal.insertText},` } : proposal))
    }
  }
}

function keyProposals(
  text: string,
  lineBefore: string,
  context: JsonCompletionContext,
  root: JsonObject,
): CompletionProposal[] {
  const indent = memberIndent(text.slice(0, context.replaceStart), lineBefore)
  // Who has begun to write the key has chosen its place.
  const isBegun = context.replaceEnd > context.replaceStart
  // Behind `{"a": 1,` with nothing typed, the key goes to a new line, two spaces in.
  const start = lineBefore.trim() === '' || isBegun ? '' : `\n${indent}`
  const end = context.hasTerminatorAfter ? '' : ','
  return collectProperties(context.containerSchemas, root)
    .filter(({ name }) => !context.existingKeys.includes(name))
    .map((property) => {
      const key = JSON.stringify(property.name)
      // The replaced range includes the opening quote, so the text to match must begin with it
      // too.
      const filterText = context.insideQuotes ? `"${property.name}` : property.name
      // The colon and what follows it stay, so only the key is written.
      if (context.hasColonAfter) return propertyProposal(property, { insertText: start + key }, filterText)
      const stated = firstValue(property.schema)
      const insertText = `${start}${key}:`
      // A choice is left to the list, even if the schema states a default.
      if (stated !== undefined && !isChoice(property.schema)) {
        return propertyProposal(
          property,
          { insertText: `${insertText} ${written(stated, indent)}${end}` },
          filterText,
        )
      }
      // The value is still to be typed, so the comma has to land behind the cursor.
      const thenTypes = startOfValue(property.name, property.schema)
      return propertyProposal(property, { insertText, thenTypes, behindCursor: end || undefined }, filterText)
    })
}

/** What somebody would type behind a new key. */
function startOfValue(name: string, schema: JsonObject): string {
  // The order decides between several kinds: one that may be object or string opens a brace.
  if (valuesInWords.has(name) || isChoice(schema)) return ' '
  const kinds = inferSchemaTypes(schema)
  if (kinds.includes('object')) return ' {\n'
  if (kinds.includes('array')) return ' ['
  return kinds.includes('string') ? ' "' : ' '
}

const blanksBefore = (line: string): string => /^[ \t]*/.exec(line)![0]

/** The indentation that a new member takes at the end of `before`. */
function memberIndent(before: string, lineBefore: string): string {
  const blanks = blanksBefore(lineBefore)
  // A brace still open on this line puts the member one level deeper: `  "a": {` gives four
  // spaces.
  if (lineBefore.lastIndexOf('{') > lineBefore.lastIndexOf('}')) return `${blanks}  `
  if (blanks !== '') return blanks
  const content = before.trimEnd()
  // On a line without blanks the last written line sets the indentation; if that has none either,
  // two spaces do.
  return blanksBefore(content.slice(lineStartAt(content, content.length))) || '  '
}
