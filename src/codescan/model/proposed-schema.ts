import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { ownMember, setMember } from '../../openapi/document'
import { incompleteMark } from './complete-schema'
import { referredSchema } from './named-schemas'

/** Stands on a schema that a model has written. */
export const inferredMark = 'x-ai-inferred'

/** `{ "not": {} }`, which nothing can be: a model says so of what is not there. */
export const isNothing = (schema: unknown): boolean =>
  schema === false || (isRecord(schema) && isRecord(schema.not) && Object.keys(schema.not).length === 0)

const mayBe = ({ type }: JsonObject, kind: string): boolean =>
  type === undefined || type === kind || listOf(type).includes(kind)

/** What a model has written about a schema, put together with what is known of it. */
export class ProposedSchemas {
  /** @param components the schemas that others refer to, by their names */
  constructor(private readonly components: unknown = {}) {}

  /** The schema with what is proposed for it. */
  inferred(known: unknown, wanted: JsonObject): JsonObject {
    return { ...this.#merged(known, wanted), [inferredMark]: true }
  }

  /** What is proposed wins; what it does not mention stays, be it said here or where a reference leads. */
  #merged(known: unknown, wanted: JsonObject): JsonObject {
    const { [incompleteMark]: _, ...own } = recordOf(this.#resolved(known))
    const words = Object.entries(own).filter(([name]) =>
      /^(?:title|description|examples?|deprecated)$/.test(name),
    )
    const isOther = ['$ref', 'allOf', 'anyOf', 'oneOf', 'enum', 'const'].some((name) => name in wanted)
    if (!isOther && isRecord(own.properties) && mayBe(wanted, 'object')) {
      return this.#withProperties(own, wanted)
    }
    const [one, other] = listOf(own.anyOf).map(recordOf)
    // `{ anyOf: [{ $ref: … }, { type: 'null' }] }`: what is proposed is about the first.
    if (!isOther && other?.type === 'null' && (wanted.properties ?? wanted.items)) {
      return { ...own, anyOf: [this.#merged(one, wanted), ...listOf(own.anyOf).slice(1)] }
    }
    if (!isOther && isRecord(own.items) && isRecord(wanted.items) && mayBe(wanted, 'array')) {
      return { ...own, ...wanted, items: this.#merged(own.items, wanted.items) }
    }
    if ('$ref' in wanted) return wanted
    return { ...Object.fromEntries(words), ...(isRecord(wanted.properties) && { type: 'object' }), ...wanted }
  }

  #withProperties(own: JsonObject, wanted: JsonObject): JsonObject {
    const said = recordOf(wanted.properties)
    const properties = { ...recordOf(own.properties) }
    for (const [name, schema] of Object.entries(said)) {
      if (isNothing(schema)) delete properties[name]
      else setMember(properties, name, isRecord(schema) ? this.#merged(properties[name], schema) : schema)
    }
    const isNeeded = (name: unknown) =>
      !(String(name) in said) || (wanted.required === undefined && String(name) in properties)
    const required = new Set([...listOf(own.required).filter(isNeeded), ...listOf(wanted.required)])
    const { required: _, ...rest } = { ...own, ...wanted }
    return { ...rest, properties, ...(required.size > 0 && { required: [...required] }) }
  }

  /**
   * Whether a schema leaves nothing open, nor does what it refers to.
   *
   * @param aside marks properties that do not count: a request brings none that are read-only
   */
  saysAll(
    said: unknown,
    aside: 'readOnly' | 'writeOnly' = 'writeOnly',
    seen: readonly unknown[] = [],
  ): boolean {
    const schema = this.#resolved(said)
    if (seen.includes(schema)) return true
    const within = [...seen, schema]
    const isWhole = (part: unknown) => recordOf(part)[aside] === true || this.saysAll(part, aside, within)
    return (
      isRecord(schema) &&
      Object.keys(schema).some(
        (name) => !/^(?:x-.*|description|title|examples?|default|readOnly|writeOnly|deprecated)$/.test(name),
      ) &&
      listOf(schema[incompleteMark]).length === 0 &&
      Object.values(recordOf(schema.properties)).every(isWhole) &&
      ['allOf', 'anyOf', 'oneOf'].flatMap((name) => listOf(schema[name])).every(isWhole) &&
      (schema.type !== 'array' || 'prefixItems' in schema || isWhole(schema.items))
    )
  }

  /** What a reference leads to; the reference itself where that is not known. */
  #resolved(schema: unknown): unknown {
    const { $ref } = recordOf(schema)
    const name = typeof $ref === 'string' ? referredSchema($ref) : undefined
    return (name !== undefined && ownMember(this.components, name)) || schema
  }
}
