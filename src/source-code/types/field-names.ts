import { isRecord, type JsonObject, recordOf } from '../../base/record'
import { boolean, isAnything, string } from './basics'
import { isEmpty } from './left-open'

// What fields hold by their names alone, where code without types only hands them on.

const ofTexts =
  /^(?:\w*(?:pass_?(?:word|phrase|code)|e-?mail|user_?name|(?:first|last|full|middle|display|nick|file|host|domain)_?name)\w*|(?:\w+_?)?(?:url|uri|token|api_?key)|name|title|description|message|comment|subject|slug|locale|timezone)$/i
const ofFlags =
  /^(?:is|has|should|can|with|use|enable|disable|allow|include|show|hide)(?=[A-Z_]).*$|^(?:\w+(?:[Ee]nabled|[Dd]isabled)|remember(?:Me)?|force|enabled|disabled)$/

export const typeByName = (name: string): JsonObject | undefined =>
  ofTexts.test(name) ? string : ofFlags.test(name) ? boolean : undefined

/** The schema of a body whose fields without a known type have the one that their name says. */
export function namedFields(schema: JsonObject): JsonObject {
  const { properties } = schema
  if (!isRecord(properties)) return schema
  const told = Object.entries(properties).map(([name, one]): [string, unknown] => {
    const field = recordOf(one)
    if (!isEmpty(field) || isAnything(field)) return [name, namedFields(field)]
    return [name, { ...field, ...typeByName(name) }]
  })
  return { ...schema, properties: Object.fromEntries(told) }
}
