import { useTranslation } from 'react-i18next'
import { Notice } from '../../ui-kit/notice'
import { useDatabaseConnectionStore } from './database-connection-store'
import { useConnectedProfile } from './use-connected-profile'

/** How the connection went. */
export function ConnectionNotice() {
  const { t } = useTranslation()
  const connected = useConnectedProfile()
  const count = useDatabaseConnectionStore(({ remoteTables }) => remoteTables.length)
  const failure = useDatabaseConnectionStore(({ status, error, profiles }) =>
    // Where there are no connections it tells why their list could not be read.
    status === 'error' || profiles.length === 0 ? error : '',
  )
  if (!connected) return failure && <Notice variant="danger">{failure}</Notice>
  const { name } = connected
  if (count === 0) return <Notice variant="warning">{t('database.live.connectedNoTables', { name })}</Notice>
  return <Notice variant="success">{t('database.live.connectedTables', { name, count })}</Notice>
}
