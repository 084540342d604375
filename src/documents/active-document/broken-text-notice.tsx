import { useTranslation } from 'react-i18next'
import { Notice } from '../../ui-kit/notice'
import { useActiveSpec } from './active-spec'

/** Says that what is shown is older than the text, which can't be read as it stands. */
export function BrokenTextNotice() {
  const { t } = useTranslation()
  const isOlder = useActiveSpec(({ document, isBroken }) => document !== null && isBroken)
  return (
    isOlder && (
      <Notice variant="warning">
        {t('spec.cannotParse')} {t('preview.lastReadable')}
      </Notice>
    )
  )
}
