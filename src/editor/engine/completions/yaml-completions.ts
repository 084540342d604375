import type { JsonObject } from '../../../base/record'
import { has, listOf, recordOf } from '../schema/json-schema'
import { inferSchemaTypes } from '../schema/kinds'
import { collectProperties } from '../schema/members'
import { sampleFromSchema } from '../schema/sample'
import { type CompletionProposal, documentPreview, propertyProposal, valueProposals } from './proposal'
import type { YamlCompletionContext } from './yaml-context'
import { yamlBlock, yamlScalar } from './yaml-text'

export function yamlCompletions(context: YamlCompletionContext, root: JsonObject): CompletionProposal[] {
  const deeper = ' '.repeat(context.indent + 2)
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
          const value = context.line.hasColon ? '' : `:${firstValue(property.schema, root, deeper)}`
          return propertyProposal(property, key + value)
        })
    case 'value':
      return valueProposals(context.valueSchemas, root, {
        write: (value) =>
          typeof value === 'object' && value !== null && Object.keys(value).length > 0
            ? `\n${yamlBlock(value, deeper)}`
            : yamlScalar(value),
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

/** What follows the colon of a new key. */
function firstValue(schema: JsonObject, root: JsonObject, deeper: string): string {
  const kinds = inferSchemaTypes(schema)
  if (kinds.includes('object') || kinds.includes('array')) return `\n${deeper}`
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
      const detail = 'sample from schema'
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
