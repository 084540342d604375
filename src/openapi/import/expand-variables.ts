import { fillBraces } from '../../base/names-in-braces'

const deepest = 5

/** Fills in the variables that are known, of which none is a secret; the references to others stay. */
export function expandVariables(text: string, variables: ReadonlyMap<string, string>, depth = 0): string {
  if (depth > deepest) return text
  return fillBraces(text, (name) => {
    const value = variables.get(name)
    return value === undefined ? undefined : expandVariables(value, variables, depth + 1)
  })
}
