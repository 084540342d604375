import type { JsonObject } from '../../../base/record'
import { has, listOf, recordOf } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import { collectProperties } from '../schema/members'
import { sampleFromSchema } from '../schema/sample'
import { type CompletionProposal, documentPreview, propertyProposal, valueProposals } from './proposal'
import type { YamlCompletionContext } from './yaml-context'
import { yamlBlock, yamlFlow, yamlScalar } from './yaml-text'

export function yamlCompletions(context: YamlCompletionContext, root: JsonObject): CompletionProposal[] {
  switch (context.kind) {
    case 'text':
      return []
    case 'empty-document':
      return documentPreview(root, context.containerSchemas, (value) => yamlBlock(value, ''))
    case 'key':
      return collectProperties(context.containerSchemas, root)
        .filter(({ name }) => !context.existingKeys.has(name))
        .map((property) => {
          const key = yamlScalar(property.name)
          if (context.hasColonAfter) return propertyProposal(property, key)
          return propertyProposal(property, `${key}:${firstValue(property.schema, root, context)}`)
        })
    case 'value':
      return valueProposals(context.valueSchemas, root, {
        write(value) {
          if (context.inFlow) return yamlFlow(value)
          const isFilled = typeof value === 'object' && value !== null && Object.keys(value).length > 0
          return isFilled ? `\n${yamlBlock(value, deeper(context))}` : yamlScalar(value)
        },
        offersEmptyCollections: false,
        offersSample: (schema) =>
          inferSchemaTypes(schema).some((kind) => ['string', 'number', 'integer'].includes(kind)) &&
          !['const', 'default', 'examples', 'enum'].some((keyword) => has(schema, keyword)),
      })
    case 'sequence-item': {
      const proposals = context.valueSchemas.flatMap((schema) => itemProposals(schema, root, context))
      if (context.inSequenceItem) return proposals
      return proposals.map((proposal) => ({ ...proposal, insertText: `- ${proposal.insertText}` }))
    }
  }
}

const deeper = ({ indent }: YamlCompletionContext) => ' '.repeat(indent + 2)

/** What follows the colon of a new key. */
function firstValue(schema: JsonObject, root: JsonObject, context: YamlCompletionContext): string {
  const kinds = inferSchemaTypes(schema)
  if (kinds.includes('object') || kinds.includes('array')) {
    if (context.inFlow) return kinds.includes('object') ? ' {}' : ' []'
    return `\n${deeper(context)}`
  }
  const given = [schema.const, schema.default, listOf(schema.examples)[0]].find(
    (value) => value !== undefined,
  )
  if (given !== undefined) return ` ${yamlScalar(given)}`
  const sample =
    kinds.includes('string') && has(schema, 'format') ? sampleFromSchema(schema, root) : undefined
  return sample === undefined ? ' ' : ` ${yamlScalar(sample)}`
}

function itemProposals(
  schema: JsonObject,
  root: JsonObject,
  { indent }: YamlCompletionContext,
): CompletionProposal[] {
  const kinds = inferSchemaTypes(schema)
  const proposal = { kind: 'snippet', deprecated: false } as const
  const proposals: CompletionProposal[] = []
  if (kinds.includes('object')) {
    const names = Object.keys(recordOf(schema.properties))
    if (names[0] !== undefined) {
      const start = `${yamlScalar(names[0])}: `
      const detail = `Object with ${names.length} properties`
      proposals.push({
        ...proposal,
        label: `${names[0]}...`,
        detail,
        insertText: start,
        filterText: start,
        sortText: '0',
      })
    }
    const sample = sampleFromSchema(schema, root)
    if (typeof sample === 'object' && sample !== null) {
      const insertText = yamlBlock(sample, ' '.repeat(indent)).trimStart()
      const label = `${typeof schema.title === 'string' ? schema.title : 'Object'} (sample)`
      const detail = Object.keys(sample).join(', ')
      proposals.push({ ...proposal, label, detail, insertText, filterText: insertText, sortText: '1' })
    }
  }
  if (kinds.some((kind) => ['string', 'number', 'integer'].includes(kind))) {
    const offer = (value: unknown, detail: string, sortText: string) => {
      const text = yamlScalar(value)
      proposals.push({
        label: text,
        detail,
        insertText: text,
        filterText: text,
        sortText,
        kind: 'value',
        deprecated: false,
      })
    }
    if (has(schema, 'const')) offer(schema.const, 'const', '0')
    for (const value of listOf(schema.enum)) offer(value, 'enum', '1')
    if (has(schema, 'default')) offer(schema.default, 'default', '2')
  }
  return proposals
}
