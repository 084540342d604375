/*
 * Lists the variables kept for the open document, in one group per scope. An id derived from the
 * document's id links the parts: it picks the matching variables from the store and is part of the
 * place each group is given. The group of scope environment shows as soon as a document is open,
 * the narrower ones only once they hold a variable.
 */
import { useTranslation } from 'react-i18next'
import { useShallow } from 'zustand/react/shallow'
import { homeOfDocument } from '../../request/model/variables'
import { useActiveSpec } from '../active-document/active-spec'
import { useVariablesStore } from '../variables/variables-store'
import { VariableGroup } from './variable-group'

/** Scripts fill these, and what is imported. */
const narrowerScopes = [
  { scope: 'collection', title: 'environment.documentCollectionTitle', add: 'environment.collectionAdd' },
  { scope: 'local', title: 'environment.documentLocalTitle', add: 'environment.localAdd' },
] as const

/** What came with the open document, what the scripts of its requests have set, and what its user adds. */
export function DocumentVariables() {
  const { t } = useTranslation()
  const documentId = useActiveSpec((state) => state.documentId)
  const serverId = homeOfDocument(documentId ?? '')
  // The filter builds a new array on each call, but its elements are the same constant objects, so
  // the shallow comparison sees no change until a scope gains its first variable or loses its
  // last.
  const filled = useVariablesStore(
    useShallow(({ variables }) =>
      narrowerScopes.filter(({ scope }) =>
        variables.some((variable) => variable.scope === scope && variable.serverId === serverId),
      ),
    ),
  )
  // Comes after the hooks, which must run in the same order on every render.
  if (!documentId) return null
  return (
    <>
      <VariableGroup
        title={t('environment.documentVarsTitle')}
        hint={t('environment.documentVarsHint')}
        addLabel={t('environment.addVar')}
        place={{ scope: 'environment', serverId }}
      />
      {filled.map(({ scope, title, add }) => (
        <VariableGroup
          key={scope}
          title={t(title)}
          hint={t('environment.documentScriptsHint')}
          addLabel={t(add)}
          place={{ scope, serverId }}
        />
      ))}
    </>
  )
}
