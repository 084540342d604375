import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../../base/record'
import { type OpenApiDocument, ownMember, type Schema } from '../../../openapi/document'
import { kindReader } from '../../../openapi/example-value/kinds'
import {
  besideReference,
  dereference,
  readerOf,
  resolveReference,
} from '../../../openapi/references/resolve-reference'
import { withNumericBounds } from '../../../openapi/upgrade/schema-30-to-31'
import { mapInnerSchemas } from './map-schemas'

export interface AnswerSchema {
  schema: Schema
  /** What it refers to without anybody here knowing what stands there: this part is not checked. */
  missing: string[]
}

/**
 * A schema for checking what a server answers. What it refers to stands in its "$defs", each once: so schemas that hold
 * themselves are checked all the way down.
 */
export function answerSchema(written: unknown, document: OpenApiDocument): AnswerSchema {
  const names = new Map<string, string>()
  const missing: string[] = []
  const { markOf } = kindReader(document, readerOf(document))

  /** The reference as it stands in the new schema. */
  function redirected(reference: string): JsonObject {
    const name = names.get(reference) ?? String(names.size)
    names.set(reference, name)
    return { $ref: `#/$defs/${name}` }
  }
  function visit(value: unknown): unknown {
    if (!isRecord(value)) return value
    const { $ref } = value
    const said = typeof $ref === 'string' ? besideReference(value, document) : value
    const { nullable, ...members } = rulesOf(said)
    const plain = withNumericBounds(mapInnerSchemas(withoutSecretMembers(members, document), visit))
    for (const key of ['anyOf', 'oneOf']) {
      const alternatives = plain[key]
      if (!Array.isArray(alternatives) || alternatives.length < 2) continue
      plain[key] = alternatives.map((each, at) => {
        const alternative = (members[key] as unknown[])[at]
        const told = markOf(alternative, members.discriminator)
        return behindMark(each, { ...marksOf(alternative, document, []), ...recordOf(told?.properties) })
      })
    }
    if (typeof $ref === 'string') Object.assign(plain, redirected($ref))
    return nullable === true ? { anyOf: [plain, { type: 'null' }] } : plain
  }

  const schema = visit(written)
  const $defs: JsonObject = {}
  // A map hands out what joins it meanwhile, too.
  for (const [reference, name] of names) {
    const resolution = resolveReference(reference, document)
    if ('issue' in resolution) missing.push(reference)
    $defs[name] = 'issue' in resolution ? {} : visit(resolution.target)
  }
  return { schema: isRecord(schema) ? { ...schema, $defs } : ((schema ?? true) as Schema), missing }
}

/** These would change what references mean; and in examples, too, an "$id" would be taken for a schema's. */
const noRules = new Set(['$id', '$schema', '$anchor', '$dynamicAnchor', 'default', 'example', 'examples'])

const rulesOf = (schema: JsonObject): JsonObject =>
  Object.fromEntries(Object.entries(schema).filter(([name]) => !noRules.has(name) && !name.startsWith('x-')))

/** Nobody gets back what a server keeps to itself, though it may be required in a request. */
function withoutSecretMembers(schema: JsonObject, document: JsonObject): JsonObject {
  const { required, properties } = schema
  if (!Array.isArray(required) || !isRecord(properties)) return schema
  const isTold = (name: unknown) =>
    recordOf(dereference(ownMember(properties, textOf(name)), document)).writeOnly !== true
  return { ...schema, required: listOf(required).filter(isTold) }
}

/**
 * An alternative that is looked into only where the members that mark it, such as "type", have its values. Of 30 kinds of
 * a node that holds such nodes, each would else be tried at each level, and no check would ever end.
 */
function behindMark(alternative: unknown, properties: JsonObject): unknown {
  if (Object.keys(properties).length === 0) return alternative
  // biome-ignore lint/suspicious/noThenProperty: a keyword of JSON Schema
  return { if: { properties }, then: alternative, else: false }
}

/** The members of an object for which a schema allows named values only. */
function marksOf(written: unknown, document: JsonObject, above: readonly unknown[]): JsonObject {
  const schema = dereference(written, document)
  if (!isRecord(schema) || schema.nullable === true || above.includes(written)) return {}
  const inherited = listOf(schema.allOf).map((each) => marksOf(each, document, [...above, written]))
  const own = Object.entries(recordOf(schema.properties)).flatMap(([name, member]) => {
    const { const: only, enum: values, nullable } = recordOf(dereference(member, document))
    const allowed = only === undefined ? values : [only]
    return Array.isArray(allowed) && nullable !== true ? [[name, { enum: allowed }]] : []
  })
  return Object.assign({}, ...inherited, Object.fromEntries(own))
}
