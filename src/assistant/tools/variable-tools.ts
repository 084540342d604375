import { type JsonObject, textOf } from '../../base/record'
import { findVariable, setVariable } from '../../documents/environment/change-variables'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { isOpenVariable } from '../../request/model/secret-variables'
import { environmentsFor } from '../../request/model/server-rows'
import {
  homeOfDocument,
  type Variable,
  type VariableScope,
  variableHome,
  variablesForServer,
} from '../../request/model/variables'
import {
  type AssistantTool,
  attempt,
  changeEnvironments,
  parametersOf,
  type ToolContext,
  toolText,
  trimmedArgument,
} from './assistant-tool'

/** Of two with the same name the one in the later scope counts. */
const variableScopes: readonly VariableScope[] = ['globals', 'collection', 'environment', 'local']
const scopesHint = variableScopes.map((scope) => `"${scope}"`).join('|')
const mostShown = 200

const scopeOf = (value: unknown) => variableScopes.find((scope) => scope === value)

/** Where the variable stands that the document's requests use now: another one would change nothing for them. */
function placeInUse(
  name: string,
  wanted: VariableScope | undefined,
  documentId: string,
): Pick<Variable, 'scope' | 'serverId'> {
  const state = useVariablesStore.getState()
  const { servers, activeServerId } = environmentsFor(documentId, state)
  const home = variableHome(documentId, [activeServerId], servers)
  const namesakes = variablesForServer(state.variables, home, homeOfDocument(documentId)).filter(
    (variable) => variable.enabled && variable.name.trim() === name,
  )
  const scopes = wanted ? [wanted] : variableScopes.toReversed()
  return (
    scopes.flatMap((scope) => namesakes.findLast((variable) => variable.scope === scope) ?? [])[0] ?? {
      scope: wanted ?? 'environment',
    }
  )
}

function variableOf(args: JsonObject, { documentId }: ToolContext): Omit<Variable, 'id' | 'secret'> {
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
  const wanted = scopeOf(args.scope)
  const named = (wanted ?? 'environment') === 'environment' && trimmedArgument(args.serverId)
  const { servers, variables } = useVariablesStore.getState()
  const homes = [...servers.map(({ id }) => id), ...variables.map((other) => other.serverId)]
  if (named && !homes.includes(named)) throw new Error(`Custom environment "${named}" does not exist.`)
  const { scope, serverId } = named
    ? { scope: 'environment' as const, serverId: named }
    : placeInUse(name, wanted, documentId)
  return { name, value, scope, enabled: args.enabled !== false, ...(serverId && { serverId }) }
}

/** What it belongs to, as the user knows it. */
function environmentName({ scope, serverId }: Pick<Variable, 'scope' | 'serverId'>): string | undefined {
  const { servers } = useVariablesStore.getState()
  const environment = scope === 'environment' && servers.find(({ id }) => id === serverId)
  return environment ? environment.name.trim() || environment.url : undefined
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
        name,
        hasValue: value !== '',
        scope,
        enabled,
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
          type: 'string',
          enum: variableScopes,
          description: 'The scope; that of the variable which requests use when omitted, else "environment".',
        },
        enabled: {
          type: 'boolean',
          default: true,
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
      'Creates or updates one variable, found by name: without a scope or "serverId" it is the one that requests use now, so leave both out unless the user names them. Use it to set, add or change a variable such as a token, a base URL or a parameter value: that is a setting of the application and no change of the API document, so do not ask for an API need.',
    check: variableOf,
    describe(args, context) {
      const { enabled, ...variable } = variableOf(args, context)
      const environment = environmentName(variable)
      const lines = [
        environment
          ? toolText('env.setDetailIn', { ...variable, environment })
          : toolText('env.setDetail', variable),
        ...(enabled ? [] : [toolText('env.setOff')]),
      ]
      const old = findVariable(variable)
      return {
        title: toolText('env.setTitle'),
        detail: lines.join('\n'),
        ...(old?.value && { before: isOpenVariable(old) ? old.value : '••••••' }),
        about: [variable.serverId, old?.id, old?.value, old?.enabled],
      }
    },
    run: (args, context) =>
      attempt(toolText('env.set'), (canUndo) => {
        const entry = variableOf(args, context)
        const { name, scope, enabled } = entry
        canUndo(changeEnvironments(() => setVariable(entry)))
        return { applied: true, name, scope, enabled }
      }),
  },
]
