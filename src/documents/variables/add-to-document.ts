import { newId } from '../../base/id'
import { homeOfDocument, type Variable } from '../../request/model/variables'
import { useVariablesStore } from './variables-store'

/** Gives a document variables of its own, which its requests fill in whatever environment is active. */
export function addToDocument(
  documentId: string,
  variables: readonly Pick<Variable, 'name' | 'value' | 'secret'>[],
): void {
  const home = { scope: 'collection' as const, enabled: true, serverId: homeOfDocument(documentId) }
  const added = variables.map((variable) => ({ ...variable, ...home, id: newId() }))
  useVariablesStore.setState((state) => ({ variables: [...state.variables, ...added] }))
}
