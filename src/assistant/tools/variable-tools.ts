import { type JsonObject, textOf } from '../../base/record'
import { setVariable } from '../../documents/environment/change-variables'
import { useVariablesStore } from '../../documents/variables/variables-store'
import type { Variable, VariableScope } from '../../request/model/variables'
import { type AssistantTool, attempt, parametersOf, toolText, trimmedArgument } from './assistant-tool'

const variableScopes: readonly VariableScope[] = ['globals', 'collection', 'environment', 'local']
const scopesHint = variableScopes.map((scope) => `"${scope}"`).join('|')
const mostShown = 200

const scopeOf = (value: unknown) => variableScopes.find((scope) => scope === value)

function variableOf(args: JsonObject): Omit<Variable, 'id' | 'secret'> {
  const name = trimmedArgument(args.name)
  if (!name) throw new Error('Argument "name" is required and must be a non-empty string.')
  if (name.length > 128) throw new Error('Variable name must be at most 128 characters.')
  if (/\{\{|\}\}/.test(name)) throw new Error('Variable name cannot contain "{{" or "}}".')
  if (!/^[a-z_$][\w$.-]*$/i.test(name)) {
    throw new Error(
      "Variable name must start with a letter, underscore or $ and contain only letters, digits, '_', '-', '.' or '$'.",
    )
  }
  const isNested = typeof args.value === 'object' && args.value !== null
  const value = isNested ? JSON.stringify(args.value) : textOf(args.value)
  if (value.length > 16_000) throw new Error('Variable value must be at most 16000 characters.')
  const scope = scopeOf(args.scope) ?? 'environment'
  const serverId = scope === 'environment' && trimmedArgument(args.serverId)
  const { servers, variables } = useVariablesStore.getState()
  const homes = [...servers.map(({ id }) => id), ...variables.map((other) => other.serverId)]
  if (serverId && !homes.includes(serverId)) {
    throw new Error(`Custom environment "${serverId}" does not exist.`)
  }
  return { name, value, scope, enabled: args.enabled !== false, ...(serverId && { serverId }) }
}

/** Variables of requests. The model gets to know that one has a value, and never which. */
export const variableTools: AssistantTool[] = [
  {
    id: 'env.listVariables',
    risk: 'read',
    argsHint: `{ scope?: ${scopesHint} }`,
    parameters: parametersOf({
      scope: { type: 'string', enum: variableScopes, description: 'Lists this scope only; else all.' },
    }),
    description:
      'Lists the variables that requests use: name, scope, whether enabled, and "hasValue". Their values are never returned to you. Filter by scope if you like. Use it when the user wants to see or list variables.',
    run(args) {
      const scope = scopeOf(args.scope)
      const { variables } = useVariablesStore.getState()
      const found = variables.filter((variable) => !scope || variable.scope === scope)
      const shown = found.slice(0, mostShown).map(({ name, value, scope, enabled, serverId }) => ({
        ...{ name, hasValue: value !== '', scope, enabled },
        ...(serverId && { serverId }),
      }))
      return {
        ok: true,
        label: scope ? toolText('env.listScoped', { scope }) : toolText('env.list'),
        output: {
          total: found.length,
          shown: shown.length,
          truncated: found.length > shown.length,
          variables: shown,
        },
      }
    },
  },
  {
    id: 'env.setVariable',
    risk: 'write',
    argsHint: `{ name: string, value: string, scope?: ${scopesHint}, enabled?: boolean, serverId?: string }`,
    parameters: parametersOf(
      {
        name: {
          type: 'string',
          description:
            'Name without the braces around it: a letter, "_" or "$", then letters, digits, "_", ".", "-" or "$".',
        },
        value: { type: 'string', description: 'The value; stored as text.' },
        scope: {
          ...{ type: 'string', enum: variableScopes, default: 'environment' },
          description: 'The scope; "environment" when omitted.',
        },
        enabled: {
          ...{ type: 'boolean', default: true },
          description: 'Whether the variable is active and filled into requests.',
        },
        serverId: {
          type: 'string',
          description:
            'The environment that the variable belongs to. Only for variables of the environment scope that are tied to one base URL.',
        },
      },
      'name',
    ),
    description:
      'Creates or updates one variable, found by name and scope. The scope is "environment" unless given, and the variable counts for every server unless "serverId" is given. Use it to set, add or change a variable such as a token, a base URL or a parameter value: that is a setting of the application and no change of the API document, so do not ask for an API need.',
    check: variableOf,
    describe(args) {
      const { enabled, ...variable } = variableOf(args)
      const lines = [toolText('env.setDetail', variable), ...(enabled ? [] : [toolText('env.setOff')])]
      return { title: toolText('env.setTitle'), detail: lines.join('\n') }
    },
    run: (args) =>
      attempt(toolText('env.set'), () => {
        const entry = variableOf(args)
        const { name, scope, enabled } = entry
        setVariable(entry)
        return { applied: true, name, scope, enabled }
      }),
  },
]
