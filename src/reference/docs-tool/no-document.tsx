import { FileText } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { openImportDialog } from '../../documents/import/open-import-dialog'
import { useDocumentStore } from '../../documents/use-document-store'
import { Button } from '../../ui-kit/button'
import { EmptyState } from '../../ui-kit/empty-state'

/** Offers the first document. */
export function NoDocument() {
  const { t } = useTranslation()
  const { create } = useDocumentStore.getState()
  return (
    <EmptyState
      icon={<FileText />}
      title={t('docs.emptyPublishTitle')}
      description={t('docs.emptyPublishDescription')}
    >
      <Button onClick={() => void create()}>{t('shell.sidebar.newSpecification')}</Button>
      <Button onClick={openImportDialog}>{t('shell.sidebar.importFile')}</Button>
    </EmptyState>
  )
}
