import type { OpenApiDocument, Parameter } from '../../openapi/document'
import { parameterExample } from './parameter-example'
import { type ParameterValue, type ParameterValues, parameterKeys } from './saved-debug-request'
import { isSent } from './sent-parameter'
import { valueText } from './value-text'

/** Those that say something else than their parameters do: what was typed and taken out again leaves nothing. */
export function enteredValues(
  values: ParameterValues,
  parameters: readonly Parameter[],
  document?: OpenApiDocument,
): ParameterValues {
  const known = new Map(parameterKeys(parameters).map((key, place) => [key, parameters[place]!]))
  const isEntered = ([key, entry]: [string, ParameterValue]) => {
    const parameter = known.get(key)
    if (!parameter) return true
    const usual = parameterExample(parameter, document)
    return (
      isSent(parameter, entry) !== isSent(parameter, undefined) ||
      valueText(entry.value ?? usual) !== valueText(usual)
    )
  }
  return Object.fromEntries(
    Object.entries(values)
      .filter(isEntered)
      // The order in which they were typed is no edit.
      .sort(([key], [other]) => (key < other ? -1 : 1)),
  )
}
