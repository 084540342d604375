/*
 * Shows which server environment the requests of a document follow, and lets it be changed for all
 * of them at once. The document id and the variables go through environmentsFor, which answers
 * both the choices and the current one; a choice goes out through chooseForAll.
 */
import { Braces } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { chooseForAll } from '../../documents/environment/choose-environment'
import { EnvironmentSelect } from '../../documents/environment/environment-select'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { environmentsFor } from '../../request/model/server-rows'
import { IconButton } from '../../ui-kit/icon-button'
import { Toolbar } from '../../ui-kit/toolbar'

interface EnvironmentChipProps {
  documentId: string
  onManage: () => void
}

/** The environment that every request follows unless it says otherwise, and the way to all of them. */
export function EnvironmentChip({ documentId, onManage }: EnvironmentChipProps) {
  const { t } = useTranslation()
  const variables = useVariablesStore()
  // Derived anew on each render, so no copy of the servers or the choice is held here that could
  // fall behind the store.
  const { servers, activeServerId } = environmentsFor(documentId, variables)
  return (
    <Toolbar className="kr-environment-chip" aria-label={t('debug.hostEnvironments')}>
      <EnvironmentSelect
        appearance="chip"
        scope="global"
        servers={servers}
        value={activeServerId}
        onSelect={chooseForAll}
      />
      <IconButton icon={<Braces />} label={t('debug.manageEnvironments')} onClick={onManage} />
    </Toolbar>
  )
}
