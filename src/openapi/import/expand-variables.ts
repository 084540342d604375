import { isSecretValue } from '../../base/secret-name'

const deepest = 5

/** Fills in the variables that are known and no secrets; the references to others stay. */
export function expandVariables(text: string, variables: ReadonlyMap<string, string>, depth = 0): string {
  if (depth > deepest || !text.includes('{{')) return text
  return text.replace(/\{\{([^{}]+)\}\}/g, (reference, name: string) => {
    const value = variables.get(name.trim())
    return value === undefined || isSecretValue(name, value)
      ? reference
      : expandVariables(value, variables, depth + 1)
  })
}
