import { fillBraces } from '../../../base/names-in-braces'
import type { Parameter } from '../../../openapi/document'
import { templateNames } from '../../../openapi/path-template'

/** Marks a path parameter that exists because the URL has its placeholder. */
const derivedKey = 'x-korrindal-url-derived'

/** The names in single braces before the query, each once. {{Variables}} are none. */
export function pathPlaceholders(url: string): string[] {
  const path = fillBraces(url.split('?', 1)[0]!, () => '')
  return templateNames(path)
}

/** The parameters after the URL has changed; the same list when its placeholders are the same. */
export function withUrlParameters(parameters: Parameter[], url: string): Parameter[] {
  const names = pathPlaceholders(url)
  const kept = parameters.filter(
    (parameter) => !parameter[derivedKey] || (parameter.name !== undefined && names.includes(parameter.name)),
  )
  const isKnown = (name: string) =>
    kept.some((parameter) => parameter.in === 'path' && parameter.name === name)
  const missing = names.filter((name) => !isKnown(name))
  if (missing.length === 0 && kept.length === parameters.length) return parameters
  return [...kept, ...missing.map(derivedParameter)]
}

/** As a document has it. */
export const withoutMark = ({ [derivedKey]: _, ...parameter }: Parameter): Parameter => parameter

const derivedParameter = (name: string): Parameter => ({
  name,
  in: 'path',
  required: true,
  schema: { type: 'string' },
  [derivedKey]: true,
})
