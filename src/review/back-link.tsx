import { useTranslation } from 'react-i18next'
import { Link, useLocation } from 'react-router'
import { ArrowLeft } from '../ui-kit/icons'

/** Leads to the page that the user came from. */
export function BackLink() {
  const { t } = useTranslation()
  const { state } = useLocation()
  return (
    <Link to={state?.from ?? '/'}>
      <ArrowLeft className="kr-directional" />
      {t('common.back')}
    </Link>
  )
}
