import type { Parameter } from '../../openapi/document'
import type { BodyFile } from './body-formats'
import type { DocumentedRequest } from './follow-document'
import type { RunnerSettings } from './runner-settings'

export interface ParameterValue {
  /** As typed; a generated value may be of any kind. */
  value: unknown
  enabled: boolean
  /** Its secret was not kept over a restart, and has to be typed again. */
  isForgotten?: boolean | undefined
}

/** By `parameterKey`. Keys that no parameter has are rows that the user added. */
export type ParameterValues = Record<string, ParameterValue>

export const parameterKey = (location: string, name: string, turn = 1): string =>
  JSON.stringify(turn > 1 ? [location, name, turn] : [location, name])

/** Of each parameter in a list, where several may have one name: each has a value of its own, and all are sent. */
export function parameterKeys(parameters: readonly Pick<Parameter, 'in' | 'name'>[]): string[] {
  const turns = new Map<string, number>()
  return parameters.map(({ in: location = '', name = '' }) => {
    const key = parameterKey(location, name)
    const turn = (turns.get(key) ?? 0) + 1
    turns.set(key, turn)
    return parameterKey(location, name, turn)
  })
}

/** All that a user typed for one request, but for its authentication, which is kept apart. */
export interface SavedDebugRequest {
  /** Null follows the active environment, empty text leaves `url` as it is, other text names a server row. */
  serverOverrideId: string | null
  /** As typed: it may hold {{baseUrl}} and other references; for gRPC the address "host:port". */
  url: string
  /** Upper case. */
  method: string
  body: string
  /** The media type. */
  bodyType: string
  /** What was typed in other formats, by media type. */
  otherBodies?: Record<string, string> | undefined
  /** By media type: the file that goes out in place of `body`. */
  bodyFiles?: Record<string, BodyFile> | undefined
  /** JSON text of an object from header name to value. */
  headers: string
  values: ParameterValues
  scripts: { before: string; after: string }
  parameters: Parameter[]
  /** What was set for it alone; all else is as the application's settings say. */
  settings: Partial<RunnerSettings>
  /** What its document said then. */
  documented?: DocumentedRequest
}

/** With what the application's settings say. */
export type WholeRequest = SavedDebugRequest & { settings: RunnerSettings }

/** The operation member that carries a `SavedDebugRequest`. It never reaches a document. */
export const debugRequestKey = 'x-korrindal-request'
