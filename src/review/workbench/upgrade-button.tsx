import { useTranslation } from 'react-i18next'
import { AccountPageButton } from '../../platform/account/account-page-button'

/** For who has used up what their plan allows. */
export function UpgradeButton() {
  const { t } = useTranslation()
  return <AccountPageButton size="xs">{t('qualityErrors.upgradePlan')}</AccountPageButton>
}
