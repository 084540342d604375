import { useTranslation } from 'react-i18next'
import { homeOfDocument } from '../../request/model/variables'
import { useActiveSpec } from '../active-document/active-spec'
import { VariableGroup } from './variable-group'

/** What the scripts of the open document's requests have set, and what its user adds. */
export function DocumentVariables() {
  const { t } = useTranslation()
  const documentId = useActiveSpec((state) => state.documentId)
  if (!documentId) return null
  return (
    <VariableGroup
      title={t('environment.documentVarsTitle')}
      hint={t('environment.documentVarsHint')}
      addLabel={t('environment.addVar')}
      place={{ scope: 'environment', serverId: homeOfDocument(documentId) }}
    />
  )
}
