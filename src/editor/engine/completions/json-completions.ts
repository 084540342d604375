import type { JsonObject } from '../../../base/record'
import { inferSchemaTypes } from '../schema/kinds'
import { collectProperties } from '../schema/members'
import { lineStartAt } from '../text-lines'
import type { JsonCompletionContext } from './json-context'
import {
  type CompletionProposal,
  documentPreview,
  isChoice,
  type NewKey,
  propertyProposal,
  statedValue,
  valueProposals,
} from './proposal'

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
  const start = lineBefore.trim() === '' || isBegun ? '' : `\n${indent}`
  const end = context.hasTerminatorAfter ? '' : ','
  return collectProperties(context.containerSchemas, root)
    .filter(({ name }) => !context.existingKeys.includes(name))
    .map((property) => {
      const key = JSON.stringify(property.name)
      const filterText = context.insideQuotes ? key : property.name
      if (context.hasColonAfter) return propertyProposal(property, { insertText: start + key }, filterText)
      const { insertText, behindCursor = '', ...rest } = afterNewKey(property.name, property.schema, indent)
      const written = {
        ...rest,
        insertText: `${start}${key}:${insertText}`,
        behindCursor: behindCursor + end,
      }
      return propertyProposal(property, written, filterText)
    })
}

/** What follows a new key, up to where the user goes on. */
function afterNewKey(name: string, schema: JsonObject, indent: string): NewKey {
  if (name === '$ref' || isChoice(schema)) return { insertText: '', asksForChoice: true }
  const stated = statedValue(schema)
  if (stated !== undefined) return { insertText: ` ${written(stated, indent)}` }
  const kinds = inferSchemaTypes(schema)
  if (kinds.includes('object')) return { insertText: ` {\n${indent}  `, behindCursor: `\n${indent}}` }
  if (kinds.includes('array')) return { insertText: ' [', behindCursor: ']' }
  return kinds.includes('string') ? { insertText: ' "', behindCursor: '"' } : { insertText: ' ' }
}

const blanksBefore = (line: string): string => /^[ \t]*/.exec(line)![0]

/** The indentation that a new member takes at the end of `before`. */
function memberIndent(before: string, lineBefore: string): string {
  const blanks = blanksBefore(lineBefore)
  if (lineBefore.lastIndexOf('{') > lineBefore.lastIndexOf('}')) return `${blanks}  `
  if (blanks !== '') return blanks
  const content = before.trimEnd()
  return blanksBefore(content.slice(lineStartAt(content, content.length))) || '  '
}
