import { isRecord, type JsonObject, listOf, recordOf, textOf } from '../../base/record'
import { tryJson } from '../../base/try-json'
import { ownMember, setMember } from '../document'
import { sameValue } from '../text/same-value'
import { draftValue, holdsFile, isHidden, type Use } from './draft-value'
import { fitNumber, numberOr } from './fit-number'
import { fitText } from './fit-text'
import type { KindReader } from './kinds'
import { isSampleFile, sampleFile } from './sample-files'
import { textPattern } from './text-pattern'
import { variantsOf } from './variants-of'

/** Schemas that use each other many times over would else take for ever. */
const mostSteps = 50_000
const deepest = 64
/** Of what is put where something is missing. Where it is longer, what must be there is enough. */
const longestSample = 2000
/** Changes for one keyword can be in the way of another one. */
const mostRounds = 3

const misfit = Symbol('misfit')

/**
 * Makes a value like the given one that the schema allows: the same one when it does already. Authors' examples often
 * lack a member that was added later; the rest of them is worth keeping. Where schemas hold themselves, null marks the
 * end of an example that was made from them: there nothing is put that may be missing.
 */
export function valueFitter(
  kinds: KindReader,
  use: Use,
  textOfNumber: (value: number) => string = String,
): (value: unknown, schema: unknown, name: string) => unknown {
  const { schemaAt, baseAt } = kinds
  /** By schema and name; undefined for those that are being made. */
  const samples = new Map<unknown, Map<string, unknown>>()
  /** What is still not allowed: its schema wants something without an end, or contradicts itself. */
  const unfit = new WeakSet<object>()
  let stepsLeft = 0
  let depth = 0
  let isAsking = false
  /** Whether samples have only what must be there. */
  let isSparse = false

  /** @param schema as a value has to fit it, references followed */
  function fitRead(value: unknown, schema: unknown, name: string): unknown {
    if (!isRecord(schema) || isSampleFile(value) || --stepsLeft < 0 || depth > deepest) return value
    if (isUnfit(value)) {
      beforeChange()
      return value
    }
    depth++
    try {
      const fitted = fitTo(value, schema, name)
      if (fitted !== value) beforeChange()
      return fitted
    } finally {
      depth--
    }
  }
  const fit = (value: unknown, written: unknown, name: string) => fitRead(value, schemaAt(written), name)
  /** Whoever only asks whether a value fits needs no other one. */
  function beforeChange() {
    if (isAsking) throw misfit
  }
  function fits(value: unknown, schema: unknown): boolean {
    const before = isAsking
    isAsking = true
    try {
      return fit(value, schema, '') === value
    } catch (error) {
      if (error !== misfit) throw error
      return false
    } finally {
      isAsking = before
    }
  }
  /** Nothing for a schema that asks for itself. */
  function sample(written: unknown, name: string): unknown {
    const schema = schemaAt(written)
    const known = samples.get(schema) ?? new Map<string, unknown>()
    samples.set(schema, known)
    if (!known.has(name)) {
      known.set(name, undefined)
      const draft = draftValue(schema, name, kinds, use)
      const made = fit(isSparse ? emptied(draft) : draft, schema, name)
      const isLong = typeof made === 'object' && JSON.stringify(made).length > longestSample
      known.set(name, isLong ? fit(emptied(made), schema, name) : made)
    }
    return known.get(name)
  }

  function fitTo(value: unknown, schema: JsonObject, name: string): unknown {
    if (value === null && schema.nullable === true) return value
    if (use.hasFiles && holdsFile(schema)) {
      // An example can only tell the name of a file.
      beforeChange()
      return sampleFile(schema, name)
    }
    if ('const' in schema) return sameValue(value, schema.const, false) ? value : schema.const
    if (Array.isArray(schema.enum) && schema.enum.length > 0) {
      const types = [schema.type ?? []].flat()
      const typed = schema.enum.filter((choice) => types.some((type) => isOfType(choice, type)))
      const choices = typed.length > 0 ? typed : schema.enum
      return choices.some((choice) => sameValue(choice, value, false)) ? value : choices[0]
    }
    let fitted = value
    for (let round = 0; round < mostRounds; round++) {
      const before = fitted
      fitted = fitType(fitted, schema, name)
      for (const part of listOf(schema.allOf)) fitted = fitRead(fitted, baseAt(part, schema), name)
      fitted = fitAlternative(fitted, schema.anyOf, false, name)
      fitted = fitAlternative(fitted, schema.oneOf, true, name)
      if (fitted === before) break
    }
    return isUnfit(fitted) && schema.nullable === true ? null : fitted
  }

  const isUnfit = (value: unknown): boolean => typeof value === 'object' && value !== null && unfit.has(value)
  /** A new one: under another schema the same value may be fine. */
  function markedUnfit(value: unknown): unknown {
    const copy = Array.isArray(value) ? [...value] : isRecord(value) ? { ...value } : value
    if (typeof copy === 'object' && copy !== null) unfit.add(copy)
    return copy
  }

  /** How many members have the very value that a schema names for them, less those that have another one. */
  function agreement(value: unknown, written: unknown, depth = 0): number {
    const schema = schemaAt(written)
    if (!isRecord(value) || !isRecord(schema) || depth > 8) return 0
    const own = Object.entries(recordOf(schema.properties)).map(([name, member]) => {
      const { const: only, enum: choices } = recordOf(schemaAt(member))
      const named = only === undefined ? choices : [only]
      if (!Array.isArray(named) || !Object.hasOwn(value, name)) return 0
      return named.some((each) => sameValue(each, value[name], false)) ? 1 : -1
    })
    const inherited = listOf(schema.allOf).map((part) => agreement(value, part, depth + 1))
    return [...own, ...inherited].reduce<number>((sum, each) => sum + each, 0)
  }

  /** @param exclusive only one alternative may allow the value */
  function fitAlternative(value: unknown, written: unknown, exclusive: boolean, name: string): unknown {
    const alternatives = listOf(written)
    if (alternatives.length === 0) return value
    const countFitting = (candidate: unknown) => {
      let count = 0
      for (const alternative of alternatives) {
        if (fits(candidate, alternative)) count++
        if (count > Number(exclusive)) break
      }
      return count
    }
    const count = countFitting(value)
    if (count === 1) return value
    beforeChange()
    // An example that names its kind stays of that kind, whatever else it lacks.
    const ranked = alternatives.toSorted((one, other) => agreement(value, other) - agreement(value, one))
    const wanted = ranked.map((each) => listOf(recordOf(schemaAt(each)).required))
    const changes = [
      (alternative: unknown) => fit(value, alternative, name),
      (_: unknown, at: number) => (isRecord(value) ? withoutOthers(value, wanted, at) : value),
      (alternative: unknown) => (isRecord(value) ? fit({}, alternative, name) : sample(alternative, name)),
    ]
    // Where alternatives overlap, only what has no more than it must belongs to one of them.
    for (const change of changes.slice(Math.min(count, 1))) {
      for (const [at, alternative] of ranked.entries()) {
        const changed = change(alternative, at)
        if (countFitting(changed) === 1) return changed
      }
    }
    return markedUnfit(fit(value, ranked[0], name))
  }

  function fitType(value: unknown, schema: JsonObject, name: string): unknown {
    const types = [schema.type ?? []].flat()
    if (types.length > 0 && !types.some((type) => isOfType(value, type))) {
      beforeChange()
      // People write "5" and "a,b" where a number or a list is meant, and 5 where a text is.
      const meant =
        typeof value === 'string'
          ? [tryJson(value), value.split(',')]
          : [typeof value === 'number' ? textOfNumber(value) : typeof value === 'boolean' && String(value)]
      const read = meant.find((each) => types.some((type) => isOfType(each, type)))
      if (read !== undefined) return fitMembers(read, schema, name)
      const type = types.find((each) => each !== 'null')
      if (type === undefined) return null
      const made = sample(schema, name)
      return fitMembers(isOfType(made, type) ? made : emptyValues[textOf(type)], schema, name)
    }
    return fitMembers(value, schema, name)
  }

  function fitMembers(value: unknown, schema: JsonObject, name: string): unknown {
    if (typeof value === 'string') return fitText(value, schema, name)
    if (typeof value === 'number') return fitNumber(value, schema)
    if (Array.isArray(value)) return fitList(value, schema, name)
    return isRecord(value) ? fitObject(value, schema) : value
  }

  function fitObject(value: JsonObject, schema: JsonObject): JsonObject {
    const properties = isRecord(schema.properties) ? schema.properties : {}
    const patterns = Object.entries(recordOf(schema.patternProperties))
    const required = listOf(schema.required).filter(
      (name) => !isHidden(schemaAt(ownMember(properties, textOf(name))), use),
    )
    const fitted: JsonObject = {}
    let isSame = true
    let isWhole = true
    for (const [name, member] of Object.entries(value)) {
      const described = Object.hasOwn(properties, name)
        ? properties[name]
        : (patterns.find(([pattern]) => isNamed(pattern, name))?.[1] ?? schema.additionalProperties)
      const isWanted = required.includes(name)
      const isAllowed =
        described !== false &&
        !isHidden(schemaAt(described), use) &&
        (member !== null || isWanted || fits(member, described))
      const fittedMember = isAllowed ? fit(member, described, name) : undefined
      const isHopeless = () =>
        isUnfit(fittedMember) || (fittedMember !== member && !fits(fittedMember, described))
      const isKept = isAllowed && (isWanted || !isHopeless())
      if (isKept) setMember(fitted, name, fittedMember)
      isSame &&= isKept && fittedMember === member
      isWhole &&= !isKept || !isUnfit(fittedMember)
    }
    for (const name of required) {
      if (typeof name !== 'string' || Object.hasOwn(fitted, name)) continue
      beforeChange()
      const made = sample(Object.hasOwn(properties, name) ? properties[name] : {}, name)
      if (made !== undefined) setMember(fitted, name, made)
      isSame = false
      isWhole &&= made !== undefined && !isUnfit(made)
    }
    if (!isWhole) unfit.add(fitted)
    return isSame ? value : fitted
  }

  function newSample(described: unknown, isNew: (item: unknown) => boolean, name: string): unknown {
    const first = sample(described, name)
    if (isNew(first)) return first
    for (const other of variantsOf(first, schemaAt(described))) {
      if (--stepsLeft < 0) break
      if (fits(other, described) && isNew(other)) return other
    }
    return undefined
  }

  function fitList(value: unknown[], schema: JsonObject, name: string): unknown[] {
    const prefix = listOf(schema.prefixItems)
    const describedAt = (index: number) => (index < prefix.length ? prefix[index] : schema.items)
    let fitted = value
      .filter((item, index) => item !== null || index < prefix.length || fits(item, schema.items))
      .map((item, index) => fit(item, describedAt(index), name))
      .filter((item) => !isUnfit(item))
    const seen = new Set<string>()
    const isNew = (item: unknown) => seen.size < seen.add(JSON.stringify(item)).size
    if (schema.uniqueItems) fitted = fitted.filter(isNew)
    const least = Math.min(numberOr(schema.minItems, 0), 1000)
    if (fitted.length < least) beforeChange()
    while (fitted.length < least && stepsLeft > 0) {
      const described = describedAt(fitted.length)
      const item = schema.uniqueItems ? newSample(described, isNew, name) : sample(described, name)
      if (item === undefined || isUnfit(item)) break
      fitted.push(item)
    }
    fitted = fitted.slice(0, numberOr(schema.maxItems, fitted.length))
    if (fitted.length < least) unfit.add(fitted)
    const isSame = fitted.length === value.length && fitted.every((item, index) => item === value[index])
    return isSame ? value : fitted
  }

  return (value, schema, name) => {
    stepsLeft = mostSteps
    const fitted = fit(value, schema, name)
    if (stepsLeft >= 0 || fitted === value || typeof value !== 'object') return fitted
    // The steps have ended in the middle, also of samples. What must be there takes fewer.
    samples.clear()
    stepsLeft = mostSteps
    isSparse = true
    const least = fit(emptied(value), schema, name)
    isSparse = false
    samples.clear()
    return least
  }
}

/** A pattern that takes too long, or is none, is taken to match. */
const isNamed = (pattern: string, name: string): boolean => textPattern(pattern)?.matches(name) !== false

const emptied = (value: unknown): unknown => (Array.isArray(value) ? [] : isRecord(value) ? {} : value)

/** The value without members that only other alternatives ask for. */
function withoutOthers(value: JsonObject, wanted: readonly unknown[][], at: number): JsonObject {
  const isOwn = (name: string) => wanted[at]!.includes(name) || !wanted.some((names) => names.includes(name))
  return Object.fromEntries(Object.entries(value).filter(([name]) => isOwn(name)))
}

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
