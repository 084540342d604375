import type { JsonObject } from '../../../base/record'
import { has } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import { collectProperties } from '../schema/members'
import { givenValue, sampleFromSchema } from '../schema/sample'
import { lineStartAt } from '../text-lines'
import type { JsonCompletionContext } from './json-context'
import { type CompletionProposal, documentPreview, propertyProposal, valueProposals } from './proposal'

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
        offersSample: (schema) =>
          inferSchemaTypes(schema).includes('string') &&
          has(schema, 'format') &&
          !has(schema, 'const') &&
          !has(schema, 'enum'),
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
  const start = lineBefore.trim() === '' || context.hasColonAfter ? '' : `\n${indent}`
  const end = context.hasTerminatorAfter ? '' : ','
  return collectProperties(context.containerSchemas, root)
    .filter(({ name }) => !context.existingKeys.includes(name))
    .map((property) => {
      const key = JSON.stringify(property.name)
      const value = context.hasColonAfter
        ? ''
        : `: ${written(firstValue(property.schema, root), indent)}${end}`
      return propertyProposal(property, start + key + value, context.insideQuotes ? key : property.name)
    })
}

/** What a new key starts with as its value. */
function firstValue(schema: JsonObject, root: JsonObject): unknown {
  const given = givenValue(schema)
  if (given !== undefined) return given
  switch (inferSchemaTypes(schema)[0]) {
    case 'object':
      return {}
    case 'array':
      return []
    case 'number':
    case 'integer':
      return 0
    case 'boolean':
      return false
    case 'null':
      return null
    default:
      return has(schema, 'format') ? (sampleFromSchema(schema, root) ?? '') : ''
  }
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
