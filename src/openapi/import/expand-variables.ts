import { fillBraces } from '../../base/names-in-braces'
import { isSecretValue } from '../../base/secret-name'

const deepest = 5

/** Fills in the variables that are known and no secrets; the references to others stay. */
export function expandVariables(text: string, variables: ReadonlyMap<string, string>, depth = 0): string {
  if (depth > deepest) return text
  return fillBraces(text, (name) => {
    const value = variables.get(name)
    return value === undefined || isSecretValue(name, value)
      ? undefined
      : expandVariables(value, variables, depth + 1)
  })
}
