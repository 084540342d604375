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
