import { isRecord, type JsonObject } from '../../base/record'
import { ownMember, type Parameter } from '../../openapi/document'

const longest = 60

const examplesOf = ({ example, examples }: JsonObject): unknown[] => [
  example,
  // A list in a schema; by name, and with more beside the value, in a parameter.
  ...(Array.isArray(examples) ? examples : []),
  ...(isRecord(examples) ? Object.values(examples).map((entry) => ownMember(entry, 'value')) : []),
]

/** The first short example of a parameter or its schema, unless the schema says already which values there are. */
export function exampleText(schema: unknown, parameter?: Parameter): string | undefined {
  const holders = [parameter, schema].filter(isRecord)
  if (holders.some((holder) => holder.enum || holder.type === 'boolean')) return undefined
  return holders
    .flatMap(examplesOf)
    .filter((value) => typeof value === 'string' || typeof value === 'number')
    .map(String)
    .find((text) => text !== '' && text.length <= longest)
}
