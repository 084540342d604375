import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { askedIn } from '../types/given'
import { Noted } from './once'
import { list, type Outside, object, oneOf, outside, shaped, type Typed, unknown, type Value } from './values'

/** A description of data that a program builds itself, to check with it or to store by it. */
export class Shape {
  constructor(
    readonly schema: JsonObject,
    /** It may be missing where it is a member. */
    readonly isOptional = false,
  ) {}

  with(more: JsonObject): Shape {
    return new Shape({ ...this.schema, ...more }, this.isOptional)
  }

  static in(value: Value | undefined): Shape | undefined {
    const one = oneOf(value)
    return one.is === 'outside' && one.data instanceof Shape ? one.data : undefined
  }

  get value(): Value {
    return shaped(this.schema)
  }
}

/** Schemas with a name, to which others refer. */
export interface Components {
  resolved(schema: JsonObject): JsonObject
  ofType(typed: Typed): JsonObject
}

/** The components of the program that is being followed. */
export const components = new Noted<Components>()

export const shapeValue = (path: string, shape: Shape): Outside => outside(path, { data: shape })

const exact = new WeakSet<Value>()
/** What was made of a value says more than the type that it is cast to. */
export const asIs = (value: Value): Value => {
  exact.add(value)
  return value
}
export const isAsIs = (value: Value): boolean => exact.has(value)

/** The schema of an object whose members are shapes. */
export function objectShape(members: ReadonlyMap<string, Value>): JsonObject {
  const all = [...members].map(([name, value]) => [name, Shape.in(value)] as const)
  const shapes = all.filter(([, shape]) => !shape?.schema.not)
  const required = shapes.flatMap(([name, shape]) => (shape && !shape.isOptional ? [name] : []))
  return {
    type: 'object',
    properties: Object.fromEntries(shapes.map(([name, shape]) => [name, shape?.schema ?? {}])),
    ...(required.length > 0 && { required }),
  }
}

const maybe = 'maybe'
/** What stands in an answer on some ways alone: `$this->whenLoaded('owner')`. */
export const maybeThere = (value: Value): Value => outside(maybe, { data: value })
export const heldIfThere = (value: Value): Value | undefined =>
  value.is === 'outside' && value.path === maybe ? (value.data as Value) : undefined

/** Data is checked against a schema: what came with the request is what the schema says. */
export function checked(value: Value | undefined, schema: JsonObject): Value {
  const one = oneOf(value)
  if (one.is === 'input') {
    const { input } = one
    const { properties, required } = fieldsOf(schema)
    // A query and its like are lists of parameters, each with a schema of its own.
    if (input.usual && Object.keys(properties).length > 0) {
      for (const [name, property] of Object.entries(properties)) {
        const member = input.get(name)
        member.schema = recordOf(property)
        // A property with a default may be left out.
        member.required = required.has(name) && !Object.hasOwn(member.schema, 'default')
      }
      input.isWhole = true
    } else input.schema = schema
    return shaped(schema)
  }
  if (one.is === 'object') {
    const members = [...one.members].map(([name, member]): [string, Value] => {
      const property = recordOf(schema.properties)[name]
      return [name, isRecord(property) ? checked(member, property) : member]
    })
    // `{ ...body, id }`: whatever has no value here came with the request.
    const sent = (one.like ?? []).filter(({ is }) => is === 'input')
    if (sent.length !== 1) return object(members)
    return { ...object(members), like: [checked(sent[0], without(schema, one.members))] }
  }
  return Object.keys(schema).length > 0 ? shaped(schema) : (value ?? unknown)
}

/** Those of all that a schema is made of; of a choice, what each of its sides has must be there. */
function fieldsOf(schema: JsonObject): { properties: JsonObject; required: Set<unknown> } {
  const parts = listOf(schema.allOf).map((one) => fieldsOf(recordOf(one)))
  const sides = listOf(schema.anyOf ?? schema.oneOf).map((one) => fieldsOf(recordOf(one)))
  const [first, ...others] = sides
  const shared = [...(first?.required ?? [])].filter((name) => others.every((one) => one.required.has(name)))
  const properties = Object.assign({}, ...parts.map((one) => one.properties), recordOf(schema.properties))
  for (const name of new Set(sides.flatMap((one) => Object.keys(one.properties)))) {
    const ways = new Map(
      sides.flatMap(({ properties: { [name]: one } }) => (one ? [[canonicalJson(one), one]] : [])),
    )
    properties[name] = ways.size > 1 ? { anyOf: [...ways.values()] } : [...ways.values()][0]
  }
  return {
    properties,
    required: new Set([...askedIn(schema), ...parts.flatMap((one) => [...one.required]), ...shared]),
  }
}

function without(schema: JsonObject, members: ReadonlyMap<string, Value>): JsonObject {
  const { required, ...rest } = schema
  const left = listOf(required).filter((name) => !members.has(String(name)))
  const properties = Object.entries(recordOf(schema.properties)).filter(([name]) => !members.has(name))
  return {
    ...rest,
    ...(schema.properties !== undefined && { properties: Object.fromEntries(properties) }),
    ...(left.length > 0 && { required: left }),
  }
}

/** The results of a data store: one row, many, or their number. */
export const stored = (schema: JsonObject): Record<'one' | 'many', Value> => ({
  one: shaped(schema),
  many: list([shaped(schema)], true),
})
