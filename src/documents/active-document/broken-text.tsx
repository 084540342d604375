import { useTranslation } from 'react-i18next'
import { said } from '../../locales/said'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'
import { FileWarning } from '../../ui-kit/icons'
import { Notice } from '../../ui-kit/notice'
import { useActiveSpec } from './active-spec'
import { showInText } from './document-problems'
import { useTextFault } from './text-fault'

/** What keeps the document from being read, and the way there. */
export function useBrokenText() {
  const { t } = useTranslation()
  const isBroken = useActiveSpec((spec) => spec.isBroken)
  const fault = useTextFault((state) => state.fault)
  if (!isBroken) return undefined
  return {
    reason: fault && `${t('editorDiagnostics.position', { ...fault })}: ${said(fault.message)}`,
    show: () => showInText(fault ?? []),
  }
}

/** Says that what is shown is older than the text, which can't be read as it stands. */
export function BrokenTextNotice() {
  const { t } = useTranslation()
  const broken = useBrokenText()
  const isOlder = useActiveSpec((spec) => spec.document !== null)
  return (
    broken &&
    isOlder && (
      <Notice variant="warning" action={{ label: t('preview.showInText'), onClick: broken.show }}>
        {broken.reason ?? t('spec.cannotParse')} {t('preview.lastReadable')}
      </Notice>
    )
  )
}

/** Stands where the document would, as long as it never could be read. */
export function BrokenText() {
  const { t } = useTranslation()
  const broken = useBrokenText()
  return (
    <EmptyState
      tone="danger"
      icon={<FileWarning />}
      title={t('spec.cannotParse')}
      description={broken?.reason}
      action={<Button onClick={broken?.show}>{t('preview.showInText')}</Button>}
    />
  )
}
