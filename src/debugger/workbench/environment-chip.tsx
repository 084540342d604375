import { Braces } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { EnvironmentSelect } from '../../documents/environment/environment-select'
import { useVariablesStore } from '../../documents/variables/variables-store'
import { IconButton } from '../../ui-kit/icon-button'

/** The environment that every request follows unless it says otherwise, and the way to all of them. */
export function EnvironmentChip({ onManage }: { onManage: () => void }) {
  const { t } = useTranslation()
  const { servers, activeServerId, setActiveServerId } = useVariablesStore()
  return (
    <div className="kr-environment-chip">
      <EnvironmentSelect
        appearance="chip"
        scope="global"
        servers={servers}
        value={activeServerId}
        onSelect={setActiveServerId}
      />
      <IconButton icon={<Braces />} label={t('debug.manageEnvironments')} onClick={onManage} />
    </div>
  )
}
