/*
 * Turns a value into one that a schema allows and changes as little of it as it can. `valueFitter`
 * returns a function that walks value and schema side by side: `fit` resolves references and
 * guards the budget, `fitTo` picks the rule by keyword, and the fitters of texts, numbers, lists
 * and objects do the work. What needs no change comes back as the same reference, and this
 * identity is how `fits` tells that a value is allowed. Calls of one fitter share its samples,
 * while each outer call gets a new budget of steps.
 */
import { isDeepStrictEqual } from 'node:util'
import { fullFormats } from 'ajv-formats/dist/formats'
import { generateSync } from 'json-schema-faker'
import { isRecord, type JsonObject, listOf, textOf } from '../../base/record'
import { setMember } from '../../openapi/document'
import { synthesizeExample } from '../../snippets/example'
import type { RefResolver } from '../../snippets/ref-resolver'
import { textMatches } from './text-matches'

/** Schemas that use each other many times over would else take for ever. */
const mostSteps = 50_000
/**
 * Once 65 calls of `fit` are open, the next one hands its value back as it is, which ends a schema
 * that contains itself.
 */
const deepest = 64

/**
 * Leaves a mere check at the first change it would need. `fits` catches this symbol alone and
 * passes real errors on.
 */
const misfit = Symbol('misfit')

/**
 * A sample is still held against the length and pattern of the schema before `fitText` takes it.
 */
const samplesByFormat: Record<string, string> = {
  uri: 'https://example.com',
  url: 'https://example.com',
  'uri-reference': '/example',
  'uri-template': 'https://example.com/{id}',
  email: 'user@example.com',
  uuid: '3fa85f64-5717-4562-b3fc-2c963f66afa6',
  hostname: 'example.com',
  ipv4: '192.0.2.1',
  ipv6: '2001:db8::1',
  'date-time': '2025-01-01T00:00:00Z',
  date: '2025-01-01',
  time: '00:00:00Z',
  duration: 'P1D',
  byte: 'AAAA',
  regex: '.*',
  'json-pointer': '/example',
}

/**
 * Makes a value like the given one that the schema allows: the same one when it does already. Authors' examples often
 * lack a member that was added later; the rest of them is worth keeping.
 */
export function valueFitter(resolver: RefResolver): (value: unknown, schema: unknown) => unknown {
  const samples = new Map<unknown, unknown>()
  let stepsLeft = 0
  let depth = 0
  let isAsking = false

  function fit(value: unknown, unresolved: unknown): unknown {
    const schema = resolver.deref(unresolved)
    // Without an object for a schema there are no rules. When steps or depth run out the value
    // stays, too: the call ends in time, though the value may then not fit.
    if (!isRecord(schema) || --stepsLeft < 0 || depth > deepest) return value
    depth++
    try {
      const fitted = fitTo(value, schema)
      if (fitted !== value) beforeChange()
      return fitted
    } finally {
      // A misfit is thrown through many open calls; each must take its level back, or later values
      // would seem too deep.
      depth--
    }
  }
  /** Whoever only asks whether a value fits needs no other one. */
  function beforeChange() {
    if (isAsking) throw misfit
  }
  function fits(value: unknown, schema: unknown): boolean {
    // Checks nest, as an alternative may hold alternatives. Restoring the former state keeps an
    // outer check asking after an inner one is done.
    const before = isAsking
    isAsking = true
    try {
      return fit(value, schema) === value
    } catch (error) {
      if (error !== misfit) throw error
      return false
    } finally {
      isAsking = before
    }
  }
  function sample(unresolved: unknown): unknown {
    const schema = resolver.deref(unresolved)
    if (!samples.has(schema)) {
      const made = synthesizeExample(schema, resolver)
      // Stored only once it is fitted, so a schema that requires itself comes here again until
      // depth or steps end it. A file counts as an empty text.
      samples.set(schema, fit(isRecord(made) && made.__file ? '' : made, schema))
    }
    return samples.get(schema)
  }

  function fitTo(value: unknown, schema: JsonObject): unknown {
    // Must come first: null would otherwise be replaced by the const, the first choice or a value
    // of the type.
    if (value === null && schema.nullable === true) return value
    if ('const' in schema) return isDeepStrictEqual(value, schema.const) ? value : schema.const
    const { enum: choices } = schema
    if (Array.isArray(choices) && choices.length > 0) {
      return choices.some((choice) => isDeepStrictEqual(choice, value)) ? value : choices[0]
    }
    // The schema's own type and members go first, then each part of `allOf` works on what the one
    // before has made. If the value is { a: 1 } and a part requires b, then b joins a.
    const composed = listOf(schema.allOf).reduce(fit, fitType(value, schema))
    return fitAlternative(fitAlternative(composed, schema.anyOf, false), schema.oneOf, true)
  }

  /** @param exclusive only one alternative may allow the value */
  function fitAlternative(value: unknown, written: unknown, exclusive: boolean): unknown {
    const alternatives = listOf(written)
    if (alternatives.length === 0) return value
    const countFitting = (candidate: unknown) => {
      let count = 0
      for (const alternative of alternatives) {
        if (fits(candidate, alternative)) count++
        // Stops when the outcome is settled: one hit is enough for `anyOf`, a second one spoils
        // `oneOf`. So a count of 1 means "allowed" for both.
        if (count > Number(exclusive)) break
      }
      return count
    }
    const count = countFitting(value)
    if (count === 1) return value
    beforeChange()
    // The first way mends the value and keeps what it can; the second starts afresh.
    const changes = [
      (alternative: unknown) => fit(value, alternative),
      (alternative: unknown) => (isRecord(value) ? fit({}, alternative) : sample(alternative)),
    ]
    // Where alternatives overlap, only what has no more than it must belongs to one of them.
    for (const change of changes.slice(Math.min(count, 1))) {
      // A count of 0 tries both ways. A count of 2, possible for `oneOf` only, skips the mending,
      // since the value already fits more than one alternative.
      for (const alternative of alternatives) {
        const changed = change(alternative)
        if (countFitting(changed) === 1) return changed
      }
    }
    return fit(value, alternatives[0])
  }

  function fitType(value: unknown, schema: JsonObject): unknown {
    const types = [schema.type ?? []].flat()
    if (types.length > 0 && !types.some((type) => isOfType(value, type))) {
      beforeChange()
      // Null is taken only where nothing else is offered: 'x' for ['null', 'integer'] becomes an
      // integer.
      const type = types.find((each) => each !== 'null')
      return type === undefined ? null : fitMembers(valueOfType(type, schema), schema)
    }
    return fitMembers(value, schema)
  }

  function valueOfType(type: unknown, schema: JsonObject): unknown {
    // A list of types is narrowed to the chosen one. An example of another type gives way to a
    // plain value.
    const made = synthesizeExample({ ...schema, type }, resolver)
    return isOfType(made, type) ? made : emptyValues[textOf(type)]
  }

  function fitMembers(value: unknown, schema: JsonObject): unknown {
    if (typeof value === 'string') return fitText(value, schema)
    if (typeof value === 'number') return fitNumber(value, schema)
    if (Array.isArray(value)) return fitList(value, schema)
    return isRecord(value) ? fitObject(value, schema) : value
  }

  function fitObject(value: JsonObject, schema: JsonObject): JsonObject {
    const properties = isRecord(schema.properties) ? schema.properties : {}
    const patterns = Object.entries(isRecord(schema.patternProperties) ? schema.patternProperties : {})
    const fitted: JsonObject = {}
    let isSame = true
    for (const [name, member] of Object.entries(value)) {
      // A member's own description wins, then the first pattern that matches its name, then
      // `additionalProperties`.
      const described = Object.hasOwn(properties, name)
        ? properties[name]
        : (patterns.find(([pattern]) => textMatches(pattern, name))?.[1] ?? schema.additionalProperties)
      // Only `false` drops a member; one that nothing describes stays as it is.
      if (described !== false) setMember(fitted, name, fit(member, described))
      isSame &&= described !== false && fitted[name] === member
    }
    for (const name of listOf(schema.required)) {
      if (typeof name !== 'string' || Object.hasOwn(fitted, name)) continue
      beforeChange()
      setMember(fitted, name, sample(Object.hasOwn(properties, name) ? properties[name] : {}) ?? null)
      isSame = false
    }
    return isSame ? value : fitted
  }

  function fitList(value: unknown[], schema: JsonObject): unknown[] {
    const prefix = listOf(schema.prefixItems)
    const describedAt = (index: number) => (index < prefix.length ? prefix[index] : schema.items)
    let fitted = value.map((item, index) => fit(item, describedAt(index)))
    if (schema.uniqueItems) {
      const seen = new Set<string>()
      // The left size is read before `add` runs. For [1, 1] the first gives 0 < 1 and stays, the
      // second 1 < 1 and goes.
      fitted = fitted.filter((item) => seen.size < seen.add(JSON.stringify(item)).size)
    }
    // The cap keeps a huge `minItems` from filling the memory.
    const least = Math.min(numberOr(schema.minItems, 0), 1000)
    if (fitted.length < least) beforeChange()
    while (fitted.length < least && stepsLeft > 0) fitted.push(sample(describedAt(fitted.length)))
    fitted = fitted.slice(0, numberOr(schema.maxItems, fitted.length))
    const isSame = fitted.length === value.length && fitted.every((item, index) => item === value[index])
    return isSame ? value : fitted
  }

  return (value, schema) => {
    // Without this, the calls of one fitter would use up a common budget and later values would
    // stay unfitted.
    stepsLeft = mostSteps
    return fit(value, schema)
  }
}

const numberOr = (value: unknown, otherwise: number): number =>
  typeof value === 'number' ? value : otherwise

const emptyValues: Record<string, unknown> = {
  string: 'text',
  integer: 0,
  number: 0,
  boolean: true,
  array: [],
  object: {},
}

function isOfType(value: unknown, type: unknown): boolean {
  switch (type) {
    case 'null':
      return value === null
    case 'array':
      return Array.isArray(value)
    case 'object':
      return isRecord(value)
    case 'integer':
      return Number.isInteger(value)
    default:
      return typeof value === type
  }
}

function fitText(value: string, schema: JsonObject): string {
  const { format, pattern } = schema
  const shortest = numberOr(schema.minLength, 0)
  const longest = numberOr(schema.maxLength, Number.POSITIVE_INFINITY)
  const isAllowed = (text: string) =>
    text.length >= shortest &&
    text.length <= longest &&
    hasFormat(text, format) &&
    (typeof pattern !== 'string' || textMatches(pattern, text))
  // With `maxLength` 3 "abcdef" becomes "abc"; with `minLength` 5 "abc" becomes "abcxx".
  const cut = () => value.slice(0, longest).padEnd(Math.min(shortest, 100_000), 'x')
  // Functions, so that a text is generated from the pattern only after the cheaper ways have
  // failed.
  const candidates = [
    () => value,
    () => samplesByFormat[textOf(format)] ?? value,
    cut,
    () => fromPattern(schema),
  ]
  for (const candidate of candidates) {
    const text = candidate()
    if (isAllowed(text)) return text
  }
  return value
}

function fromPattern({ pattern, minLength, maxLength }: JsonObject): string {
  if (typeof pattern !== 'string') return ''
  try {
    // The fixed seed gives the same text for the same schema each time.
    return String(generateSync({ type: 'string', pattern, minLength, maxLength } as never, { seed: 1 }))
  } catch {
    return ''
  }
}

function hasFormat(text: string, format: unknown): boolean {
  // A format that is not known here allows every text.
  const known = typeof format === 'string' && Object.hasOwn(fullFormats, format)
  const check = known ? fullFormats[format as keyof typeof fullFormats] : true
  if (check instanceof RegExp) return check.test(text)
  if (typeof check === 'function') return check(text)
  const validate = typeof check === 'object' && 'validate' in check ? check.validate : undefined
  if (validate instanceof RegExp) return validate.test(text)
  return typeof validate === 'function' ? Boolean((validate as (text: string) => boolean)(text)) : true
}

function fitNumber(value: number, schema: JsonObject): number {
  const step = numberOr(schema.multipleOf, 0)
  // The unit is also the step away from an exclusive limit: a number above 5 is tried as 5,
  // refused, and then as 5.5.
  const unit = step > 0 ? step : schema.type === 'integer' ? 1 : 0.5
  // In 3.0 an exclusive limit is a flag beside the limit.
  const above = schema.exclusiveMinimum === true ? schema.minimum : schema.exclusiveMinimum
  const below = schema.exclusiveMaximum === true ? schema.maximum : schema.exclusiveMaximum
  const least = Math.max(numberOr(schema.minimum, -Infinity), numberOr(above, -Infinity))
  const most = Math.min(numberOr(schema.maximum, Infinity), numberOr(below, Infinity))
  // The tolerance is for binary fractions: 0.3 / 0.1 gives 2.9999999999999996, yet 0.3 is a
  // multiple of 0.1.
  const isAllowed = (candidate: number) =>
    candidate >= least &&
    candidate <= most &&
    candidate !== above &&
    candidate !== below &&
    (step <= 0 || Math.abs(candidate / step - Math.round(candidate / step)) < 1e-9)
  const near = (limit: number, round: (value: number) => number) => round(limit / unit) * unit
  // Nearest first. The middle helps where no multiple of the unit lies inside: from 0.1 to 0.3,
  // 0.5 is too much and 0 too little, but 0.2 fits.
  const candidates = [
    value,
    near(value, Math.round),
    near(least, Math.ceil),
    near(least, Math.ceil) + unit,
    near(most, Math.floor),
    near(most, Math.floor) - unit,
    (least + most) / 2,
  ]
  // A side without a limit yields infinite candidates, which are passed over.
  return candidates.find((candidate) => Number.isFinite(candidate) && isAllowed(candidate)) ?? value
}
