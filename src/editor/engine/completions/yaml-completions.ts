/*
 * Turns the place of the cursor in a YAML text into proposals with ready-made text. The kind of
 * place decides whether keys, values or both are offered: keys come from the properties of the
 * schemas there, values from `valueProposals` with a writer that suits the spot. Indentation,
 * quotes and brackets are settled here, so the text can go in exactly as it is.
 */
import type { JsonObject } from '../../../base/record'
import { inferSchemaTypes } from '../schema/kinds'
import { accepting, collectProperties } from '../schema/members'
import { valuesInWords } from './document-words'
import {
  type CompletionProposal,
  documentPreview,
  firstValue,
  isChoice,
  type NewKey,
  propertyProposal,
  valueProposals,
} from './proposal'
import type { YamlCompletionContext } from './yaml-context'
import { inQuotes, yamlBlock, yamlFlow, yamlQuoted, yamlScalar } from './yaml-text'

/** `step` is what one level of the document's indentation takes. */
export function yamlCompletions(
  context: YamlCompletionContext,
  root: JsonObject,
  step = 2,
): CompletionProposal[] {
  const deeper = ' '.repeat(context.indent + step)
  switch (context.kind) {
    case 'text':
      return []
    case 'empty-document':
      return documentPreview(root, context.containerSchemas, (value) => yamlBlock(value, ''))
    case 'key':
      return keyProposals(context.containerSchemas, context, root, deeper)
    case 'value':
      return valuesAt(context, root, (value) => `\n${yamlBlock(value, deeper)}`)
    case 'sequence-item': {
      // An item may be a whole value or begin with the first key of an object. Inside quotes no
      // key can start, so only values are left.
      const objects = context.quote ? [] : accepting(context.valueSchemas, 'object')
      const keys = keyProposals(objects, context, root, deeper)
      // The first line follows the dash and loses its indentation; the further lines keep theirs,
      // which lines them up with it.
      const values = valuesAt(context, root, (value) =>
        yamlBlock(value, ' '.repeat(context.indent)).trimStart(),
      )
      const proposals = [...keys, ...values]
      // Without a dash on the line each proposal brings its own: `id` becomes `- id:`.
      if (context.inSequenceItem) return proposals
      return proposals.map((proposal) => ({ ...proposal, insertText: `- ${proposal.insertText}` }))
    }
  }
}

function keyProposals(
  schemas: JsonObject[],
  context: YamlCompletionContext,
  root: JsonObject,
  deeper: string,
): CompletionProposal[] {
  return collectProperties(schemas, root)
    .filter(({ name }) => !context.existingKeys.has(name))
    .map((property) => {
      const { name } = property
      const { codeQuote } = context
      // Without quotes YAML would read a key such as 200 as a number.
      const key = /^[1-5]\d\d$/.test(name) ? codeQuote + name + codeQuote : yamlScalar(name)
      const filterText = context.isQuotedKey ? context.prefix[0] + name : name
      // The colon and the value stay, so only the name is exchanged: `open: true` becomes `size:
      // true`.
      if (context.hasColonAfter) return propertyProposal(property, { insertText: key }, filterText)
      const { insertText, ...rest } = afterNewKey(name, property.schema, context, deeper)
      return propertyProposal(property, { ...rest, insertText: `${key}:${insertText}` }, filterText)
    })
}

/** What follows a new key, up to where the user goes on. */
function afterNewKey(
  name: string,
  schema: JsonObject,
  context: YamlCompletionContext,
  deeper: string,
): NewKey {
  const kinds = inferSchemaTypes(schema)
  if (valuesInWords.has(name) || isChoice(schema)) return { insertText: '', thenTypes: ' ' }
  // Objects and lists end here when between brackets, so the line breaks below are for block style
  // only.
  if (context.inFlow) {
    if (kinds.includes('object')) return { insertText: '', thenTypes: ' {' }
    if (kinds.includes('array')) return { insertText: '', thenTypes: ' [' }
  }
  if (kinds.includes('object')) return { insertText: `\n${deeper}` }
  // For a key at the margin and a step of 2 this gives `goods:`, then a dash two spaces deep on
  // the next line.
  if (kinds.includes('array')) return { insertText: `\n${deeper}-`, thenTypes: ' ' }
  const stated = firstValue(schema)
  return { insertText: stated === undefined ? ' ' : ` ${yamlScalar(stated)}` }
}

function valuesAt(
  context: YamlCompletionContext,
  root: JsonObject,
  block: (value: object) => string,
): CompletionProposal[] {
  const proposals = valueProposals(context.valueSchemas, root, {
    write(value) {
      if (context.quote) return typeof value === 'string' ? yamlQuoted(value, context.quote) : undefined
      // Null and empty objects or lists have no lines to lay out and are written like scalars.
      const isFilled = typeof value === 'object' && value !== null && Object.keys(value).length > 0
      if (!isFilled) return inQuotes(yamlScalar(value), context.textQuote)
      return context.inFlow ? yamlFlow(value) : block(value)
    },
    name: context.quote && String,
    offersEmptyCollections: false,
  })
  // Whoever types "#" without a quote before it writes a comment, like it or not.
  return proposals.map((proposal) => ({ ...proposal, filterText: proposal.filterText.replace(/^["']#/, '') }))
}
