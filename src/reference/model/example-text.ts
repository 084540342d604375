import { isRecord, type JsonObject } from '../../base/record'
import { ownMember, type Parameter } from '../../openapi/document'

const longest = 60

const examplesOf = ({ example, examples }: JsonObject): unknown[] => [
  example,
  // A list in a schema; by name, and with more beside the value, in a parameter.
  ...(Array.isArray(examples) ? examples : []),
  ...(isRecord(examples) ? Object.values(examples).map((entry) => ownMember(entry, 'value')) : []),
]

const mostExamples = 4

/** Short examples of a parameter or its schema, unless the schema says already which values there are. */
export function exampleTexts(schema: unknown, parameter?: Parameter): string[] {
  const holders = [parameter, schema].filter(isRecord)
  if (holders.some((holder) => holder.enum || holder.type === 'boolean')) return []
  const texts = holders
    .flatMap(examplesOf)
    .filter((value) => typeof value === 'string' || typeof value === 'number')
    .map(String)
    .filter((text) => text !== '' && text.length <= longest)
  return [...new Set(texts)].slice(0, mostExamples)
}
