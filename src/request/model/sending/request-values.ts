import { tryJson } from '../../../base/try-json'
import type { OpenApiDocument, Parameter } from '../../../openapi/document'
import { parameterExample } from '../parameter-example'
import { requestError } from '../request-error'
import { type ParameterValues, parameterKey } from '../saved-debug-request'
import type { Translate } from '../translate'

/** The values of a request by location and name: texts as typed, or what the document gives as an example. */
export type RequestValues = Partial<Record<ValueLocation, Record<string, unknown>>>

type ValueLocation = 'path' | 'query' | 'header' | 'cookie'

/** Where a row of the user's own may go. */
const openLocations: readonly unknown[] = ['query', 'header', 'cookie'] satisfies ValueLocation[]

const isPresent = (value: unknown): boolean => value !== undefined && value !== null && value !== ''

/** Fails with a message for the user when a parameter that must be sent lacks its value. */
export function collectValues(
  parameters: readonly Parameter[],
  values: ParameterValues,
  translate: Translate,
  document?: OpenApiDocument,
): RequestValues {
  const problem = (key: string, texts?: Record<string, unknown>) =>
    requestError('invalid_request', translate(`debug.errors.${key}`, texts))
  const collected = new Map<string, [name: string, value: unknown][]>()
  const add = (location: string, name: string, value: unknown) =>
    collected.set(location, [...(collected.get(location) ?? []), [name, value]])

  const known = new Set<string>()
  for (const parameter of parameters) {
    if (parameter.$ref !== undefined) throw problem('resolveRefParams')
    const { in: location = '', name = '', required } = parameter
    const key = parameterKey(location, name)
    known.add(key)
    const entry = values[key]
    const isPath = location === 'path'
    if (entry?.enabled === false && !isPath) {
      if (required) throw problem('requiredDisabled', { name })
      continue
    }
    // What the editors show where nothing was typed.
    const value = entry?.value ?? parameterExample(parameter, document)
    if (isPresent(value)) add(location, name, value)
    else if (required || isPath) throw problem('enterParam', { location, name })
  }

  for (const [key, { value, enabled }] of Object.entries(values)) {
    const [location, name] = readParameterKey(key) ?? []
    // Somebody has yet to name what they typed.
    if (!name || !openLocations.includes(location) || known.has(key) || enabled === false) {
      continue
    }
    add(location!, name, value)
  }
  return Object.fromEntries(
    Array.from(collected, ([location, entries]) => [location, Object.fromEntries(entries)]),
  )
}

/** The location and name of a `parameterKey`; undefined for any other text. */
function readParameterKey(key: string): [location: string, name: string] | undefined {
  const pair = tryJson(key)
  const isPair = Array.isArray(pair) && pair.length === 2 && pair.every((part) => typeof part === 'string')
  return isPair ? (pair as [string, string]) : undefined
}

/** Forgets values whose parameter has gone; the same object when there are none. */
export function pruneParameterValues(
  values: ParameterValues,
  parameters: readonly Parameter[],
): ParameterValues {
  const known = new Set(parameters.map((parameter) => parameterKey(parameter.in ?? '', parameter.name ?? '')))
  const kept = Object.entries(values).filter(([key]) => known.has(key))
  return kept.length === Object.keys(values).length ? values : Object.fromEntries(kept)
}
