import type { JsonObject } from '../../../base/record'
import { inferSchemaTypes } from '../schema/kinds'
import { accepting, collectProperties } from '../schema/members'
import {
  type CompletionProposal,
  documentPreview,
  isChoice,
  type NewKey,
  propertyProposal,
  statedValue,
  valueProposals,
} from './proposal'
import type { YamlCompletionContext } from './yaml-context'
import { yamlBlock, yamlFlow, yamlQuoted, yamlScalar } from './yaml-text'

export function yamlCompletions(context: YamlCompletionContext, root: JsonObject): CompletionProposal[] {
  switch (context.kind) {
    case 'text':
      return []
    case 'empty-document':
      return documentPreview(root, context.containerSchemas, (value) => yamlBlock(value, ''))
    case 'key':
      return keyProposals(context.containerSchemas, context, root)
    case 'value':
      return valuesAt(context, root, (value) => `\n${yamlBlock(value, deeper(context))}`)
    case 'sequence-item': {
      const keys = context.quote ? [] : keyProposals(accepting(context.valueSchemas, 'object'), context, root)
      const values = valuesAt(context, root, (value) =>
        yamlBlock(value, ' '.repeat(context.indent)).trimStart(),
      )
      const proposals = [...keys, ...values]
      if (context.inSequenceItem) return proposals
      return proposals.map((proposal) => ({ ...proposal, insertText: `- ${proposal.insertText}` }))
    }
  }
}

const deeper = ({ indent }: YamlCompletionContext) => ' '.repeat(indent + 2)

function keyProposals(
  schemas: JsonObject[],
  context: YamlCompletionContext,
  root: JsonObject,
): CompletionProposal[] {
  return collectProperties(schemas, root)
    .filter(({ name }) => !context.existingKeys.has(name))
    .map((property) => {
      const key = yamlScalar(property.name)
      if (context.hasColonAfter) return propertyProposal(property, { insertText: key })
      const { insertText, ...rest } = afterNewKey(property.name, property.schema, context)
      return propertyProposal(property, { ...rest, insertText: `${key}:${insertText}` })
    })
}

/** What follows a new key, up to where the user goes on. */
function afterNewKey(name: string, schema: JsonObject, context: YamlCompletionContext): NewKey {
  const kinds = inferSchemaTypes(schema)
  if (name === '$ref' || isChoice(schema)) return { insertText: '', asksForChoice: true }
  if (context.inFlow) {
    if (kinds.includes('object')) return { insertText: ' {', behindCursor: '}' }
    if (kinds.includes('array')) return { insertText: ' [', behindCursor: ']' }
  }
  if (kinds.includes('object')) return { insertText: `\n${deeper(context)}` }
  if (kinds.includes('array')) return { insertText: `\n${deeper(context)}-`, asksForChoice: true }
  const stated = statedValue(schema)
  return { insertText: stated === undefined ? ' ' : ` ${yamlScalar(stated)}` }
}

function valuesAt(
  context: YamlCompletionContext,
  root: JsonObject,
  block: (value: object) => string,
): CompletionProposal[] {
  return valueProposals(context.valueSchemas, root, {
    write(value) {
      if (context.quote) return typeof value === 'string' ? yamlQuoted(value, context.quote) : undefined
      if (context.inFlow) return yamlFlow(value)
      const isFilled = typeof value === 'object' && value !== null && Object.keys(value).length > 0
      return isFilled ? block(value) : yamlScalar(value)
    },
    name: context.quote && String,
    offersEmptyCollections: false,
  })
}
