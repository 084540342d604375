import { createContext, useContext, useMemo } from 'react'
import { useActiveSpec } from '../documents/active-document/active-spec'
import { useVariablesStore } from '../documents/variables/variables-store'
import { type EditorVariable, editorVariables } from './model/editor-variables'
import { homeOfDocument, variablesForServer } from './model/variables'

/** What {{baseUrl}} says in the request around. */
export const RequestBase = createContext('')

/** What the fields of a request offer while this environment is chosen. Its document is the open one. */
export function useServerVariables(serverId = ''): readonly EditorVariable[] {
  const baseUrl = useContext(RequestBase)
  const variables = useVariablesStore((store) => store.variables)
  const documentHome = useActiveSpec(({ documentId }) => homeOfDocument(documentId ?? ''))
  return useMemo(
    () => editorVariables(variablesForServer(variables, serverId, documentHome), baseUrl),
    [variables, serverId, documentHome, baseUrl],
  )
}
