import { quoteLargeIntegers } from '../../../base/large-integers'
import { fillJsonBraces } from '../../../base/names-in-braces'
import { tryJson } from '../../../base/try-json'
import type { OpenApiDocument, Parameter } from '../../../openapi/document'
import { parameterExample } from '../parameter-example'
import { allowedTypes, resolveParameterSchema } from '../parameter-schema'
import { heldBack, requestError } from '../request-error'
import { type ParameterValues, parameterKeys } from '../saved-debug-request'
import { isSent, lacksValue } from '../sent-parameter'
import type { Translate } from '../translate'
import { valueText } from '../value-text'

/** The values of a request by location and name: texts as typed, or what the document gives as an example. */
export type RequestValues = Partial<Record<ValueLocation, Record<string, unknown>>>

type ValueLocation = 'path' | 'query' | 'header' | 'cookie'

/** Where a row of the user's own may go. */
const openLocations: readonly unknown[] = ['query', 'header', 'cookie'] satisfies ValueLocation[]

const isPresent = (value: unknown): boolean => value !== undefined && value !== null && value !== ''

/**
 * Fails with a message for the user when a parameter that must be sent lacks its value.
 *
 * @param isAsItIs leaves such a parameter out; but without a piece of its path a request would mean something else
 */
export function collectValues(
  parameters: readonly Parameter[],
  values: ParameterValues,
  translate: Translate,
  document?: OpenApiDocument,
  isAsItIs = false,
): RequestValues {
  const text = (key: string, texts?: Record<string, unknown>) => translate(`debug.errors.${key}`, texts)
  const collected = new Map<string, Map<string, unknown>>()
  // A name that several rows have goes out once for each.
  const add = (location: string, name: string, value: unknown) => {
    const others = collected.get(location) ?? new Map<string, unknown>()
    collected.set(location, others.set(name, others.has(name) ? [others.get(name), value].flat() : value))
  }

  const keys = parameterKeys(parameters)
  for (const [place, parameter] of parameters.entries()) {
    if (parameter.$ref !== undefined) throw requestError('invalid_request', text('resolveRefParams'))
    const { in: location = '', name = '', required } = parameter
    const entry = values[keys[place]!]
    if (!isSent(parameter, entry)) {
      if (required && !isAsItIs) throw heldBack('invalid_request', text('requiredDisabled', { name }))
      continue
    }
    // What the editors show where nothing was typed.
    const value = entry?.value ?? parameterExample(parameter, document)
    if (isPresent(value)) add(location, name, sentValue(value, parameter, document))
    else if (lacksValue(parameter, entry, document)) {
      const message = text('enterParam', { location, name })
      if (location === 'path') throw requestError('missing_value', message)
      if (!isAsItIs) throw heldBack('missing_value', message)
    }
  }

  for (const [key, { value, enabled }] of Object.entries(values)) {
    const [location, name] = readParameterKey(key) ?? []
    // Somebody has yet to name what they typed.
    if (!name || !openLocations.includes(location) || keys.includes(key) || enabled === false) {
      continue
    }
    add(location!, name, value)
  }
  return Object.fromEntries(
    Array.from(collected, ([location, entries]) => [location, Object.fromEntries(entries)]),
  )
}

/**
 * The value as its parameter wants it: a list or an object that was typed as JSON is one, and goes out in the
 * parameter's style; what a media type describes goes out as a text of it.
 */
function sentValue(value: unknown, parameter: Parameter, document?: OpenApiDocument): unknown {
  if (parameter.content) return valueText(value)
  if (typeof value !== 'string') return value
  const types = allowedTypes(resolveParameterSchema(parameter, document), document)
  if (!types.has('array') && !types.has('object')) return value
  // A variable in the place of an item is a text until it is filled in.
  const json = fillJsonBraces(
    value,
    () => undefined,
    (_, written) => JSON.stringify(written),
  )
  const typed = tryJson(quoteLargeIntegers(json))
  if (typeof typed !== 'object' || typed === null) return value
  return types.has(Array.isArray(typed) ? 'array' : 'object') ? typed : value
}

/** The location and name of a `parameterKey`; undefined for any other text. */
function readParameterKey(key: string): [location: string, name: string] | undefined {
  const pair = tryJson(key)
  const isPair = Array.isArray(pair) && typeof pair[0] === 'string' && typeof pair[1] === 'string'
  return isPair ? (pair as [string, string]) : undefined
}

/** Forgets values whose parameter has gone; the same object when there are none. */
export function pruneParameterValues(
  values: ParameterValues,
  parameters: readonly Parameter[],
): ParameterValues {
  const known = new Set(parameterKeys(parameters))
  const kept = Object.entries(values).filter(([key]) => known.has(key))
  return kept.length === Object.keys(values).length ? values : Object.fromEntries(kept)
}
