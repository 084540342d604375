import { canonicalJson } from '../../base/canonical-json'
import { isRecord, type JsonObject, listOf, recordOf } from '../../base/record'
import { askedIn, givenIn, sentFor, withGiven } from '../types/given'
import { Noted } from './once'
import { list, type Outside, object, oneOf, outside, shaped, type Typed, unknown, type Value } from './values'

/** A description of data that a program builds itself, to check with it or to store by it. */
export class Shape {
  constructor(
    readonly schema: JsonObject,
    /** It may be missing where it is a member. */
    readonly isOptional = false,
    /** Whoever has checked the data finds it there all the same: it has a default. */
    readonly isGiven = false,
  ) {}

  with(more: JsonObject): Shape {
    return this.as({ ...this.schema, ...more })
  }

  /** Another schema in the same place. */
  as(schema: JsonObject): Shape {
    return new Shape(schema, this.isOptional, this.isGiven)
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

/** What was read from data that may lack it: `{ nickname: user.nickname }` has no such field then. */
export const maybeLacking = new WeakSet<Value>()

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
  const fields = shapes.map(([name, shape]): [string, Field] => [
    name,
    { schema: shape?.schema ?? {}, isNeeded: shape?.isOptional === false, isGiven: shape?.isGiven === true },
  ])
  return withFields({ type: 'object' }, fields)
}

/** What the schema of an object says of one of its members. */
export interface Field {
  schema: JsonObject
  /** A request has to bring it. */
  isNeeded: boolean
  /** It is always there once the data has been checked. */
  isGiven: boolean
}

/** The schema of an object, taken apart to make another one of it: `user.omit({ id: true }).partial()`. */
export function fieldsIn(schema: JsonObject): [string, Field][] {
  const [asked, given] = [askedIn(schema), givenIn(schema)]
  return Object.entries(recordOf(schema.properties)).map(([name, one]) => [
    name,
    { schema: recordOf(one), isNeeded: asked.includes(name), isGiven: given.includes(name) },
  ])
}

export function withFields(schema: JsonObject, fields: readonly [string, Field][]): JsonObject {
  const rest = Object.entries(schema).filter(([name]) => name !== 'properties' && name !== 'required')
  const namesOf = (test: (field: Field) => boolean) =>
    fields.flatMap(([name, field]) => (test(field) ? [name] : []))
  const required = namesOf(({ isNeeded, isGiven }) => isNeeded || isGiven)
  return {
    ...Object.fromEntries(rest),
    properties: Object.fromEntries(fields.map(([name, field]) => [name, field.schema])),
    ...(required.length > 0 && { required }),
    ...withGiven(namesOf(({ isNeeded, isGiven }) => isGiven && !isNeeded)),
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
    const { properties, required } = partsOf(schema)
    // A query and its like are lists of parameters, each with a schema of its own.
    if (input.usual && Object.keys(properties).length > 0) {
      for (const [name, property] of Object.entries(properties)) {
        if (input.written.has(name)) continue
        const member = input.get(name)
        member.schema = sentFor(recordOf(property))
        // A property with a default may be left out.
        member.required = required.has(name) && !Object.hasOwn(member.schema, 'default')
      }
      input.isWhole = true
      // What a guard has put there, nobody has to send: `req.body.owner = req.session.user.id`.
    } else input.schema = input.written.size > 0 ? without(schema, input.written) : schema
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
function partsOf(schema: JsonObject): { properties: JsonObject; required: Set<unknown> } {
  const parts = listOf(schema.allOf).map((one) => partsOf(recordOf(one)))
  const sides = listOf(schema.anyOf ?? schema.oneOf).map((one) => partsOf(recordOf(one)))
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

export function without(schema: JsonObject, members: ReadonlyMap<string, Value>): JsonObject {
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
