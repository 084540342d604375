import { isSecretVariable, type Variable } from './variables'

/** A variable as the text fields colour, explain and complete it. */
export interface EditorVariable {
  name: string
  value?: string
  description?: string
  /** Where it comes from. */
  type?: 'secret' | 'environment' | 'globals' | 'collection' | 'local' | 'request' | 'dynamic'
  color?: string
  backgroundColor?: string
  secret?: boolean
}

const colors = { environment: '#55b880', globals: '#ac8de0', collection: '#dfa154', local: '#dfa154' }

/** What the request bar offers: the variables in use, then the selected server's URL. */
export function editorVariables(variables: readonly Variable[], baseUrl?: string): EditorVariable[] {
  const offered = variables
    .filter(({ enabled, name }) => enabled && name)
    .map(
      (variable): EditorVariable => ({
        name: variable.name,
        value: variable.value,
        type: variable.scope,
        description: variable.scope,
        color: colors[variable.scope],
        secret: isSecretVariable(variable),
      }),
    )
  if (!baseUrl) return offered
  return [...offered, { name: 'baseUrl', value: baseUrl, type: 'environment', color: colors.environment }]
}
