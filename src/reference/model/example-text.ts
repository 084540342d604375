import { isRecord, type JsonObject, recordOf } from '../../base/record'
import type { Parameter } from '../../openapi/document'
import { documentedExample } from '../../openapi/example-value/example-maker'
import { readerOf } from '../../openapi/references/resolve-reference'

const longest = 60

const examplesOf = ({ example, examples }: JsonObject, document: unknown): unknown[] => [
  example,
  // A list in a schema; by name, and with more beside the value, in a parameter.
  ...(Array.isArray(examples) ? examples : []),
  ...Object.values(recordOf(examples)).map(
    (named) => documentedExample({ examples: { named } }, readerOf(document))?.value,
  ),
]

const mostExamples = 4

/** Short examples of a parameter or its schema, unless the schema says already which values there are. */
export function exampleTexts(schema: unknown, document: unknown, parameter?: Parameter): string[] {
  const holders = [parameter, schema].filter(isRecord)
  if (holders.some((holder) => holder.enum || holder.type === 'boolean')) return []
  const texts = holders
    .flatMap((holder) => examplesOf(holder, document))
    .filter((value) => typeof value === 'string' || typeof value === 'number')
    .map(String)
    .filter((text) => text !== '' && text.length <= longest)
  return [...new Set(texts)].slice(0, mostExamples)
}
