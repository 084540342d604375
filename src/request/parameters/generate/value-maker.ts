/*
 * Makes random example values that follow a JSON schema. makeValue chooses a type, answers with a
 * const or enum value where one fits, and else hands over to a maker for that type. Lists come
 * back to makeValue for their items, while objects and schemas without a type go whole to
 * json-schema-faker. When that library throws, a plain value takes its place, but an array minimum
 * over the budget throws through to the caller.
 */
import type { Faker } from '@faker-js/faker'
import type { generateSync, JsonSchema } from 'json-schema-faker'
import { isRecord, type JsonObject } from '../../../base/record'
import { finite } from './finite'
import type { ParameterGeneratorOptions } from './generator-options'
import { namedValue } from './named-value'
import { schemaFits } from './schema-fits'
import { arrayBudget, longestRandomText, longestString } from './within-budget'

/** Makes values for a parameter of this name, and for what is in them. */
export function valueMaker(
  name: string,
  options: ParameterGeneratorOptions,
  fake: Faker,
  fakeFromSchema: typeof generateSync,
) {
  const { humanize, maxArrayItems, maxDepth, strictSchemaValidation, validationRetryCount } = options
  // Without strict validation everything fits, so the first draw is taken and nothing is drawn
  // again.
  const fits = (schema: unknown, value: unknown) => !strictSchemaValidation || schemaFits(schema, value)
  const anyOf = <Value>(list: readonly Value[]): Value => fake.helpers.arrayElement(list)

  /** The first draw that fits; when none does, one more as it is. */
  function draw<Value>(schema: JsonObject, make: () => Value): Value {
    // A retry count of 2 allows three checked draws; the return below the loop adds a fourth,
    // unchecked one.
    for (let attempt = 0; attempt <= validationRetryCount; attempt++) {
      const value = make()
      if (fits(schema, value)) return value
    }
    return make()
  }

  // A list such as ['string', 'null'] gives one of its types at random; undefined means that none
  // is named.
  function chosenType({ type }: JsonObject): string | undefined {
    const types = [type].flat().filter((each): each is string => typeof each === 'string')
    return types.length > 0 ? anyOf(types) : undefined
  }

  // Undefined means that the schema fixes no value. A const comes back unchecked; makeValue checks
  // it and goes on by type if it does not fit.
  function prescribed(schema: JsonObject): unknown {
    if ('const' in schema) return schema.const
    if (!Array.isArray(schema.enum) || schema.enum.length === 0) return undefined
    const fitting = schema.enum.filter((value) => fits(schema, value))
    return humanize && fitting.length > 0 ? anyOf(fitting) : fitting[0]
  }

  function makeValue(written: unknown, depth: number): unknown {
    const schema = isRecord(written) ? written : {}
    const type = chosenType(schema)
    // Stands before const and enum, so the depth limit beats both. With a maxDepth of 2, a list
    // within a list from depth 0 has its items at depth 2, and they become plain values.
    if (depth >= maxDepth) return plainValue(type)
    const value = prescribed(schema)
    if (value !== undefined && fits(schema, value)) return value
    switch (type) {
      case 'string':
        return draw(schema, () => textFor(schema))
      case 'integer':
        return draw(schema, () => wholeNumber(schema))
      case 'number':
        return draw(schema, () => anyNumber(schema))
      case 'boolean':
        return draw(schema, () => fake.datatype.boolean())
      case 'array':
        return listFor(schema, depth)
      case 'object': {
        const made = structured(schema, type)
        // What is not a record stays only if it fits; else an empty object replaces it.
        return isRecord(made) || fits(schema, made) ? made : {}
      }
      case 'null':
        return null
      default:
        return structured(schema, type)
    }
  }

  // Tries a text that suits the format or the name, then the pattern, then random letters. Each
  // step falls through to the next when its text does not fit.
  function textFor(schema: JsonObject): string {
    const meant = namedValue(schema.format, name, fake)
    if (meant !== undefined) {
      const text = fitLength(meant, schema)
      if (fits(schema, text)) return text
    }
    if (typeof schema.pattern === 'string') {
      const text = attempt(() => fakeFromSchema(schema as JsonSchema))
      if (typeof text === 'string' && fits(schema, text)) return text
    }
    const least = finite(schema.minLength)
    const most = finite(schema.maxLength) ?? longestString
    // No limits give 8 to 24 letters, a maxLength of 5 gives exactly 5, and a minLength of 30
    // exactly 30.
    const min = least ?? Math.min(8, most)
    const max = Math.max(min, Math.min(most, longestRandomText))
    return fitLength(fake.string.alpha({ length: { min, max } }), schema)
  }

  function wholeNumber(schema: JsonObject): number {
    const [min, max] = range(schema, 1)
    // The pair must be whole and in order: a range of 1.2 to 1.8 becomes 2 to 2.
    const least = Math.ceil(min)
    return (
      multipleWithin(schema, min, max) ??
      fake.number.int({ min: least, max: Math.max(least, Math.floor(max)) })
    )
  }

  function anyNumber(schema: JsonObject): number {
    const [min, max] = range(schema, Number.EPSILON)
    return multipleWithin(schema, min, max) ?? fake.number.float({ min, max, fractionDigits: 2 })
  }

  // Undefined, for no usable step or no multiple in range, lets the callers draw freely. Within 1
  // to 100, a step of 7 draws from 1 to 14 and so gives 7 to 98.
  function multipleWithin({ multipleOf }: JsonObject, min: number, max: number): number | undefined {
    const step = finite(multipleOf)
    if (step === undefined || step <= 0) return undefined
    const [first, last] = [Math.ceil(min / step), Math.floor(max / step)]
    return first <= last ? fake.number.int({ min: first, max: last }) * step : undefined
  }

  function listFor(schema: JsonObject, depth: number): unknown[] {
    const { items, maxItems } = schema
    const most = arrayBudget(schema, maxArrayItems)
    // At least one item, so that the example shows something, unless the schema asks for another
    // minimum or allows none.
    const least = finite(schema.minItems) ?? (maxItems === 0 ? 0 : 1)
    if (items === undefined || items === false) return []
    const count = fake.number.int({ min: Math.max(0, least), max: Math.max(least, most) })
    return Array.from({ length: count }, () => makeValue(items, depth + 1))
  }

  /** Objects, and whatever names no type. */
  function structured(schema: JsonObject, type: string | undefined): unknown {
    const make = (seed: number) =>
      fakeFromSchema(schema as JsonSchema, {
        seed,
        maxDepth,
        maxDefaultItems: maxArrayItems,
        optionalsProbability: 0.35,
        alwaysFakeOptionals: false,
        useDefaultValue: options.useDefault,
        useExamplesValue: false,
        failOnInvalidTypes: false,
        extensions: { faker: fake },
      })
    // One try spans all seeds, so a throw at any of them gives the plain value. Seed 10 with a
    // retry count of 2 tries 10, 11, 12 and 13; if none fits, the value of 10 stands.
    return attempt(() => {
      let seed = options.seed
      const first = make(seed)
      if (fits(schema, first)) return first
      for (let again = 0; again <= validationRetryCount; again++) {
        const value = make(++seed)
        if (fits(schema, value)) return value
      }
      return first
    }, plainValue(type))
  }

  function plainValue(type: string | undefined): unknown {
    switch (type) {
      case 'string':
        return fake.string.alpha(10)
      case 'integer':
        return 1
      case 'number':
        return 1.5
      case 'boolean':
        return false
      case 'array':
        return []
      case 'object':
        return {}
      case 'null':
        return null
      default:
        return `${name || 'value'}-example`
    }
  }

  return makeValue
}

/** The generator gives up on schemas by throwing. */
function attempt(make: () => unknown, otherwise?: unknown): unknown {
  try {
    return make()
  } catch {
    return otherwise
  }
}

/**
 * Cuts first and pads last, so minLength wins over a smaller maxLength. 'apple' becomes 'app' with
 * a maxLength of 3, and 'applexxx' with a minLength of 8.
 */
function fitLength(text: string, { minLength, maxLength }: JsonObject): string {
  return text.slice(0, Math.max(0, finite(maxLength) ?? text.length)).padEnd(finite(minLength) ?? 0, 'x')
}

/** The smallest and the largest number that the schema allows; 1 to 100 where it says nothing. */
function range(schema: JsonObject, step: number): [number, number] {
  let min = finite(schema.minimum) ?? 1
  let max = finite(schema.maximum) ?? 100
  const above = finite(schema.exclusiveMinimum)
  const below = finite(schema.exclusiveMaximum)
  const isWhole = step === 1
  // A whole number moves past the bound to the next whole one: above 4.5 starts at 5, below 9.5
  // ends at 9.
  if (above !== undefined) min = Math.max(min, (isWhole ? Math.floor(above) : above) + step)
  if (below !== undefined) max = Math.min(max, (isWhole ? Math.ceil(below) : below) - step)
  // A minimum of 200 without a maximum gives 200 to 200, not a reversed range.
  return [min, Math.max(min, max)]
}
