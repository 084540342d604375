import { useMemo } from 'react'
import { useVariablesStore } from '../documents/variables/variables-store'
import { type EditorVariable, editorVariables } from './model/editor-variables'
import { variablesForServer } from './model/variables'

/** What the fields of a request offer while this environment is chosen. */
export function useServerVariables(serverId = ''): readonly EditorVariable[] {
  const variables = useVariablesStore((store) => store.variables)
  return useMemo(() => editorVariables(variablesForServer(variables, serverId)), [variables, serverId])
}
