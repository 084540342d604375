import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { parameterExample } from './parameter-example'
import type { ParameterValue } from './saved-debug-request'

/** Whether a parameter is part of its request. One that will go away is only when somebody switches it on. */
export const isSent = (parameter: Parameter, entry: ParameterValue | undefined): boolean =>
  parameter.in === 'path' || (entry?.enabled ?? (!parameter.deprecated || parameter.required === true))

/** Without a value the request can't leave. */
export function lacksValue(
  parameter: Parameter,
  entry: ParameterValue | undefined,
  document?: OpenApiDocument,
): boolean {
  const value = entry?.value ?? parameterExample(parameter, document)
  const isNeeded = parameter.in === 'path' || parameter.required === true
  return isNeeded && (value === undefined || value === null || value === '')
}
