import { isSecretVariable, type Variable, type VariableScope } from './variables'

/** A variable as the text fields colour, explain and complete it. */
export interface EditorVariable {
  name: string
  value?: string
  /**
   * Where it comes from. What stands in the request itself ("request") is written {name}, all else {{name}}; "generated"
   * makes up another value each time.
   */
  type?: VariableScope | 'request' | 'generated'
  secret?: boolean
}

/** There are more than a hundred, mostly of invented people and places: these are offered. */
const everyday = ['$guid', '$timestamp', '$isoTimestamp', '$randomInt', '$randomEmail'].map(
  (name): EditorVariable => ({ name, type: 'generated' }),
)

const scopes: readonly VariableScope[] = ['globals', 'collection', 'environment', 'local']

/** What text fields offer. Of two with the same name the later one counts, as it does when the request is sent. */
export function editorVariables(variables: readonly Variable[], baseUrl = ''): EditorVariable[] {
  const offered = variables.filter(({ enabled, name }) => enabled && name.trim())
  const defined = scopes.flatMap((scope) => [
    ...offered
      .filter((variable) => variable.scope === scope)
      .map((variable) => ({
        name: variable.name.trim(),
        value: variable.value,
        type: scope,
        secret: isSecretVariable(variable),
      })),
    ...(scope === 'environment' && baseUrl ? [{ name: 'baseUrl', value: baseUrl, type: scope }] : []),
  ])
  return [...everyday, ...defined]
}
