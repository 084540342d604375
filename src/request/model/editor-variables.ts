import { isSecretVariable, type Variable, type VariableScope } from './variables'

/** A variable as the text fields colour, explain and complete it. */
export interface EditorVariable {
  name: string
  value?: string
  /** Where it comes from. What stands in the request itself ("request") is written {name}, all else {{name}}. */
  type?: VariableScope | 'request'
  secret?: boolean
}

const scopes: readonly VariableScope[] = ['globals', 'collection', 'environment', 'local']

/** What text fields offer. Of two with the same name the later one counts, as it does when the request is sent. */
export function editorVariables(variables: readonly Variable[], baseUrl = ''): EditorVariable[] {
  const offered = variables.filter(({ enabled, name }) => enabled && name.trim())
  return scopes.flatMap((scope) => [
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
}
