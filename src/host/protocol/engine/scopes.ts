/*
 * Sorts the variable maps of a request's options under their scope names, with an empty map for
 * one that is absent, and picks entries out of all of them by one test. The picked maps are
 * copies; the sorted ones are those of the options.
 */
import type { TextMap } from '../../../bridge/answers'
import type { ProtocolSendOptions } from '../../../bridge/services/protocol'
import type { VariableScope } from '../../../request/model/variables'

export type Scopes = Record<VariableScope, TextMap>

export const scopesOf = ({
  globals = {},
  collectionVariables = {},
  variables = {},
  localVariables = {},
}: ProtocolSendOptions): Scopes => ({
  globals,
  collection: collectionVariables,
  environment: variables,
  local: localVariables,
})

/** The variables for which this holds. */
export function only(scopes: Scopes, isWanted: (name: string, value: string) => boolean): Scopes {
  const filtered = (values: TextMap) =>
    Object.fromEntries(Object.entries(values).filter(([name, value]) => isWanted(name, value)))
  const { globals, collection, environment, local } = scopes
  return {
    globals: filtered(globals),
    collection: filtered(collection),
    environment: filtered(environment),
    local: filtered(local),
  }
}
