import { useTranslation } from 'react-i18next'
import { useActiveSpec } from '../../documents/active-document/active-spec'
import { Notice } from '../../ui-kit/notice'

/** Says that the documentation is older than the text, which can't be read as it stands. */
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
